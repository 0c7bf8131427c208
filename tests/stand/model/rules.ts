/*
 * Holds a request against the rules of one of three services and returns the first fault found, or
 * undefined. Each rule set is a generator that walks through the messages and yields a refusal
 * where a rule is broken, handing images and the pairing of calls with results to generators of
 * their own. As `refuse` takes only the first refusal, the order of the checks decides which
 * message a client gets to see. The rules for tool definitions come after those for the
 * conversation.
 */
import { bindsThoughts, sealOfThoughts } from './anthropicFormat.ts';
import {
  joinTurns,
  type MediaPart,
  type Part,
  type Provider,
  type SentMessage,
  type SentRequest,
  type ToolCallPart,
} from './conversation.ts';
import { geminiFormat, isSignatureOf, signsThoughts } from './geminiFormat.ts';
import { readImage } from './images.ts';
import { isRecord } from './json.ts';
import { openaiFormat } from './openaiFormat.ts';
import { toolFaults } from './toolRules.ts';
import { type Refusal, refusal } from './wireFormat.ts';

/**
 * What the real services refuse about a well-formed request, in their own words. A conversation that the
 * stand accepts must also be accepted for real, so a doubtful case is refused here.
 */
export function refuse(provider: Provider, request: SentRequest): Refusal | undefined {
  const conversationFaults = { openai: openaiFaults, google: geminiFaults, anthropic: anthropicFaults }[
    provider
  ];
  // Returning from the loop ends the generator, so nothing behind its first yield runs. A check
  // may therefore take for granted what the yields before it have ruled out.
  for (const fault of conversationFaults(request)) return fault;
  for (const fault of toolFaults(provider, request)) return fault;
  return undefined;
}

/**
 * The details carry what some services add to the message, such as `param` and `code`.
 */
const invalid = (message: string, details?: Partial<Refusal>): Refusal => refusal(400, message, details);

/**
 * The default serves callers that pass the parts of a previous message where there is none.
 */
const callsIn = (parts: Part[] = []) => parts.filter(part => part.kind === 'toolCall');

const resultsIn = (parts: Part[]) => parts.filter(part => part.kind === 'toolResult');

function* openaiFaults({ model, messages }: SentRequest): Generator<Refusal> {
  if (!model) yield invalid('you must provide a model parameter');
  if (messages.length === 0) {
    yield invalid(
      "Invalid 'messages': empty array. Expected an array with minimum length 1, but got an empty array instead.",
      { param: 'messages', code: 'empty_array' },
    );
  }
  for (const [index, { role, parts }] of messages.entries()) {
    const at = `messages[${index}]`;
    // A `developer` message of the Responses interface has already become `system` when it gets
    // here.
    if (!['system', 'user', 'assistant', 'tool'].includes(role)) {
      yield invalid(
        `Invalid value: '${role}'. Supported values are: 'system', 'assistant', 'user', 'function', 'tool', and 'developer'.`,
        { param: `${at}.role`, code: 'invalid_value' },
      );
    }
    // OpenAI itself lets an empty text pass; model servers that speak its format may not.
    if (parts.length === 0) {
      yield invalid("Invalid value for 'content': expected a string, got null.", { param: `${at}.content` });
    }
    for (const part of parts) {
      // The readers mark what they do not know instead of throwing, so that it is refused here in
      // the words of the service.
      if (part.kind === 'unreadable') yield invalid(`Invalid value in '${at}.content': unknown part type.`);
      if (part.kind === 'image') yield* openaiImageFaults(part);
    }
  }
  // Pairing comes after the loop, so a faulty part anywhere is reported before a missing result.
  yield* openaiPairingFaults(messages);
}

