/*
 * Translates between the items of OpenAI's Responses interface and the message parts that the
 * rules and scenarios work with. `read` gathers the items of `input` into messages, and `write`
 * lays a reply out as items again. The two depend on each other across requests: a client sends
 * back what `write` gave it, and `readItems` then knows the reasoning by its seal and the calls by
 * their `call_id`. What is not replaced here is taken over from `openaiFormat`.
 */
import type { Part, SentMessage, SentRequest } from './conversation.ts';
import {
  asCount,
  asList,
  asRecord,
  asText,
  isRecord,
  type JsonRecord,
  parseIfJson,
  readResult,
} from './json.ts';
import { openaiFormat, readDataUrl } from './openaiFormat.ts';
import { freshId, type WireFormat } from './wireFormat.ts';

/** What the scripted model thought, sealed for the way back. */
const SEAL = Buffer.from('thoughts of the scripted model').toString('base64');

/** OpenAI's newer interface, the only one at which its newer models take tools. */
export const responsesFormat: WireFormat = {
  ...openaiFormat,
  // This replaces the inherited route entirely, so any other method or path is unknown here.
  route: (method, path) => (method === 'POST' && path === '/responses' ? { kind: 'generate' } : undefined),

  read(body) {
    const request = asRecord(body);
    const messages = readItems(asList(request.input));
    // System messages are copied into `system` but also stay in `messages`, where the rules for
    // OpenAI accept their role.
    const system = messages.filter(({ role }) => role === 'system').flatMap(({ parts }) => parts);
    return {
      model: asText(request.model),
      system: system.map(part => (part.kind === 'text' ? part.text : '')).join('\n\n'),
      messages,
      tools: asList(request.tools).map(value => {
        // A tool that does not mention `strict` counts as strict; only an explicit false frees the
        // model from giving every argument.
        const { name, description, parameters, strict } = asRecord(value);
        return {
          name: asText(name),
          description: asText(description),
          schema: asRecord(parameters),
          isStrict: strict !== false,
        };
      }),
      toolChoice: readToolChoice(request.tool_choice),
      maxOutputTokens: asCount(request.max_output_tokens),
    };
  },

  write(reply, request, usage) {
    // Without `stoppedBy` this stays undefined and the response is completed. A reply stopped by
    // `length` becomes incomplete, with `max_output_tokens` as the reason.
    const stopped =
      reply.stoppedBy && { length: 'max_output_tokens', filter: 'content_filter' }[reply.stoppedBy];
    // Every answer begins with this item. Its seal has to come back unchanged, or `readItems`
    // takes the item for an unreadable one.
    const thoughts = { type: 'reasoning', id: freshId('rs_'), summary: [], encrypted_content: SEAL };
    const text = { type: 'output_text', text: reply.text, annotations: [] };
    // Arguments given as a string go out as they are, even if they are no valid JSON. The
    // `call_id` is what a later result refers to, so an id chosen by the scenario goes there and
    // not into `id`.
    const calls = reply.calls.map(({ id, name, args }) => ({
      type: 'function_call',
      id: freshId('fc_'),
      call_id: id ?? freshId('call_'),
      name,
      arguments: typeof args === 'string' ? args : JSON.stringify(complete(args, request, name)),
      status: 'completed',
    }));
    // An empty text gets no message item, so the output may consist of reasoning and calls alone.
    return {
      id: freshId('resp_'),
      object: 'response',
      created_at: Math.floor(Date.now() / 1000),
      status: stopped ? 'incomplete' : 'completed',
      incomplete_details: stopped ? { reason: stopped } : null,
      error: null,
      model: request.model,
      output: [
        thoughts,
        ...(reply.text ? [{ type: 'message', role: 'assistant', id: freshId('msg_'), content: [text] }] : []),
        ...calls,
      ],
      usage: {
        input_tokens: usage.input,
        input_tokens_details: { cached_tokens: usage.cached },
        output_tokens: usage.output,
        output_tokens_details: { reasoning_tokens: 0 },
        total_tokens: usage.input + usage.output,
      },
    };
  },
};

