// Some models write down what they think before they call a tool, and refuse to go on when they cannot read it again with
// the call. OpenAI's client knows nothing of that, so it is done around it.
import { isRecord } from '@zorvanta/shared-types';
import type { ModelCallAnswer } from './modelClient.ts';

const MOST_THOUGHTS = 500;
/** By the id of the first call that came of it. */
const thoughts = new Map<string, string>();

export function keepThoughts({ response }: ModelCallAnswer): void {
  const [choice] = listIn(response?.body, 'choices');
  const message = isRecord(choice) ? choice.message : undefined;
  const [call] = listIn(message, 'tool_calls');
  if (!isRecord(message) || !isRecord(call) || typeof message.reasoning_content !== 'string') return;
  thoughts.set(String(call.id), message.reasoning_content);
  for (const id of [...thoughts.keys()].slice(0, -MOST_THOUGHTS)) thoughts.delete(id);
}

/** The request with them. What is no longer known gives way to a blank: that there are some is all that is asked for. */
export function withKeptThoughts(init: RequestInit = {}): RequestInit {
  const request: unknown = JSON.parse(String(init.body));
  for (const message of listIn(request, 'messages')) {
    const [call] = listIn(message, 'tool_calls');
    if (isRecord(message) && isRecord(call)) {
      message.reasoning_content = thoughts.get(String(call.id)) || ' ';
    }
  }
  return { ...init, body: JSON.stringify(request) };
}

function listIn(value: unknown, name: string): unknown[] {
  const list = isRecord(value) ? value[name] : undefined;
  return Array.isArray(list) ? list : [];
}