function* openaiPairingFaults(messages: SentMessage[]): Generator<Refusal> {
  // `called` holds the ids of the last message that was not a tool's, and `answered` those that
  // have had a result since. After a user message, a call of `a` and `b` and a result for `a`,
  // another user message leaves `b` open and is refused at `messages.[3].role`.
  let called: string[] = [];
  let answered: string[] = [];
  // The end of the list closes the last calls just as another message would.
  for (const [index, { role, parts }] of [...messages, { role: 'end', parts: [] }].entries()) {
    const at = `messages.[${index}]`;
    // Several tool messages in a row may answer one set of calls; any other role closes it.
    if (role !== 'tool') {
      const open = called.filter(id => !answered.includes(id));
      if (open.length > 0) {
        yield invalid(
          `An assistant message with 'tool_calls' must be followed by tool messages responding to each 'tool_call_id'. The following tool_call_ids did not have response messages: ${open.join(', ')}`,
          { param: `${at}.role` },
        );
      }
      called = callsIn(parts).map(call => call.id);
      answered = [];
      // In `a, b, a` the last id stands at position 2 but is first found at 0, so it is a
      // duplicate. Only ids within one message are compared; a later message may use them again.
      const twice = called.find((id, position) => called.indexOf(id) < position);
      if (twice !== undefined) yield invalid(`Duplicate value for 'id' of '${twice}' in ${at}.tool_calls`);
      continue;
    }
    for (const { id } of resultsIn(parts)) {
      if (called.length === 0) {
        yield invalid(
          "Invalid parameter: messages with role 'tool' must be a response to a preceeding message with 'tool_calls'.",
          { param: `${at}.role` },
        );
      }
      // This also catches a result for a call of an earlier turn, since `called` is replaced by
      // each message that is not a tool's.
      if (!called.includes(id)) {
        yield invalid(
          `Invalid parameter: 'tool_call_id' of '${id}' not found in 'tool_calls' of previous message.`,
          { param: `${at}.tool_call_id` },
        );
      }
      if (answered.includes(id)) yield invalid(`Duplicate value for 'tool_call_id' of '${id}' in ${at}`);
      // The id is noted only after the check above, or every result would look like its own
      // duplicate.
      answered.push(id);
    }
  }
}

function* openaiImageFaults(image: MediaPart): Generator<Refusal> {
  // A picture given by its address brings no data that could be read here.
  if (image.url) return;
  const facts = readImage(image.data);
  // Data that cannot be read at all is blamed on the encoding. Data that can be read, but is cut
  // off or of no known type, gets the general refusal of an image.
  if (!facts) yield invalid('Invalid base64 image_url.', { code: 'invalid_base64' });
  else if (!facts.mediaType || !facts.complete) yield openaiFormat.refusedImage;
}

function* geminiFaults({ model, messages }: SentRequest): Generator<Refusal> {
  if (messages.length === 0) yield invalid('* GenerateContentRequest.contents: contents is not specified\n');
  for (const [index, { role, parts }] of messages.entries()) {
    const at = `GenerateContentRequest.contents[${index}]`;
    // The reader's names for the roles are compared here, while the message speaks of `model`, as
    // the service calls its assistant.
    if (role !== 'user' && role !== 'assistant') yield invalid('Please use a valid role: user, model.');
    if (parts.length === 0) yield invalid(`* ${at}.parts: contents.parts must not be empty.\n`);
    for (const [position, part] of parts.entries()) {
      const field = `contents[${index}].parts[${position}]`;
      if (part.kind === 'unreadable') {
        yield invalid(
          `* ${at}.parts[${position}].data: required oneof field 'data' must have one initialized field\n`,
        );
      }
      if (part.kind === 'image') yield* geminiImageFaults(part, field);
      // Arguments must be an object; a string, for instance, is refused even if it is otherwise
      // sound.
      if (part.kind === 'toolCall' && !isRecord(part.args)) {
        yield invalid(
          `Invalid value at '${field}.function_call.args' (type.googleapis.com/google.protobuf.Struct)`,
        );
      }
    }
  }
  yield* geminiPairingFaults(messages);
  // Signatures are looked at last, and only for models that sign their thoughts.
  if (signsThoughts(model)) yield* signatureFaults(messages);
}

function* geminiPairingFaults(messages: SentMessage[]): Generator<Refusal> {
  // Holds the calls of the message directly before, and is replaced at every step. Unlike with
  // OpenAI, all results must therefore stand together in the one message that follows.
  let called: ToolCallPart[] = [];
  for (const [index, { parts }] of [...messages, { role: 'end', parts: [] }].entries()) {
    const results = resultsIn(parts);
    if (results.length > 0 && called.length === 0) {
      yield invalid(
        'Please ensure that function response turn comes immediately after a function call turn.',
      );
    }
    // Ids are optional here; where they are given, the result of another call is none for this one.
    const strangers = results.filter(({ id }) => id && !called.some(call => call.id === id));
    // Comparing the numbers covers both directions: two calls with one result are refused, and so
    // is a call with nothing after it, as the added end has no results. The case of results
    // without calls has its own message above.
    if (results.length !== called.length || strangers.length > 0) {
      yield invalid(
        'Please ensure that the number of function response parts is equal to the number of function call parts of the function call turn.',
      );
    }
    called = callsIn(parts);
    // Results arrive in a user message too, as only two roles are allowed, so this one comparison
    // covers both turns named in the message. A call in the very first message has nothing before
    // it and is refused.
    if (called.length > 0 && messages[index - 1]?.role !== 'user') {
      yield invalid(
        'Please ensure that function call turn comes immediately after a user turn or after a function response turn.',
      );
    }
  }
}

