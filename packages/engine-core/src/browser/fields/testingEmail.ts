/*
 * Decides whether text bound for a field gives way to the session's testing address. Hints from
 * the call's arguments, the focused field, the page address and the plan step go to the account
 * policy, which makes the choice. The text comes back as given if the policy declines, no testing
 * address is active or it already is that address; otherwise the session notes the swap.
 */
import {
  getActiveTestEmail,
  isThirdPartyAuthOrigin,
  shouldNormalizeTestingEmailWrite,
} from '../../accounts/testingEmailPolicy.ts';
import type { ActionCall } from '../actions/action.ts';
import { addressesInside } from '../navigation/boundary.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { FocusedField } from './focusedField.ts';

/** Agents invent addresses; what they write into an e-mail field is the one whose inbox can be read. */
export function withTestingEmail(
  { session, args }: ActionCall<'type_text_at' | 'set_focused_input_value'>,
  text: string,
  field: FocusedField | undefined,
): string {
  const { config } = session;
  const { label, stepText, intent, screen }: Record<string, unknown> = { ...args };
  const replaces = shouldNormalizeTestingEmailWrite({
    config,
    text,
    inputType: field?.secret ? 'password' : field?.type,
    label,
    intent,
    screen: `${screen ?? ''} ${session.page.url()}`,
    matchedLabel: field?.name,
    stepText: typeof stepText === 'string' && stepText.trim() ? stepText : config.planStepText,
    isThirdPartyOrigin: isOutside(session),
  });
  const email = getActiveTestEmail(config);
  if (!replaces || !email || email === text) return text;
  session.note(`The session's testing address ${email} was written in place of the given one.`);
  return email;
}

function isOutside(session: BrowserSession): boolean {
  const inside = addressesInside(session);
  // On an empty list every() answers true, so without the length check a session with no inside
  // addresses would count as outside.
  return inside.length > 0 && inside.every(address => isThirdPartyAuthOrigin(session.page.url(), address));
}
