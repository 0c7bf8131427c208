// A picture that a provider cannot read would stay in the conversation and spoil every later request.
import type { InlineDataPart, TraceEntry } from '@zorvanta/shared-types';
import { messageOf } from '../errors/errorText.ts';
import { isOddRefusal } from '../errors/llmErrorText.ts';
import { isContextLimitErrorMessage, refusesPicture } from '../errors/modelErrors.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import type { ModelAnswer } from '../llm/modelClient.ts';
import { readsPictures, shrunkPicture } from '../llm/pictures.ts';
import { isInlineDataPart } from '../trace/parts.ts';
import type { LoopHost } from './loopHost.ts';

type Ask = (input: TraceEntry[]) => Promise<ModelAnswer>;

/** Asks with as many of the pictures as the provider takes. */
export async function askWithPictures(
  runtime: LoopHost,
  input: TraceEntry[],
  ask: Ask,
): Promise<ModelAnswer> {
  const pictures = input.flatMap(({ parts }) => parts.filter(isInlineDataPart));
  const readsAny = readsPictures(runtime.model);
  if (readsAny) await Promise.all(pictures.map(shrink));
  try {
    const answer = await ask(input);
    if (readsAny && !readsPictures(runtime.model)) await tellOfTextOnly(runtime);
    return answer;
  } catch (error) {
    if (pictures.length === 0 || !mayMeanPictures(error)) throw error;
    runtime.log('warn', 'BaseRuntime', 'The request was refused, perhaps for a picture', {
      error: messageOf(error).slice(0, 200),
    });
    return askWithoutSuspects(runtime, input, { pictures, ask, error });
  }
}

const toldOf = new Set<string>();

/** Once for each model, though several agents may find it out at the same time. */
async function tellOfTextOnly(runtime: LoopHost): Promise<void> {
  const { provider, modelId } = runtime.model;
  const name = `${provider}:${modelId}`;
  if (toldOf.has(name)) return;
  toldOf.add(name);
  const text =
    'The chosen model reads no pictures. I go on with the texts of the pages, and cannot judge how they look.';
  await postModelMessage(runtime, { text });
}

/** The newest of the user's own files comes first: screenshots are rarely at fault, and agents need them. */
async function askWithoutSuspects(
  runtime: LoopHost,
  input: TraceEntry[],
  { pictures, ask, error }: { pictures: InlineDataPart[]; ask: Ask; error: unknown },
): Promise<ModelAnswer> {
  const attached = pictures.filter(({ _attachment }) => _attachment);
  const suspects = [attached.slice(-1), attached, pictures];
  for (const [index, group] of suspects.entries()) {
    if (group.length === (suspects[index - 1]?.length ?? 0)) continue;
    try {
      const answer = await ask(without(group, input));
      forget(group, runtime.conversationTrace);
      return answer;
    } catch (failure) {
      if (!mayMeanPictures(failure)) throw failure;
    }
  }
  throw error;
}

/** Providers word it in ever new ways, so every refusal counts that has no known reason. */
function mayMeanPictures(error: unknown): boolean {
  const text = messageOf(error);
  if (isContextLimitErrorMessage(text)) return false;
  const { statusCode = 0 } = error as { statusCode?: number };
  return refusesPicture(text) || isOddRefusal(text) || [400, 413, 422].includes(statusCode);
}

const without = (pictures: readonly InlineDataPart[], input: TraceEntry[]): TraceEntry[] =>
  input.map(entry => ({
    ...entry,
    parts: entry.parts.filter(part => !pictures.includes(part as InlineDataPart)),
  }));

function forget(pictures: readonly InlineDataPart[], trace: TraceEntry[]): void {
  for (const { parts } of trace) {
    for (const picture of pictures) {
      const index = parts.indexOf(picture);
      if (index < 0) continue;
      const name = picture._attachment?.name;
      const note = { text: `[The model cannot read the file "${name}", which stood here.]` };
      parts.splice(index, 1, ...(name ? [note] : []));
    }
  }
}

const measured = new WeakSet<InlineDataPart>();

async function shrink(part: InlineDataPart): Promise<void> {
  const { data, mimeType } = part.inlineData;
  if (measured.has(part) || !mimeType.startsWith('image/')) return;
  measured.add(part);
  // What nobody here can draw, the model may read all the same.
  const smaller = await shrunkPicture(data, mimeType).catch(() => undefined);
  // By its old label a screenshot is known, and leaves the conversation in time; models are told the true one.
  if (smaller) part.inlineData = { mimeType, data: smaller };
}
