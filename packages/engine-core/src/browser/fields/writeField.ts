import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { FieldState } from '../../inPage/fields/fieldState.ts';
import { watchForEffect } from '../activity/settle.ts';
import { TimeLimitError } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { FocusedField } from './focusedField.ts';
import { editorKeepsText, hasLostLines, holds, isCompleted, isScrambled, keepsText } from './keepsText.ts';
import { explainStraying, KeyGuard } from './keyGuard.ts';
import { slideTo } from './slideTo.ts';
import { typeDate } from './typeDate.ts';
import { typeUnseen } from './typeUnseen.ts';
import { Typist } from './typist.ts';
import type { FieldWrite, Written } from './write.ts';

/** Writes into the field that has the focus. Without one, a drawn surface takes the keys. */
export async function writeField(
  session: BrowserSession,
  field: FocusedField | undefined,
  write: FieldWrite,
): Promise<Written> {
  if (field?.readOnly && field.suggests && !field.disabled) {
    const reason = `"${field.name}" is a list that takes no text, so nothing was written.`;
    return { error: `${reason} Click the option in it instead.`, after: field };
  }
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

/** As agents are told to write dates. Fields of the browser take it, whatever they show; many calendars drop it once left. */
const ISO_DATE = /^\d{4}-\d\d-\d\d(?:[T ]\d\d:\d\d)?$/;
const OWN_FORM =
  'This is a text field and takes dates only as the page writes them. If it drops or changes this one, now or when it is left, type it in that form before you judge the field.';
/** It speaks English, and takes numbers as the English write them, whatever the language of the page. */
const OWN_POINT =
  'This browser drops commas from number fields, and people elsewhere have one that takes them. Type a point before the decimals, and judge the field by that.';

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
    if (field?.takes === 'typing' && ISO_DATE.test(write.text.trim())) session.note(OWN_FORM);
    if (written.mismatch && field?.type === 'number' && write.text.includes(',')) session.note(OWN_POINT);
    const chosen = explainChoice(field, written.after, write.text);
    if (chosen) return { ...written, error: chosen };
    if (write.isFinal && written.after?.takes === 'typing') await askPage(field!.frame, 'tellFieldChanged');
    // Lists look for the text first, and Enter would choose from all that they held before.
    await watch.settle({ expectsEffect: field?.suggests === true });
    // An answer to Enter may have taken the field away.
    const offersChoice = async () =>
      field?.suggests && (await askPage(field.frame, 'offersChoice', field.value).catch(() => false));
    const isOffered = await offersChoice();
    // What a list opens for a text is its search, and a click elsewhere would choose nothing.
    const isSearch = field?.suggests && written.isOpen;
    if (!write.pressEnter) return { ...written, offersChoice: isOffered || isSearch };
    const submission = await watchForEffect(session);
    await typist.press('Enter');
    const { observed } = await submission.settle({ expectsEffect: true });
    const strayedTo = observed ? undefined : (await guard?.report())?.strayedTo;
    if (strayedTo) return { ...written, error: explainStraying(field!, strayedTo, 'Enter') };
    const taken = field?.takes === 'keys' && explainChoice(field, (await guard?.report())?.field, write.text);
    if (taken) return { ...written, error: taken };
    const isOpen = field?.takes === 'typing' && !field.secret;
    const left = isOpen && (await askPage(field.frame, 'textLeft', write.text).catch(() => '')); // It may have gone.
    return left && !keepsText(write.text, left)
      ? { ...written, turnedInto: left }
      : { ...written, offersChoice: isOffered && (await offersChoice()) };
  } finally {
    guard?.end();
  }
}

/** To a list that a page draws, letters are keys: one of them may choose, and not what they spell. */
function explainChoice(field?: FieldState, after?: FieldState, text = ''): string | undefined {
  if (!isDrawnList(field) || !isDrawnList(after) || after.value === field.value) return undefined;
  if (after.value.toLowerCase().includes(text.trim().toLowerCase())) return undefined;
  return `"${field.name}" is a list and shows "${after.value}" now, not "${text}". Open it with a click, and click the option.`;
}

/** Code editors suggest words as well, and keep no more than one line in the text area that catches their keys. */
const isDrawnList = (field?: FieldState): field is FieldState =>
  field?.takes === 'keys' && field.suggests && !/textarea|contenteditable/.test(field.type);

