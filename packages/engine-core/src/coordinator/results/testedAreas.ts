// That a child's turn came to its end says nothing about the app. An area counts as tested when somebody looked.
import type { ChildState } from '../turn.ts';
import { areaLabelKey } from './areaNames.ts';

export type EndedChild = Pick<ChildState, 'id' | 'label' | 'result' | 'run' | 'intent'>;

export function hasTested({ result, run, intent }: Omit<EndedChild, 'id' | 'label'>): boolean {
  if (run) return run.status === 'passed' || run.status === 'failed';
  if (result?.status !== 'completed' || result.verificationConflict) return false;
  if (result.reportedStatus !== 'ok' && result.reportedStatus !== 'done') return false;
  if (intent?.area.isDiscovery) return !!result.discoveredAreas?.some(({ unverified }) => !unverified);
  // What it saw is no test when it says itself that everything is left to do.
  const { coverage = [], observationCount = 0 } = result;
  return coverage.length > 0 ? coverage.some(({ tested }) => tested.length > 0) : observationCount > 0;
}

/** The latest that tested the area, else the last. */
export const decisiveTry = <Child extends Omit<EndedChild, 'id' | 'label'>>(tries: readonly Child[]): Child =>
  tries.findLast(hasTested) ?? tries.at(-1)!;

/** One child for each area. */
export function decisiveChildren<Child extends EndedChild>(children: Iterable<Child>): Child[] {
  const byArea = Map.groupBy(children, ({ id, label }) => areaLabelKey(label) || id);
  return [...byArea.values()].map(decisiveTry);
}

/** In words for the user, of a child that has not tested its area. */
export function whyNotTested({
  status,
  error = '',
  result,
  run,
}: Partial<Pick<ChildState, 'status' | 'error' | 'result' | 'run'>>): string {
  const conflict = result?.verificationConflict;
  if (conflict?.source) return 'Nothing that the agent saw bears out what it reported.';
  if (conflict) return `The check "${conflict.check}" did not pass.`;
  if (result?.userPause) return `It waited for an answer: ${result.userPause.question}`;
  const needsHelp = result?.reportedStatus === 'blocked' || result?.reportedStatus === 'needs_user';
  // The summary of such a child reads as if all were well.
  if (result?.status === 'completed' && !needsHelp)
    return 'The agent ended its work without reporting anything that it had checked.';
  const end = status === 'timed_out' ? 'Timed out' : 'Stopped';
  return error.trim() || (result ?? run)?.summary?.trim() || `${end} before producing a formal report.`;
}
