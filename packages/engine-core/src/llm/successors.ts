// Providers shut their models down, and a choice that was stored long ago would then end every chat.
import { APICallError } from 'ai';
import { MARK } from './asides.ts';
import { learned } from './learned.ts';
import type { ModelCallAnswer } from './modelClient.ts';

interface Ways {
  call(modelName: string): Promise<ModelCallAnswer>;
  /** A name that never did is a mistake of the user's, who would not know which model has judged the app. */
  hasAnswered(): Promise<boolean>;
  listModels(): Promise<string[]>;
}

/** Calls the model, or the newest of its kind when its provider no longer has it. */
export async function callLasting(
  modelName: string,
  { call, hasAnswered, listModels }: Ways,
): Promise<ModelCallAnswer> {
  const known = learned.successors.get(modelName);
  const callNamed = async (name: string) => {
    const answer = await call(name);
    return name === modelName ? answer : signed(answer, name);
  };
  try {
    return await callNamed(known ?? modelName);
  } catch (error) {
    if (!isGone(error) || !(await hasAnswered())) throw error;
    const successor = newestLike(modelName, await listModels().catch(() => []));
    if (!successor || successor === (known ?? modelName)) throw error;
    learned.successors.set(modelName, successor);
    console.log(`[llm] ${modelName} is gone; ${successor} answers in its place`);
    return callNamed(successor);
  }
}

const signed = (answer: ModelCallAnswer, successor: string): ModelCallAnswer => ({
  ...answer,
  providerMetadata: { ...answer.providerMetadata, [MARK]: { successor } },
});

/** Who has answered in place of the model that was asked. */
export function successorIn({
  providerMetadata,
}: Pick<ModelCallAnswer, 'providerMetadata'>): string | undefined {
  const successor = providerMetadata?.[MARK]?.successor;
  return typeof successor === 'string' ? successor : undefined;
}

const isGone = (error: unknown): boolean =>
  APICallError.isInstance(error) &&
  (error.statusCode === 404 ||
    /\bmodel\b.*\b(?:no longer|retired|decommissioned|shut down)\b/i.test(error.message));

/** Such as those for speech and pictures. */
const OTHER_WORK =
  /audio|image|tts|speech|realtime|live|embed|transcribe|whisper|moderation|search|computer|robotics|codex|instruct|customtools|banana/;

function newestLike(modelName: string, offered: readonly string[]): string | undefined {
  const able = offered.filter(name => name !== modelName && !OTHER_WORK.test(name));
  const kind = kindOf(modelName);
  const [maker] = kind.split('-');
  const family = able.filter(name => kindOf(name) === kind);
  const relatives = able.filter(name => kindOf(name).split('-')[0] === maker);
  return (family.length > 0 ? family : relatives).toSorted(byAge).at(-1);
}

/** "claude-sonnet" of "claude-sonnet-4-6" */
const kindOf = (name: string): string =>
  name
    .split('-')
    .filter(word => /^[a-z]+$/.test(word) && !/^(?:preview|latest|exp|experimental)$/.test(word))
    .join('-');

/** Previews come first: they are the next to go. */
function byAge(one: string, other: string): number {
  const [a, b] = [ageOf(one), ageOf(other)];
  const index = a.findIndex((number, position) => number !== (b[position] ?? 0));
  return index < 0 ? a.length - b.length : a[index]! - (b[index] ?? 0);
}

function ageOf(name: string): number[] {
  const isStable = /preview|exp/.test(name) ? 0 : 1;
  if (name.endsWith('-latest')) return [isStable, Number.POSITIVE_INFINITY];
  const withoutDate = name.replace(/-(?:\d{4}-\d\d-\d\d|\d{8}|\d{3,4})$/, '');
  return [isStable, ...(withoutDate.match(/\d+/g) ?? []).map(Number)];
}
