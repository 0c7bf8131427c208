import { isRecord } from '@zorvanta/shared-types';
import type { z } from 'zod';
import type { MeteringContext } from '../contracts/metering.ts';
import { asideWithin, keepsTime } from './asides.ts';
import { readJsonAnswer } from './jsonAnswer.ts';
import { generate, type LanguageModel, type ModelAnswer, type ModelRequest } from './modelClient.ts';
import { NoPicturesError, readsPictures } from './pictures.ts';
import { emitAuxiliaryLlmUsage } from './usage.ts';

export interface SmallQuestion {
  model: LanguageModel;
  system?: string;
  prompt: string;
  /** Base64 PNG, shown behind the prompt. */
  images?: readonly string[];
  /** Without what a model needs that cannot help thinking first. */
  maxOutputTokens?: number;
  /** For the provider: waiting for a free place does not count. */
  timeoutMs: number;
  /** None when absent: most callers can do without an answer. */
  maxRetries?: number;
  abortSignal?: AbortSignal;
  meter?: MeteringContext;
}

export interface FixedFormQuestion extends SmallQuestion {
  /** The form of the answer. */
  schema: z.ZodObject;
}

const ANSWER_TOOL = 'return_answer';

/**
 * Asks one small question whose answer has a fixed form. Gives the answer as the model wrote it, which need not fit
 * the form, and nothing when it wrote none. Throws when the call fails or takes too long.
 */
export async function askForAnswer({
  schema,
  ...question
}: FixedFormQuestion): Promise<Record<string, unknown> | undefined> {
  const answer = await ask(question, {
    tools: { [ANSWER_TOOL]: { description: 'Return the answer', inputSchema: schema } },
    // There is but one, and some servers know no tool by its name.
    toolChoice: 'required',
  });
  const [call] = answer.toolCalls;
  const written = call?.malformedInput === undefined && call ? call.input : readJsonAnswer(answer.text);
  return isRecord(written) ? written : undefined;
}

/** The same for an answer in plain text. One that was cut off counts as none: half a value is another value. */
export async function askForText(question: SmallQuestion): Promise<string> {
  const answer = await ask(question);
  // Models under load sometimes write control characters, also by their names.
  return answer.finishReason === 'length' ? '' : answer.text.replace(/[^\P{Cc}\s]|<ctrl\d+>/gu, '');
}

async function ask(
  { prompt, images = [], timeoutMs, maxRetries = 0, abortSignal, meter, ...settings }: SmallQuestion,
  form: Pick<ModelRequest, 'tools' | 'toolChoice'> = {},
): Promise<ModelAnswer> {
  const { model } = settings;
  // Who is asked about a picture without it makes an answer up.
  const requirePictures = () => {
    if (images.length > 0 && !readsPictures(model)) throw new NoPicturesError();
  };
  requirePictures();
  const signals = [
    ...(keepsTime(model) ? [] : [AbortSignal.timeout(timeoutMs)]),
    ...(abortSignal ? [abortSignal] : []),
  ];
  const startedAt = Date.now();
  const pictures = images.map(image => ({ type: 'image' as const, image }));
  const answer = await generate({
    ...settings,
    messages: [{ role: 'user', content: [{ type: 'text', text: prompt }, ...pictures] }],
    ...form,
    temperature: 0,
    maxRetries,
    abortSignal: AbortSignal.any(signals),
    providerOptions: asideWithin(timeoutMs),
  });
  emitAuxiliaryLlmUsage(meter, settings.model, answer, { durationMs: Date.now() - startedAt });
  // The model may have told only now that it reads none.
  requirePictures();
  return answer;
}

/**
 * The parts of a question stand between bare tags, and none of these is one. All else stays as it is: whether a page shows
 * "<" or "&lt;" may be the very thing to judge.
 */
const OF_PAGES =
  'a|abbr|b|br|button|code|div|em|form|h[1-6]|hr|i|li|ol|option|p|pre|s|script|select|small|span|strong|style|sub|sup|svg|table|tbody|td|textarea|th|thead|tr|u|ul';
const REST_OF_TAG = `(?=\\s*/?\\s*(?!(?:${OF_PAGES})\\s*>)[a-z][\\w-]*\\s*>)`;
const MARK = new RegExp(`<${REST_OF_TAG}`, 'gi');
const ESCAPED_MARK = new RegExp(`&lt;${REST_OF_TAG}`, 'gi');

/** Keeps a text from closing its own tag and passing for a part of the question. */
export const escapeMarkup = (text: string): string => text.replace(MARK, '&lt;');

/** What a model has quoted from such a text, as the text had it. */
export const readMarkup = (text: string): string => text.replace(ESCAPED_MARK, '<');

/** All ways in which a model may copy a text that it has read so. Some take it for HTML and write its marks as entities. */
export const spellingsOf = (text: string): string[] => [
  text,
  escapeMarkup(text),
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;'),
];

/** A text of a page or a plan as a question holds it: on one line, cut, and unable to close its tag. */
export const quoteForModel = (text: string, maxChars = MAX_QUOTED_CHARS): string =>
  escapeMarkup(text.replace(/\s+/g, ' ').trim().slice(0, maxChars));
const MAX_QUOTED_CHARS = 400;
