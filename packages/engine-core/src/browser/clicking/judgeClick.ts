import type { EnvState, EnvStateMetadata } from '../../contracts/browserService.ts';
import { CLICK_NO_EFFECT_ADVISORY, isPropertyOnlyEffectTarget } from '../../errors/clickEffect.ts';
import { clickAtInteractiveDescendEnabled, clickEffectMode } from '../../ground/featureFlags.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { PlannedClick } from './planClick.ts';

/** The outline may tell that the control has the focus now, which reads as if it were on. */
const NO_EFFECT = 'Nothing on the page has reacted to this click.';

/** What a click's answer says about its effect. */
export function judgeClick(
  session: BrowserSession,
  { aim, clickTarget, mayReact, isBeyondControls }: PlannedClick,
  observed: boolean,
): EnvStateMetadata {
  const isGreyed = !observed && aim.looksDisabled;
  if (isGreyed) session.note(`${aim.name} is greyed out, so it may be disabled at this moment.`);
  // Plain text is pressed when it looks like a control, and agents would take silence for success.
  if (!mayReact && !observed)
    return clickTarget.disabled || aim.opaque || isGreyed ? {} : { note: NO_EFFECT };
  const mode = clickEffectMode();
  if (mode !== 'off') {
    const { tag, role } = clickTarget;
    session.log('click_effect', { observed, tag, role, mode });
  }
  // Pressing what lies beside an empty spot could delete something, so the agent has to say that it means that.
  if (!observed && aim.beside)
    session.note(
      `Nothing reacts at this point. Right beside it is ${aim.beside}: name that by its label or ref if you mean it.`,
    );
  const advises = mode === 'enforce' || (isBeyondControls && clickAtInteractiveDescendEnabled());
  // Repeating the click could undo it, or is of no use.
  const isRepeatable =
    !clickTarget.disabled && !isGreyed && !aim.beside && !isPropertyOnlyEffectTarget(clickTarget);
  return {
    ...(mode !== 'off' && { effectObserved: observed }),
    ...(!observed && isBeyondControls && { noObservedEffect: true }),
    ...(!observed && isRepeatable && { note: advises ? CLICK_NO_EFFECT_ADVISORY : NO_EFFECT }),
  };
}

const ENTRY = /^(?:menuitem|option)/;
const ONLY_CLOSED =
  'The menu has closed, and beside it no text and no state on the page has changed. Look at the picture for what came of the click, or open the menu again: the entry itself may be marked there now.';

/** Menus close with any click, also with one on an entry that does nothing. */
export function tellMereClosing(
  session: BrowserSession,
  { clickedElement }: EnvStateMetadata,
  { changes = [] }: EnvState,
): void {
  if (!ENTRY.test(clickedElement?.role ?? '')) return;
  const hasClosed = changes.some(({ what, role }) => what === 'gone' && ENTRY.test(role));
  const isPartOfIt = ({ what, role, after }: (typeof changes)[number]) =>
    (what === 'gone' && ENTRY.test(role)) || (what === 'state' && after === 'not expanded');
  if (hasClosed && changes.every(isPartOfIt)) session.note(ONLY_CLOSED);
}
