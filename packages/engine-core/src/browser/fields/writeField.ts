import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { canvasTypeGroundingEnabled } from '../../featureFlags.ts';
import type { FieldState } from '../../inPage/fields/fieldState.ts';
import type { KeyReport } from '../../inPage/fields/keyGuard.ts';
import { watchForEffect } from '../activity/settle.ts';
import { inOneLine } from '../guards/quote.ts';
import { TimeLimitError } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { looksDifferent, pictureOf } from './drawing.ts';
import { type FocusedField, findFocusedField } from './focusedField.ts';
import { editorKeepsText, isScrambled, keepsText } from './keepsText.ts';
import { KeyGuard } from './keyGuard.ts';
import { Typist } from './typist.ts';

export interface FieldWrite {
  text: string;
  /** Replace what the field holds. */
  clear: boolean;
  pressEnter?: boolean;
  /** Tell the page that the text is complete, which typing leaves to the moment the field is left. */
  isFinal?: boolean;
  /** Each key is only struck when it will arrive. */
  isSecret?: boolean;
}

/** How a write ended. */
export interface Written {
  error?: string;
  /** The field shows something else than what was written. */
  mismatch?: boolean;
  /** The field as it is now, or what has taken its place; absent when the page went elsewhere. */
  after?: FieldState;
  /** The page has made another text of it, such as the suggestion that it took. */
  turnedInto?: string;
}

/** Nobody types so fast that a page has not read the last key when Enter comes. */
const READING_MS = 50;

/** Writes into the field that has the focus. Without one, a drawn surface takes the keys. */
export async function writeField(
  session: BrowserSession,
  field: FocusedField | undefined,
  write: FieldWrite,
): Promise<Written> {
  if (field?.disabled || field?.readOnly) {
    const state = field.disabled ? 'disabled' : 'read-only';
    return { error: `The field "${field.name}" is ${state}, so nothing was written.`, after: field };
  }
  try {
    return await writeAndWait(session, field, { ...write, text: write.text.replace(/\r\n?/g, '\n') });
  } catch (error) {
    if (!(error instanceof TimeLimitError)) throw error;
    return { error: 'The page stopped answering during the input, so a part of the text may be missing.' };
  }
}

async function writeAndWait(
  session: BrowserSession,
  field: FocusedField | undefined,
  write: FieldWrite,
): Promise<Written> {
  const { page } = session;
  const [watch, guard] = await Promise.all([watchForEffect(session), field && KeyGuard.over(page, field)]);
  try {
    const typist = new Typist(session, write.isSecret ? guard?.holdsFocus : undefined);
    const written = await writeNow(page, typist, field, guard, write);
    if (written.error) return written;
    if (write.isFinal && written.after?.takes === 'typing') await askPage(field!.frame, 'tellFieldChanged');
    // A list of suggestions must be open before Enter can choose from it.
    if (!write.pressEnter || field?.suggests) {
      await watch.settle({ expectsEffect: field?.suggests === true, outlastsDelays: true });
    }
    if (!write.pressEnter) return written;
    const submission = await watchForEffect(session);
    await pause(READING_MS);
    await typist.press('Enter');
    const { observed } = await submission.settle({ expectsEffect: true });
    const strayedTo = observed ? undefined : (await guard?.report())?.strayedTo;
    if (strayedTo) return { ...written, error: explainStraying(field!, strayedTo, 'Enter') };
    const isOpen = field?.takes === 'typing' && !field.secret;
    const left = isOpen && (await askPage(field.frame, 'textLeft', write.text).catch(() => '')); // It may have gone.
    return left && !keepsText(write.text, left) ? { ...written, turnedInto: left } : written;
  } finally {
    guard?.end();
  }
}

async function writeNow(
  page: Page,
  typist: Typist,
  field: FocusedField | undefined,
  guard: KeyGuard | undefined,
  write: FieldWrite,
): Promise<Written> {
  if (!field || !guard) return typeUnseen(page, typist, undefined, undefined, write);
  if (field.takes === 'setting') return setField(field, guard, write.text);
  if (field.takes === 'typing') return typeIntoField(typist, field, guard, write);
  return typeUnseen(page, typist, field, guard, write);
}

async function setField(field: FocusedField, guard: KeyGuard, text: string): Promise<Written> {
  const { refused, expected } = await askPage(field.frame, 'setFocusedField', text);
  if (refused) return { error: refused, after: field };
  const { field: after } = await guard.report();
  return { after, mismatch: after && after.value !== expected };
}

