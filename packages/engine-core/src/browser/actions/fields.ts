/*
 * Writes text into a field of the page, either the one a call points at or the one that has the
 * focus. Both handlers first turn the argument into a string, then find their field, pass the text
 * through `withTestingEmail`, write with `writeField` and report with `describeWrite`. A place
 * that takes no text comes back in `metadata.error`, while an argument of the wrong type throws
 * before the page is asked anything.
 */
import { click } from '../clicking/click.ts';
import { describeWrite, shownValue } from '../fields/describeWrite.ts';
import { findFocusedField } from '../fields/focusedField.ts';
import { focusTarget } from '../fields/focusTarget.ts';
import { withTestingEmail } from '../fields/testingEmail.ts';
import { writeField } from '../fields/writeField.ts';
import { elementFromPage } from '../targets/pageElements.ts';
import { resolveTarget } from '../targets/resolveTarget.ts';
import type { ActionHandlers } from './action.ts';

export const fieldActions: ActionHandlers<'type_text_at' | 'set_focused_input_value'> = {
  async type_text_at(call) {
    const { session, args } = call;
    const given = writtenText(call.action, 'text', args.text);
    const target = await resolveTarget(call, 'typing');
    if (target.unresolved) return { metadata: target.unresolved };
    const { field, isPart, isOpenCell, refused } = await focusTarget(session, target);
    // Many lists are no fields but open, and the focus goes to what they offer.
    const option = refused && (await elementFromPage(session.page, 'listedOption', given));
    // A refusal is not final yet: when the page lists an option for the given text, a click on it
    // takes the place of typing.
    if (option) return { metadata: await click(session, async () => ({ element: option }), {}) };
    if (refused) return { metadata: { error: refused } };
    // Clearing is the default and only an explicit `false` prevents it, whereas Enter needs an
    // explicit `true`.
    const written = await writeField(session, field, {
      text: withTestingEmail(call, given, field),
      clear: args.clearBeforeTyping !== false,
      isPart,
      pressEnter: args.pressEnter === true,
    });
    // After an error nothing is reported as open, whatever the cell was before.
    const isOpen = !written.error && (written.isOpen || (isOpenCell && !args.pressEnter));
    return { metadata: describeWrite(session, field, { ...written, isOpen }) };
  },

  async set_focused_input_value(call) {
    const { session, args } = call;
    const given = writtenText(call.action, 'value', args.value);
    const field = await findFocusedField(session.page);
    if (!field || field.takes === 'nothing') {
      return { metadata: { error: 'No field has the focus. Call click_at on the field first.' } };
    }
    const text = withTestingEmail(call, given, field);
    const written = await writeField(session, field, { text, clear: true, isFinal: true });
    const { after } = written;
    return {
      metadata: {
        ...describeWrite(session, field, written),
        elementType: field.type,
        valueBefore: shownValue(session, field),
        ...(after && { valueAfter: shownValue(session, after) }),
        ...(field.options && { availableOptions: field.options }),
      },
    };
  },
};

/** Models also write numbers as such. */
function writtenText(action: string, name: string, value: unknown): string {
  // So 42 becomes "42" and 0 becomes "0". An empty string passes as well, but null or a missing
  // argument throws.
  if (typeof value === 'string' || typeof value === 'number') return String(value);
  throw new Error(`${action} needs a ${name}`);
}