async function writeNow(
  page: Page,
  typist: Typist,
  field: FocusedField | undefined,
  guard: KeyGuard | undefined,
  write: FieldWrite,
): Promise<Written> {
  if (!field || !guard) return typeUnseen(page, typist, undefined, undefined, write);
  if (field.takes === 'setting') return setField(field, guard, write.text);
  if (field.takes === 'counting') return typeDate(typist, guard, field, write.text);
  if (field.takes === 'sliding') return slideTo(typist, guard, field, write.text);
  if (field.takes === 'typing' && write.isPart) return typeIntoPart(typist, field, guard, write);
  if (field.takes === 'typing') return typeIntoField(typist, field, guard, write);
  return typeUnseen(page, typist, field, guard, write);
}

async function setField(field: FocusedField, guard: KeyGuard, text: string): Promise<Written> {
  const { refused, expected } = await askPage(field.frame, 'setFocusedField', text);
  if (refused) return { error: refused, after: field };
  const { field: after } = await guard.report();
  return { after, mismatch: after && after.value !== expected };
}

async function typeIntoPart(
  typist: Typist,
  field: FocusedField,
  guard: KeyGuard,
  { text, clear }: FieldWrite,
): Promise<Written> {
  if (!(await typist.select(() => askPage(field.frame, 'selectPart', clear))))
    return { error: 'The editor has replaced this part of its text, so nothing was written.', after: field };
  if (text === '' && clear) await typist.press('Delete');
  await typist.type(text);
  const { field: after, strayedTo } = await guard.report();
  return {
    after,
    mismatch: after && !editorKeepsText(text, after.value),
    ...(strayedTo && { error: explainStraying(field, strayedTo, 'the text') }),
  };
}

async function typeIntoField(
  typist: Typist,
  field: FocusedField,
  guard: KeyGuard,
  { text, clear, isSecret }: FieldWrite,
): Promise<Written> {
  // In a field of one line, Enter would send the form, with Shift or without.
  const line = field.singleLine ? text.replace(/\s*\n\s*/g, ' ') : text;
  const expected = clear ? line : field.value + line;
  const check = async (): Promise<Written> => {
    const { field: after, strayedTo } = await guard.report();
    return {
      after,
      mismatch: after && !holds(after, expected, field) && !(await isSpread(field, after, line)),
      ...(strayedTo && { error: explainStraying(field, strayedTo, 'the text') }),
    };
  };
  const type = async (part: string, slowly: boolean): Promise<Written> => {
    if (part === '' && clear && field.value !== '') await typist.press('Delete');
    await typist.type(part, { slowly, insertsLines: field.type === 'textarea' });
    return check();
  };
  if (field.value !== '') await (clear ? selectText(typist, field) : typist.goToEnd());
  // Boxes for one character each pass the focus on, which takes them a moment.
  const first = await type(line, field.singleCharacter && line.length > 1);
  const { after, mismatch, error } = first;
  const isOther = after && (isCompleted(line, after.value) || hasLostLines(line, after.value));
  if (clear && isOther && !error && !isSecret) {
    await selectText(typist, field);
    if (!(await askPage(field.frame, 'pasteText', line))) await typist.insert(line);
    return check();
  }
  if (!after || !mismatch || error || !clear || !field.singleLine || field.singleCharacter) return first;

  // Some pages lose or mix up keys that come faster than people type, which is no fault that a user would meet. But
  // others take each word out of the field as soon as it is there, and must not get it twice.
  if (isBeginning(after.value, line)) {
    return after.isFull ? first : type(line.slice(after.value.length), true);
  }
  // Dates in several parts choose a part by themselves, and learn only by the keys that all of it is to go.
  const isKept = line === '' || after.value === field.value;
  const hasRefused = after.value !== '' && isKept && field.selectsOwnText;
  if (hasRefused) await typist.press('ControlOrMeta+A');
  else if (isScrambled(line, after.value)) {
    await pause(CARET_MS);
    await selectText(typist, field);
  } else return first;
  return type(line, true);
}

/** Masks put the caret in its place a moment after the last key, and nothing would be selected any more. */
const CARET_MS = 100;

const isBeginning = (value: string, text: string): boolean => value !== '' && text.startsWith(value);

const isSpread = async ({ frame }: FocusedField, last: FieldState, text: string): Promise<boolean> =>
  text.length > 1 && last.value.length <= 1 && (await askPage(frame, 'textInGroup')).includes(text);

async function selectText(typist: Typist, field: FocusedField): Promise<void> {
  if (!(await askPage(field.frame, 'selectFieldText'))) await typist.press('ControlOrMeta+A');
}
