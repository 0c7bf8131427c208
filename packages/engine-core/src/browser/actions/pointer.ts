/*
 * Carries out the pointer actions of the agent on a target that is resolved from the call. The
 * three kinds of press share one path, which leaves resolving and aiming to click and differs only
 * in the details of the press. Hovering takes these steps itself and ends early, with metadata
 * that tells why, when the target is not resolved or no point on it can be aimed at.
 */
import { watchForEffect } from '../activity/settle.ts';
import { click, explainObstacle } from '../clicking/click.ts';
import { MODIFIERS, type Press } from '../clicking/press.ts';
import { inOneLine } from '../guards/quote.ts';
import { askPage } from '../pageTools.ts';
import { aimAt, movePointer } from '../targets/aimAt.ts';
import { resolveTarget } from '../targets/resolveTarget.ts';
import type { ActionCall, ActionHandlers, ActionOutcome } from './action.ts';
import { namedKeys } from './keyNames.ts';

type PointerAction = 'click_at' | 'double_click_at' | 'right_click_at' | 'hover_at';

export const pointerActions: ActionHandlers<PointerAction> = {
  click_at(call) {
    const keys = namedKeys(call.args.modifiers);
    // Filtering MODIFIERS, and not the named keys, keeps the order of that list and drops whatever
    // it does not hold.
    return pressTarget(call, { modifiers: MODIFIERS.filter(key => keys.includes(key)) });
  },
  double_click_at: call => pressTarget(call, { clickCount: 2 }),
  right_click_at: call => pressTarget(call, { button: 'right' }),

  async hover_at(call) {
    const { session } = call;
    const { page } = session;
    const target = await resolveTarget(call, 'click');
    if (target.unresolved) return { metadata: target.unresolved };
    const aim = await aimAt(page, target);
    if (!aim.point) return { metadata: { error: explainObstacle(aim) } };
    // The watch has to begin before the pointer moves, or it could miss the start of what the
    // hover sets off.
    const watch = await watchForEffect(session);
    await movePointer(page, aim.point);
    await watch.settle({ expectsEffect: true });
    const tooltip = await askPage(aim.frame, 'tooltip').catch(() => ''); // The page may have gone on.
    return tooltip ? { metadata: { note: `The browser shows the tooltip "${inOneLine(tooltip)}".` } } : {};
  },
};

async function pressTarget(call: ActionCall<PointerAction>, how: Press): Promise<ActionOutcome> {
  // click gets a function instead of a target, so the target is looked up when click asks for it.
  return { metadata: await click(call.session, () => resolveTarget(call, 'click'), how) };
}