/** Who must give every argument makes up what it has no use for. */
function complete(args: JsonRecord, { tools }: SentRequest, toolName: string): JsonRecord {
  const tool = tools.find(({ name }) => name === toolName);
  // Without a strict tool of this name there is nothing to fill in, and the scenario's arguments
  // stay untouched.
  if (!tool?.isStrict) return args;
  const madeUp = Object.entries(asRecord(tool.schema.properties)).map(([name, schema]) => {
    const { type, enum: [word] = ['made up'] } = asRecord(schema) as { type?: string; enum?: string[] };
    // The type decides first: an integer becomes 1 even if it has an enum. Any type not listed,
    // such as string, takes the first word of its enum, or else "made up".
    return [name, { boolean: true, number: 1, integer: 1, array: [], object: {} }[type ?? ''] ?? word];
  });
  // The scenario's own arguments come last and win. For properties `path` and `limit` (an
  // integer), `{ path: 'a' }` becomes `{ path: 'a', limit: 1 }`.
  return { ...Object.fromEntries(madeUp), ...args };
}

/** The items of one answer stand side by side here; the rules want them in one message, as elsewhere. */
function readItems(items: unknown[]): SentMessage[] {
  const messages: SentMessage[] = [];
  // Adds to the last message if it is the assistant's, or else begins a new one. Reasoning, text
  // and a call in a row thus become one message of three parts, and a result between them starts
  // the next.
  const said = (part: Part) => {
    if (messages.at(-1)?.role !== 'assistant') messages.push({ role: 'assistant', parts: [] });
    messages.at(-1)!.parts.push(part);
  };
  for (const value of items) {
    const item = asRecord(value);
    // An item may leave out its type, and then it is read as a message.
    switch (item.type ?? 'message') {
      case 'message': {
        const parts = readContent(item.content);
        if (item.role === 'assistant') for (const part of parts) said(part);
        else messages.push({ role: item.role === 'developer' ? 'system' : asText(item.role), parts });
        break;
      }
      case 'reasoning':
        // Foreign or altered reasoning becomes unreadable, which the rules refuse.
        said(item.encrypted_content === SEAL ? { kind: 'reasoning', seal: SEAL } : { kind: 'unreadable' });
        break;
      case 'function_call': {
        const args = parseIfJson(asText(item.arguments));
        said({ kind: 'toolCall', id: asText(item.call_id), name: asText(item.name), args });
        break;
      }
      case 'function_call_output': {
        const result = readResult(asText(item.output));
        const id = asText(item.call_id);
        // Each result becomes a message of its own, even when several answer the calls of one
        // turn. The item refers to its call by id alone, so the name stays empty.
        messages.push({ role: 'tool', parts: [{ kind: 'toolResult', id, name: '', result }] });
        break;
      }
      default:
        // Such as a reference to an answer that the service was to keep, which many accounts forbid.
        messages.push({ role: 'user', parts: [{ kind: 'unreadable' }] });
    }
  }
  return messages;
}

function readContent(content: unknown): Part[] {
  // An empty text gives no part at all, so a user message made of it is refused as one without
  // content, while an assistant's adds nothing.
  if (typeof content === 'string') return content === '' ? [] : [{ kind: 'text', text: content }];
  return asList(content).map((value): Part => {
    const part = asRecord(value);
    switch (part.type) {
      case 'input_text':
      case 'output_text':
        return { kind: 'text', text: asText(part.text) };
      case 'input_image':
        return readDataUrl('image', asText(part.image_url));
      case 'input_file':
        return readDataUrl('file', asText(part.file_data));
      default:
        return { kind: 'unreadable' };
    }
  });
}

function readToolChoice(choice: unknown): SentRequest['toolChoice'] {
  if (choice === 'none' || choice === 'required') return choice;
  // Anything else that is not an object, a missing choice included, means `auto`.
  return isRecord(choice) ? { name: asText(choice.name) } : 'auto';
}
