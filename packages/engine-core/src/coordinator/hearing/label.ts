// Small models are asked for one word of a list. Many write more than that.
import { askAside } from '../conversation/askAside.ts';
import type { LeadAgent } from '../lead.ts';

interface LabelQuestion {
  system: string;
  prompt: string;
  timeoutMs: number;
}

interface LabelAnswer<Label> {
  label: Label;
  /** With what else was asked for. */
  text: string;
}

/** Asks once more when the answer holds none of them, or several. Nothing when no model answers, or none can decide. */
export async function askForLabel<Label>(
  runtime: LeadAgent,
  purpose: string,
  question: LabelQuestion,
  labels: Readonly<Record<string, Label>>,
  endsTurn: (error: unknown) => boolean = () => false,
): Promise<LabelAnswer<Label> | undefined> {
  let hasFailed = false;
  const noteFailure = (error: unknown) => {
    hasFailed = true;
    return endsTurn(error);
  };
  // Room for models that cannot help thinking first.
  const settings = { ...question, maxOutputTokens: 2000, maxRetries: 2 };
  const first = await askAside(runtime, purpose, settings, noteFailure);
  const answer = readLabel(first, labels);
  if (answer || hasFailed) return answer;
  const prompt = `${REMINDER}\n\n${question.prompt}`;
  return readLabel(await askAside(runtime, purpose, { ...settings, prompt }, noteFailure), labels);
}

const REMINDER = 'Write nothing but tokens.';

/** Some servers leave out where the thoughts begin. */
const THOUGHTS = /^.*<\/(?:think|thinking|thought|reasoning)>|<(?:think|thinking|thought|reasoning)>.*$/is;

export function readLabel<Label>(
  answer: string,
  labels: Readonly<Record<string, Label>>,
): LabelAnswer<Label> | undefined {
  const text = answer.replace(THOUGHTS, '').trim();
  // In a sentence the same word may be an ordinary one.
  const named = new Set(text.match(/[A-Z_]{2,}/g)?.filter(word => Object.hasOwn(labels, word)));
  const [name = text.replace(/[^\p{L}_]/gu, '').toUpperCase(), ...others] = named;
  return others.length === 0 && Object.hasOwn(labels, name) ? { label: labels[name]!, text } : undefined;
}
