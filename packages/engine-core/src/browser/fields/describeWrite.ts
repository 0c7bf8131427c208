import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { FieldState } from '../../inPage/fields/fieldState.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { FocusedField } from './focusedField.ts';
import type { Written } from './write.ts';

const LONGEST_VALUE = 2000;

/** What the model and the runtime learn about a write. */
export function describeWrite(
  session: BrowserSession,
  field: FocusedField | undefined,
  { error, mismatch, after, isOpen, offersChoice, turnedInto }: Written,
): EnvStateMetadata {
  // Whoever types the text once more would add it twice.
  const isHandedOn = mismatch && !error && after?.takes === 'typing' && !after.secret && after.value === '';
  if (after && after.proposals.length > 0 && !after.secret)
    session.note(
      `Below the field the browser offers ${after.proposals.map(each => `"${each}"`).join(', ')}.`,
    );
  return {
    ...(error && { error }),
    ...(isHandedOn && {
      note: 'The field is empty again after the whole text was typed. Look whether the page has taken it before you repeat it.',
    }),
    ...(isOpen && {
      note: 'The text stands in a field that opened for it, and is not entered yet: Enter or a click elsewhere does that.',
    }),
    ...(offersChoice && {
      note: 'The list of this field is open, and nothing is chosen from it yet. Click an option, unless the text itself is what the field takes.',
    }),
    ...(mismatch && { valueMismatch: true, ...(after && { valueAfter: shownValue(session, after) }) }),
    ...(turnedInto && { valueAfter: turnedInto.slice(0, LONGEST_VALUE) }),
    ...(field?.name && { typedIntoField: field.name }),
    ...(field && { inputType: field.secret ? 'password' : field.type }),
  };
}

/**
 * What a field holds, unless it is a secret: one also shows as text once the page lets people look at it. The hidden
 * field of a code editor holds other things than people see.
 */
export function shownValue(session: BrowserSession, field: FieldState): string | undefined {
  if (field.takes === 'keys' && !field.servesCanvas) return undefined;
  if (field.secret || session.guards.secrets.isIn(field.value)) return undefined;
  return field.value.length > LONGEST_VALUE ? `${field.value.slice(0, LONGEST_VALUE)}…` : field.value;
}
