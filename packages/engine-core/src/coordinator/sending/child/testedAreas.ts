// That a child's turn came to its end says nothing about the app. An area counts as tested when somebody has worked on it.

import { isDecisive } from '@zorvanta/shared-types';
import type { ChildState } from '../../../contracts/coordinator.ts';
import { LOOKED_AT } from '../../../contracts/explorer.ts';
import { lookOf } from '../../../explorer/result.ts';
import { verdictOf } from '../../chat/runsInWords.ts';
import { areaLabelKey } from '../../project/areaNames.ts';

export type EndedChild = Pick<ChildState, 'id' | 'label' | 'result' | 'run' | 'intent'>;

/** Its own word is not enough: it needs recorded deeds, and a report that says what they were good for. */
export function hasTested({ result, run, intent }: Omit<EndedChild, 'id' | 'label'>): boolean {
  if (run) return isDecisive(verdictOf(run));
  // A map of the app is no test of it.
  if (!result?.deeds?.length || intent?.area.isDiscovery) return false;
  if (result.status !== 'completed' || result.verificationConflict) return false;
  if (result.reportedStatus !== 'ok' && result.reportedStatus !== 'done') return false;
  // It need not list what it has tested. But a list may say that everything is left to do.
  const { coverage = [] } = result;
  return coverage.length === 0 || coverage.some(({ tested }) => tested.length > 0);
}

/** Of a child that has tested. Whoever uses an app also sees it, and for a price or a text that is all it takes. */
export function recordedDeeds({ run, result }: Pick<EndedChild, 'run' | 'result'>): string[] {
  if (run) return ['run a saved plan'];
  const { deeds = [], moves = [] } = result ?? {};
  const hasLook = deeds.some(deed => deed.startsWith(LOOKED_AT));
  return [...deeds, ...(hasLook ? [] : [lookOf(result ?? {})]), ...moves];
}

/** The latest that tested the area, else the last. */
export const decisiveTry = <Child extends Omit<EndedChild, 'id' | 'label'>>(tries: readonly Child[]): Child =>
  tries.findLast(hasTested) ?? tries.at(-1)!;

/** One child for each area. */
export function decisiveChildren<Child extends EndedChild>(children: Iterable<Child>): Child[] {
  const byArea = Map.groupBy(children, ({ id, label }) => areaLabelKey(label) || id);
  return [...byArea.values()].map(decisiveTry);
}