/** Only the calls since the user last wrote something need their signature, the first of each answer. */
function* signatureFaults(messages: SentMessage[]): Generator<Refusal> {
  // A message with results alone does not count as written by the user. If no message qualifies,
  // this is -1 and the calls of the whole conversation need a signature.
  const begin = messages.findLastIndex(
    ({ role, parts }) => role === 'user' && parts.some(part => part.kind === 'text'),
  );
  for (const [index, { parts }] of messages.entries()) {
    const [first, ...others] = callsIn(parts);
    // With a user's text at 0, calls at 1 and 3 and a result at 2, both calls need one. Further
    // calls in the same message may go without.
    if (index > begin && first && !first.thoughtSignature) {
      yield invalid(
        `Function call is missing a thought_signature in functionCall parts. This is required for tools to work correctly, and missing thought_signature may lead to degraded model performance. Additional data, function call \`default_api:${first.name}\`.`,
      );
    }
    for (const { id, thoughtSignature } of first ? [first, ...others] : []) {
      // A signature that is present must belong to its call, however old the message is and
      // whichever call of it bears it.
      if (thoughtSignature && !isSignatureOf(thoughtSignature, id)) {
        yield invalid('Corrupted thought signature.');
      }
    }
  }
}

function* geminiImageFaults(image: MediaPart, at: string): Generator<Refusal> {
  // The declared type decides here; a GIF, which Anthropic takes, is refused.
  if (!['image/png', 'image/jpeg', 'image/webp', 'image/heic', 'image/heif'].includes(image.mediaType)) {
    yield invalid(`Unsupported MIME type: ${image.mediaType}`);
  }
  // Pictures of phones, in a container that nothing else here needs to read.
  if (/hei[cf]$/.test(image.mediaType)) return;
  const facts = readImage(image.data);
  if (!facts) {
    // The message quotes only the first 20 characters of the data.
    const begin = image.data.slice(0, 20);
    yield invalid(
      `Invalid value at '${at}.inline_data.data' (TYPE_BYTES), Base64 decoding failed for "${begin}"`,
    );
  } else if (!facts.complete) yield geminiFormat.refusedImage;
}

function* anthropicFaults(request: SentRequest): Generator<Refusal> {
  if (!request.model) yield invalid('model: Field required');
  if (request.messages.length === 0) yield invalid('messages: at least one message is required');
  // These checks run over the messages as they were sent, so their index is the position in the
  // request. Below, the index counts joined messages: two user messages and an answer make two,
  // and a fault in the answer is reported at `messages.1`.
  for (const [index, { role, parts }] of request.messages.entries()) {
    if (role !== 'user' && role !== 'assistant') {
      yield invalid(`messages.${index}.role: Input should be 'user' or 'assistant'`);
    }
    // The exception that the message names is not made here; a conversation that ends with the
    // assistant is refused further down in any case.
    if (parts.length === 0) {
      yield invalid(
        `messages.${index}: all messages must have non-empty content except for the optional final assistant message`,
      );
    }
  }
  // The service joins neighbours of one role before it looks at the order.
  const messages = joinTurns(request.messages);
  if (messages[0]?.role !== 'user') yield invalid('messages: first message must use the "user" role');

  // Covers the whole conversation, so an id may not return even in a later turn, as it may with
  // OpenAI.
  const seen = new Set<string>();
  for (const [index, { parts }] of messages.entries()) {
    for (const [position, part] of parts.entries()) {
      const at = `messages.${index}.content.${position}`;
      if (part.kind === 'unreadable') {
        yield invalid(`${at}: Input tag found using 'type' does not match any of the expected tags`);
      }
      if (part.kind === 'text' && part.text === '') {
        yield invalid('messages: text content blocks must be non-empty');
      }
      // The empty text has its own message above and has to be caught first, since trimming it
      // gives the same result.
      if (part.kind === 'text' && part.text.trim() === '') {
        yield invalid('messages: text content blocks must contain non-whitespace text');
      }
      if (part.kind === 'image') yield* anthropicImageFaults(part, at);
      // The joined messages are passed on because `index` counts those; with the original ones,
      // the cut in `thoughtFaults` could fall in the wrong place.
      if (part.kind === 'reasoning') yield* thoughtFaults({ ...request, messages }, index, part.seal, at);
      // What follows is about calls alone.
      if (part.kind !== 'toolCall') continue;
      if (!/^[a-zA-Z0-9_-]+$/.test(part.id)) {
        yield invalid(`${at}.tool_use.id: String should match pattern '^[a-zA-Z0-9_-]+$'`);
      }
      if (!isRecord(part.args)) yield invalid(`${at}.tool_use.input: Input should be a valid dictionary`);
      if (seen.has(part.id)) yield invalid(`${at}: \`tool_use\` ids must be unique`);
      seen.add(part.id);
    }
    // Each message is checked against the one before it. The first has none, so any result in it
    // is unexpected.
    yield* anthropicPairingFaults(parts, messages[index - 1]?.parts, index);
  }
  // An empty message after the last stands for the answer that never came. Open calls at the end
  // are thus reported before the rule about the last role.
  yield* anthropicPairingFaults([], messages.at(-1)?.parts, messages.length);
  if (messages.at(-1)?.role === 'assistant') {
    yield invalid(
      'This model does not support assistant message prefill. The conversation must end with a user message.',
    );
  }
}