async function typeIntoField(
  typist: Typist,
  field: FocusedField,
  guard: KeyGuard,
  { text, clear }: FieldWrite,
): Promise<Written> {
  // In a field of one line, Enter would send the form, with Shift or without.
  const line = field.singleLine ? text.replace(/\s*\n\s*/g, ' ') : text;
  const expected = clear ? line : field.value + line;
  const type = async (part: string, slowly: boolean): Promise<Written> => {
    await typist.type(part, { slowly, insertsLines: field.type === 'textarea' });
    const { field: after, strayedTo } = await guard.report();
    return {
      after,
      mismatch: after && !holds(after, expected, field) && !(await isSpread(field, after, line)),
      ...(strayedTo && { error: explainStraying(field, strayedTo, 'the text') }),
    };
  };
  if (field.value !== '') await selectText(typist, field);
  if (!clear && field.value !== '') await typist.press('ArrowRight');
  if (line === '' && clear && field.value !== '') await typist.press('Delete');
  // Boxes for one character each pass the focus on, which takes them a moment.
  const first = await type(line, field.singleCharacter && line.length > 1);
  const { after, mismatch, error } = first;
  if (!after || !mismatch || error || !clear || !field.singleLine || field.singleCharacter) return first;

  // Some pages lose or mix up keys that come faster than people type, which is no fault that a user would meet. But
  // others take each word out of the field as soon as it is there, and must not get it twice.
  if (isBeginning(after.value, line)) {
    return after.isFull ? first : type(line.slice(after.value.length), true);
  }
  if (!isScrambled(line, after.value)) return first;
  await selectText(typist, field);
  return type(line, true);
}

const isBeginning = (value: string, text: string): boolean => value !== '' && text.startsWith(value);

function explainStraying({ name }: FocusedField, to: string, what: string): string {
  const field = name ? `"${inOneLine(name)}"` : 'the field';
  return `${to} took the focus away from ${field}, so ${what} did not arrive there as a whole. Nothing went elsewhere. Look what the field holds, and write it again.`;
}

const isSpread = async ({ frame }: FocusedField, last: FieldState, text: string): Promise<boolean> =>
  text.length > 1 && last.value.length <= 1 && (await askPage(frame, 'textInGroup')).includes(text);

function holds(after: FieldState, text: string, before?: FieldState): boolean {
  if (after.type !== 'contenteditable') return keepsText(text, after.value);
  // An emptied editor may show a hint in the place of its text.
  return text === ''
    ? after.value.trim() === '' || after.value !== before?.value
    : editorKeepsText(text, after.value);
}

/** Types into what does not show its own text, so that only a picture tells whether it arrived. */
async function typeUnseen(
  page: Page,
  typist: Typist,
  field: FocusedField | undefined,
  guard: KeyGuard | undefined,
  { text, clear }: FieldWrite,
): Promise<Written> {
  const before = canvasTypeGroundingEnabled() ? await pictureOf(page) : undefined;
  if (clear && field?.selectsOwnText) {
    await typist.press('ControlOrMeta+A');
    if (text === '') await typist.press('Delete');
  }
  // Code editors indent the lines and close the brackets of what is typed, but not of what is pasted.
  const isPasted =
    field?.selectsOwnText && text.includes('\n') && (await askPage(field.frame, 'pasteText', text));
  if (!isPasted) await typist.type(text, { opensField: !field?.selectsOwnText });
  const { field: after, strayedTo } = guard ? await guard.report() : await focusedNow(page);
  if (field && strayedTo) return { after, error: explainStraying(field, strayedTo, 'the text') };
  // The first key may have opened a field in the place of a cell or a drawing.
  if (after?.takes === 'typing') return { after, mismatch: !holds(after, text) };
  const isLost = before && text.trim() !== '' && !(await looksDifferent(page, before));
  return {
    after,
    ...(isLost && { error: 'Nothing on the page changed while the text was typed: it went nowhere.' }),
  };
}

async function selectText(typist: Typist, field: FocusedField): Promise<void> {
  if (!(await askPage(field.frame, 'selectFieldText'))) await typist.press('ControlOrMeta+A');
}

/** A field that a drawing has opened for the text. */
async function focusedNow(page: Page): Promise<KeyReport> {
  try {
    return { field: await findFocusedField(page) };
  } catch (error) {
    if (error instanceof TimeLimitError) throw error;
    return {};
  }
}
