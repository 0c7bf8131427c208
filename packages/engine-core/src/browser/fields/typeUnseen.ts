import type { Page } from 'playwright-core';
import { canvasTypeGroundingEnabled } from '../../ground/featureFlags.ts';
import type { KeyReport } from '../../inPage/fields/keyGuard.ts';
import { TimeLimitError } from '../limits.ts';
import { askPage } from '../pageTools.ts';
import { looksDifferent, pictureOf } from './drawing.ts';
import { type FocusedField, findFocusedField } from './focusedField.ts';
import { holds, mayBeCompleted } from './keepsText.ts';
import { explainStraying, type KeyGuard } from './keyGuard.ts';
import type { Typist } from './typist.ts';
import type { FieldWrite, Written } from './write.ts';

/** A terminal would write Control and End into the command, and keeps to its line with these. */
const TO_END = ['ControlOrMeta+A', 'ArrowRight', 'End'];

/** In some apps it would delete the whole entry, which is for the agent to say. */
const NOT_EMPTIED =
  'No field opened here, so nothing was emptied. The Delete key may do it, but it may also delete all that is selected.';

/** Types into what does not show its own text, so that only a picture tells whether it arrived. */
export async function typeUnseen(
  page: Page,
  typist: Typist,
  field: FocusedField | undefined,
  guard: KeyGuard | undefined,
  { text, clear, isPart, pressEnter, isSecret }: FieldWrite,
): Promise<Written> {
  const report = () => (guard ? guard.report() : focusedNow(page));
  if (field && !field.selectsOwnText && !field.servesCanvas && (!clear || text === '')) {
    // The first letter would take the place of what a cell holds, and this key opens it as it is.
    await typist.press('F2');
    // No text has gone there yet, so the guard still knows only the cell.
    await guard?.holdsFocus();
    const { field: opened } = await report();
    if (opened?.takes === 'typing') {
      if (clear) for (const key of ['ControlOrMeta+A', 'Delete']) await typist.press(key);
      await typist.insert(text);
      const { field: after } = await report();
      const holdsIt = clear ? after?.value.trim() === '' : after?.value.includes(text);
      return { after, mismatch: !holdsIt, isOpen: !pressEnter };
    }
    if (clear) return { error: NOT_EMPTIED, after: opened };
  }
  const before = canvasTypeGroundingEnabled() ? await pictureOf(page) : undefined;
  if (field?.selectsOwnText) {
    // The click on a line has brought the caret there.
    if (isPart) await typist.press('End');
    else if (!clear && !field.servesCanvas) for (const key of TO_END) await typist.press(key);
    if (clear) await typist.press(isPart ? 'Shift+Home' : 'ControlOrMeta+A');
    if (clear && text === '') await typist.press('Delete');
  }
  // Code editors indent the lines and close the brackets of what is typed, but not of what is pasted.
  const isPasted =
    field?.selectsOwnText &&
    !isSecret &&
    mayBeCompleted(text) &&
    (await askPage(field.frame, 'pasteText', text));
  if (!isPasted && field?.selectsOwnText) await typist.type(text);
  const stopped = !field?.selectsOwnText && (await typeIntoOpening(typist, text, report));
  if (stopped) return { error: stopped };
  const { field: after, strayedTo } = await report();
  if (field && strayedTo) return { after, error: explainStraying(field, strayedTo, 'the text') };
  // The first key may have opened a field in the place of a cell or a drawing.
  if (after?.takes === 'typing') return { after, mismatch: !holds(after, text), isOpen: !pressEnter };
  const mayBeLost = before && text.trim() !== '' && !after?.value.includes(text);
  const isLost = mayBeLost && !(await looksDifferent(page, before));
  return {
    after,
    ...(isLost && { error: 'Nothing on the page changed while the text was typed: it went nowhere.' }),
  };
}

/**
 * A key for a line break would end the input of a cell, and the rest would stand in the next one. Answers why it has
 * stopped, if it has.
 */
async function typeIntoOpening(
  typist: Typist,
  text: string,
  report: () => Promise<KeyReport>,
): Promise<string | undefined> {
  const [first = '', ...others] = text;
  const rest = others.join('');
  const hasLines = first !== '\n' && rest.includes('\n');
  await typist.type(hasLines ? first : text, { opensField: true });
  if (!hasLines) return undefined;
  const { field } = await report();
  if (field?.takes === 'typing')
    await typist.insert(field.singleLine ? rest.replace(/\s*\n\s*/g, ' ') : rest);
  else if (field && !field.servesCanvas)
    return 'No field opened for the text, so only its first character was typed: its line breaks could lead elsewhere. Write the lines one by one.';
  else await typist.type(rest, { opensField: true });
  return undefined;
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
