// Providers refuse a conversation with an open call, an answer to no call, two calls under one id or an empty message.
// A stored conversation can hold all of these: after a crash, a stop, a summary, or an answer of a careless model.
import type { FunctionCallPart, FunctionResponsePart, TraceEntry, TracePart } from '@zorvanta/shared-types';
import {
  interruptedResponse,
  isFunctionCallPart,
  isFunctionResponsePart,
  isInlineDataPart,
  isTextPart,
} from './parts.ts';

export interface Turn {
  /** Texts and calls of the model; none in a turn that only opens the conversation. */
  said: TracePart[];
  /** One for each call, in the same order and under the same id. */
  answers: FunctionResponsePart[];
  /** Texts, pictures and files that came after. */
  heard: TracePart[];
}

export function readTurns(entries: readonly TraceEntry[]): Turn[] {
  const turns: Turn[] = [{ said: [], answers: [], heard: [] }];
  for (const { role, parts } of entries) {
    let turn = turns.at(-1) as Turn;
    if (role === 'user') {
      turn.answers.push(...parts.filter(isFunctionResponsePart));
      turn.heard.push(...parts.filter(part => isInlineDataPart(part) || hasText(part)));
      continue;
    }
    const said = parts.filter(part => isFunctionCallPart(part) || hasText(part));
    if (said.length === 0) continue;
    if (turn.heard.length > 0 || turn.said.some(isFunctionCallPart)) {
      turn = { said: [], answers: [], heard: [] };
      turns.push(turn);
    }
    turn.said.push(...said);
  }
  const ids = new Set<string>();
  return turns.map(turn => answerEveryCall(turn, ids));
}

const hasText = (part: TracePart): boolean => isTextPart(part) && part.text.trim() !== '';

function answerEveryCall(turn: Turn, ids: Set<string>): Turn {
  const calls = turn.said.filter(isFunctionCallPart);
  const found = new Set(turn.answers);
  const answers: FunctionResponsePart[] = [];
  const said = turn.said.map(part => {
    if (!isFunctionCallPart(part)) return part;
    const answer = chooseAnswer(part, calls.slice(calls.indexOf(part) + 1), [...found]);
    if (answer) found.delete(answer);
    const name = acceptableName(part.functionCall.name);
    const id = acceptableId(part.functionCall.id, ids);
    const response = answer?.functionResponse.response ?? interruptedResponse();
    answers.push({ functionResponse: { name, id, response } });
    return { ...part, functionCall: { ...part.functionCall, name, id } };
  });
  return { said, answers, heard: turn.heard };
}

/** Of several answers the last one counts, unless a later call lays claim to it as well. */
function chooseAnswer(
  call: FunctionCallPart,
  laterCalls: FunctionCallPart[],
  answers: FunctionResponsePart[],
): FunctionResponsePart | undefined {
  const own = answers.filter(answer => isAnswerTo(call, answer));
  const isShared = laterCalls.some(later => own.some(answer => isAnswerTo(later, answer)));
  return isShared ? own[0] : own.at(-1);
}

/** By the id, or by the name where one of the two has no id. */
function isAnswerTo({ functionCall }: FunctionCallPart, { functionResponse }: FunctionResponsePart): boolean {
  if (functionCall.id && functionResponse.id) return functionCall.id === functionResponse.id;
  return functionCall.name === functionResponse.name;
}

/** What all providers take; ids may come from another one, or from a server that numbers its calls anew each time. */
const ACCEPTABLE_ID = /^[\w-]{1,40}$/;

/** Counted instead of drawn, because providers charge less for a conversation whose beginning stays the same. */
function acceptableId(id: string | undefined, taken: Set<string>): string {
  let unique = id && ACCEPTABLE_ID.test(id) ? id : `call_${taken.size + 1}`;
  for (let number = taken.size + 1; taken.has(unique); number++) unique = `call_${number}`;
  taken.add(unique);
  return unique;
}

/** Models invent tools, and a name with a dot in it would end the chat. */
function acceptableName(name: string): string {
  const cleaned = name.replace(/[^\w-]/g, '_').slice(0, 64);
  return /^[a-z_]/i.test(cleaned) ? cleaned : `_${cleaned}`.slice(0, 64);
}
