import { askPage } from '../pageTools.ts';
import type { FocusedField } from './focusedField.ts';
import type { KeyGuard } from './keyGuard.ts';
import type { Typist } from './typist.ts';
import type { Written } from './write.ts';

/** Some parts lose one at a time, and an empty one hands the key to the part before it. */
const MOST_DIGITS = 4;

/** Gives each part of a date its own digits, whatever their order is on this page. */
export async function typeDate(
  typist: Typist,
  guard: KeyGuard,
  field: FocusedField,
  text: string,
): Promise<Written> {
  const plan = await askPage(field.frame, 'planDate', text);
  if ('refused' in plan) return { error: plan.refused, after: field };
  for (const [index, keys] of plan.keys.entries()) {
    if (keys === undefined) continue;
    await askPage(field.frame, 'enterDatePart', index);
    if (keys) await typist.type(keys);
    else for (let digit = 0; digit < MOST_DIGITS; digit += 1) await typist.press('Backspace');
  }
  const { shown, isMeant } = await askPage(field.frame, 'writtenDate', plan.keys);
  const { field: after } = await guard.report();
  return { after, ...(!isMeant && { mismatch: true, turnedInto: shown }) };
}
