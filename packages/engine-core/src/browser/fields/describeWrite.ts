import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { FocusedField } from './focusedField.ts';
import type { Written } from './writeField.ts';

const LONGEST_VALUE = 2000;

/** What the model and the runtime learn about a write. */
export function describeWrite(
  session: BrowserSession,
  field: FocusedField | undefined,
  { error, mismatch, after }: Written,
): EnvStateMetadata {
  return {
    ...(error && { error }),
    ...(mismatch && { valueMismatch: true, ...(after && { valueAfter: shownValue(session, after) }) }),
    ...(field?.name && { typedIntoField: field.name }),
    ...(field && { inputType: field.secret ? 'password' : field.type }),
    ...(after?.fingerprint && { elementFingerprint: after.fingerprint }),
  };
}

/** What a field holds, unless it is a secret: one also shows as text once the page lets people look at it. */
export function shownValue(session: BrowserSession, field: FocusedField): string | undefined {
  if (field.secret || session.guards.holdsSecret(field.value)) return undefined;
  return field.value.length > LONGEST_VALUE ? `${field.value.slice(0, LONGEST_VALUE)}…` : field.value;
}
