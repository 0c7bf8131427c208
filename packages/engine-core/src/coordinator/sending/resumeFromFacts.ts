// A child met what nobody could know when it was sent out. Another one takes over with that in mind.
import type { ChildState } from '../../contracts/coordinator.ts';
import type { LeadAgent } from '../lead.ts';
import { reResolveAreaIntentFromFacts, withoutMissingCapabilities } from '../scoping/areaIntent.ts';
import type { ExplorerOrder } from './order.ts';

/** Nothing when the facts change nothing, or the session lacks what they ask for: then the child's own result stands. */
export function orderAfterFacts(
  runtime: LeadAgent,
  order: ExplorerOrder,
  child: ChildState,
): ExplorerOrder | undefined {
  const { intent: base, session, prompt } = order;
  const { label } = child;
  const { status, revealedFacts } = child.result ?? {};
  if (status !== 'blocked' || !revealedFacts || !base.scope) return undefined;

  const refined = reResolveAreaIntentFromFacts({ base, revealedFacts });
  const { intent, missing } = withoutMissingCapabilities(refined, session.config);
  const needsMore = intent.requiredCapabilities.length > base.requiredCapabilities.length;
  const startsAnew = intent.startState === 'logged_out' && base.startState !== 'logged_out';
  const details = { label, missing, needsMore, startsAnew };
  runtime.log('info', 'CoordinatorRuntime', 'Runtime fact refinement', details);
  if (!startsAnew && !needsMore) return undefined;

  const change = startsAnew
    ? 'Retry from a fresh logged-out browser state. Runtime-observed facts showed the previous run was already authenticated, but this flow must start logged out.'
    : 'Continue from the current browser state. Runtime-observed facts now show this flow requires external capability access; use the newly provisioned capability before reporting completion.';
  return {
    ...order,
    label,
    intent,
    prompt: `${prompt}\n${change}`.trim(),
    background: false,
    resumes: startsAnew ? undefined : child,
  };
}