function* thoughtFaults(request: SentRequest, index: number, seal: string, at: string): Generator<Refusal> {
  // The seal is computed anew from what came before the message that holds the thought, without
  // that message itself. A request that drops thoughts is let through whatever the seal.
  const before = { ...request, messages: request.messages.slice(0, index) };
  if (seal === sealOfThoughts(before) || request.dropsThoughts) return;
  // The model only decides the wording; the thought is refused either way.
  yield invalid(
    bindsThoughts(request.model)
      ? `${at}: Invalid thinking block. The block is bound to a different conversation.`
      : `${at}: Invalid \`signature\` in \`thinking\` block`,
  );
}

function* anthropicPairingFaults(
  parts: Part[],
  previous: Part[] | undefined,
  index: number,
): Generator<Refusal> {
  const callIds = callsIn(previous).map(call => call.id);
  // Results come before everything else in their message; behind a text they do not count.
  const firstOther = parts.findIndex(part => part.kind !== 'toolResult');
  // Without any other part the index is -1, and slicing up to it would lose the last result.
  const leading = firstOther < 0 ? parts : parts.slice(0, firstOther);
  const answered = resultsIn(leading).map(result => result.id);
  // For a call `a` followed by a text and then its result, no result is leading, so `a` stays open
  // although its result is there.
  const open = callIds.filter(id => !answered.includes(id));
  if (open.length > 0) {
    yield invalid(
      `messages.${index - 1}: \`tool_use\` ids were found without \`tool_result\` blocks immediately after: ${open.join(', ')}. Each \`tool_use\` block must have a corresponding \`tool_result\` block in the next message.`,
    );
  }
  // Here the results behind other parts are looked at as well, to find those that belong to no
  // call or come twice.
  for (const [position, part] of parts.entries()) {
    if (part.kind !== 'toolResult') continue;
    const at = `messages.${index}.content.${position}`;
    if (!callIds.includes(part.id)) {
      yield invalid(
        `${at}: unexpected \`tool_use_id\` found in \`tool_result\` blocks: ${part.id}. Each \`tool_result\` block must have a corresponding \`tool_use\` block in the previous message.`,
      );
    }
    // Finds the first result with this id; if it stands before this one, this one is a repetition.
    // The first itself passes.
    if (parts.findIndex(other => other.kind === 'toolResult' && other.id === part.id) < position) {
      yield invalid(
        `${at}: each tool_use must have a single result. Found multiple \`tool_result\` blocks with id: ${part.id}`,
      );
    }
  }
}

function* anthropicImageFaults(image: MediaPart, at: string): Generator<Refusal> {
  if (image.url) return;
  const source = `${at}.image.source.base64`;
  if (!['image/jpeg', 'image/png', 'image/gif', 'image/webp'].includes(image.mediaType)) {
    yield invalid(
      `${source}.media_type: Input should be 'image/jpeg', 'image/png', 'image/gif' or 'image/webp'`,
    );
  }
  // From here on one fault at most is reported, in this order: encoding, content, declared type,
  // size, dimensions.
  const facts = readImage(image.data);
  if (!facts) yield invalid(`${source}: invalid base64 data`);
  else if (!facts.mediaType || !facts.complete) yield invalid(`${at}.image.source: Could not process image`);
  else if (facts.mediaType !== image.mediaType) {
    // The type is read from the data itself, so a JPEG declared as `image/png` is refused although
    // both are allowed.
    yield invalid(
      `${source}.media_type: The image was specified using the ${image.mediaType} media type, but the image appears to be a ${facts.mediaType} image`,
    );
  } else if (image.data.length > 5 * 1024 * 1024) {
    // The length is that of the base64 text, not of the picture. As four characters hold three
    // bytes, 5242880 characters are reached with a picture of about 3.9 million bytes.
    yield invalid(
      `${source}: image exceeds 5 MB maximum: ${image.data.length} bytes > ${5 * 1024 * 1024} bytes`,
    );
  } else if (Math.max(facts.width, facts.height) > 8000) {
    // The longer side counts: 8000 by 100 passes, 8001 by 100 does not.
    yield invalid(
      `${source}.data: At least one of the image dimensions exceed max allowed size: 8000 pixels`,
    );
  }
}
