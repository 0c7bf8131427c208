// What agents tell in words alone: a fault that nobody filed, or something asked for that nobody tested. Neither may end
// under "no blockers found".
import type { FindingsIssue, FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { readSummaries } from '../../evidence/claims/faultsInWords.ts';
import type { LeadAgent } from '../lead.ts';
import { hasTested } from '../sending/child/testedAreas.ts';

export interface OwnWords {
  /** As the agents tell them. */
  faults: string[];
  /** Asked for, and left out. */
  gaps: FindingsVerdict['not_tested'];
  /** The model gave no answer. */
  isUnread: boolean;
}

export async function readOwnWords(
  runtime: LeadAgent,
  request: string,
  children: readonly ChildState[],
  issues: readonly FindingsIssue[],
): Promise<OwnWords> {
  const testers = children.filter(child => hasTested(child) && child.result);
  const summaries = testers.map(({ label, result }) => `${label}: ${result!.summary}`);
  const left = testers.flatMap(({ label, result }) =>
    (result!.coverage ?? []).flatMap(({ notTested = [] }) => notTested.map(area => ({ area, label }))),
  );
  const none: OwnWords = { faults: [], gaps: [], isUnread: false };
  // Also beside filed issues: the user may dismiss them all.
  const areWordsClear = testers.every(({ result }) => result!.isSummaryClear);
  if (testers.length === 0 || (areWordsClear && left.length === 0)) return none;
  const untested = left.length > 0 ? { request, left: left.map(({ area }) => area) } : undefined;
  try {
    const words = await readSummaries(
      { summaries, issues, untested },
      {
        model: runtime.model,
        maxRetries: 1,
        abortSignal: runtime.turn.signal,
        meter: runtime.sessionAuxMeter(),
      },
    );
    if (!words) return { ...none, isUnread: true };
    return {
      isUnread: false,
      faults: words.faults,
      gaps: left
        .filter((_, index) => words.askedFor.includes(index))
        .map(({ area, label }) => ({ area, reason: `Asked for, but left out when ${label} was tested.` })),
    };
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', "The agents' own words were not read", details);
    return { ...none, isUnread: true };
  }
}
