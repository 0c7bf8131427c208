import type { Page } from 'playwright-core';
import { canvasTypeGroundingEnabled } from '../../featureFlags.ts';
import { watchForEffect } from '../activity/settle.ts';
import { TimeLimitError } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { looksDifferent, pictureOf } from './drawing.ts';
import { type FocusedField, findFocusedField } from './focusedField.ts';
import { editorKeepsText, keepsText } from './keepsText.ts';
import { Typist } from './typist.ts';

export interface FieldWrite {
  text: string;
  /** Replace what the field holds. */
  clear: boolean;
  pressEnter?: boolean;
  /** Tell the page that the text is complete, which typing leaves to the moment the field is left. */
  isFinal?: boolean;
}

/** How a write ended. */
export interface Written {
  error?: string;
  /** The field shows something else than what was written. */
  mismatch?: boolean;
  /** What has the focus now; absent when the page went elsewhere. */
  after?: FocusedField;
}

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
  const typist = new Typist(page);
  const watch = await watchForEffect(session);
  const written = await writeNow(page, typist, field, write);
  if (written.error) return written;
  if (write.isFinal && written.after?.takes === 'typing')
    await askPage(written.after.frame, 'tellFieldChanged');
  // A list of suggestions must be open before Enter can choose from it.
  if (!write.pressEnter || field?.suggests) {
    await watch.settle({ expectsEffect: field?.suggests === true, outlastsDelays: true });
  }
  if (write.pressEnter) {
    const submission = await watchForEffect(session);
    await typist.press('Enter');
    await submission.settle({ expectsEffect: true });
  }
  return written;
}

function writeNow(
  page: Page,
  typist: Typist,
  field: FocusedField | undefined,
  write: FieldWrite,
): Promise<Written> {
  if (field?.takes === 'setting') return setField(page, field, write.text);
  if (field?.takes === 'typing') return typeIntoField(page, typist, field, write);
  return typeUnseen(page, typist, field, write);
}

async function setField(page: Page, field: FocusedField, text: string): Promise<Written> {
  const { refused, expected } = await askPage(field.frame, 'setFocusedField', text);
  if (refused) return { error: refused, after: field };
  const after = await readBack(page);
  return { after, mismatch: after && after.value !== expected };
}

async function typeIntoField(
  page: Page,
  typist: Typist,
  field: FocusedField,
  { text, clear }: FieldWrite,
): Promise<Written> {
  // In a field of one line, Enter would send the form, with Shift or without.
  const line = field.singleLine ? text.replace(/\s*\n\s*/g, ' ') : text;
  const expected = clear ? line : field.value + line;
  const attempt = async (slowly: boolean): Promise<Written> => {
    if (field.value !== '' || slowly) await selectText(typist, field);
    if (!clear && field.value !== '') await typist.press('ArrowRight');
    if (line === '' && clear && field.value !== '') await typist.press('Delete');
    await typist.type(line, { slowly, insertsLines: field.type === 'textarea' });
    const after = await readBack(page);
    return { after, mismatch: after && !holds(after, expected, field) && !(await isSpread(after, line)) };
  };
  // Boxes for one character each pass the focus on, which takes them a moment.
  const first = await attempt(field.singleCharacter && line.length > 1);
  const value = first.after?.value ?? '';
  const isCut = value !== '' && line.startsWith(value);
  // Some pages lose or mix up keys that come faster than people type, which is no fault that a user would meet.
  return first.mismatch && clear && field.singleLine && !field.singleCharacter && !isCut
    ? attempt(true)
    : first;
}

const isSpread = async (last: FocusedField, text: string): Promise<boolean> =>
  text.length > 1 && last.value.length <= 1 && (await askPage(last.frame, 'textInGroup')).includes(text);

function holds(after: FocusedField, text: string, before?: FocusedField): boolean {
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
  const after = await readBack(page);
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

/** Nothing when the input led to another page, which takes the field with it. */
async function readBack(page: Page): Promise<FocusedField | undefined> {
  try {
    return await findFocusedField(page);
  } catch (error) {
    if (error instanceof TimeLimitError) throw error;
    return undefined;
  }
}
