// What agents tell in words alone: a fault that nobody filed, or that nobody has tested what the user asked for. Neither
// may end under "no blockers found".
import type { FindingsIssue, FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { readReports, type ToldInWords } from '../../evidence/claims/faultsInWords.ts';
import type { LeadAgent } from '../lead.ts';
import { isNoGap } from '../scoping/leftOut.ts';
import { hasTested, verdictOf } from '../sending/child/testedAreas.ts';
import type { EarlierTest } from './areas.ts';
import { whyNotTested } from './notTested.ts';

export interface OwnWords extends ToldInWords {
  /** The model gave no answer, so nobody knows. */
  isUnread?: true;
}

interface Work {
  request: string;
  children: readonly ChildState[];
  notTested: FindingsVerdict['not_tested'];
  /** Names of areas that agents may have tested since, under others. */
  leftOver: readonly string[];
  issues: readonly FindingsIssue[];
  /** By agents of earlier turns. */
  before: readonly EarlierTest[];
}

export async function readOwnWords(
  runtime: LeadAgent,
  { request, children, notTested, leftOver, issues, before }: Work,
): Promise<OwnWords> {
  const speakers = children.filter(({ run, result }) => run || isInOwnWords(result));
  if (speakers.length === 0) return { faults: [], missing: [...leftOver] };
  // Also beside filed issues: the user may dismiss them all.
  const isClear = speakers.every(({ run, result }) => run || result?.isSummaryClear);
  const left = notTested.filter(({ reason }) => !isNoGap(reason));
  const gaps = left.map(({ area, reason }) => `Not tested: ${area}. ${reason}`);
  const earlier = before.flatMap(({ area: { name, coverage_tested = [] }, addedSince }) => {
    const when = addedSince && `Before the user added "${addedSince}": `;
    return coverage_tested.length > 0 ? `${when}${name}. Tested: ${coverage_tested.join('; ')}.` : [];
  });
  try {
    const told = await readReports(
      { reports: [...speakers.map(reportOf), ...earlier, ...gaps], issues, request, leftOver, isClear },
      {
        model: runtime.model,
        maxRetries: 1,
        abortSignal: runtime.turn.signal,
        meter: runtime.sessionAuxMeter(),
      },
    );
    if (told) return told;
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', "The agents' own words were not read", details);
  }
  return { faults: [], missing: [...leftOver], isUnread: true };
}

/** Of an agent that broke off, the runtime speaks. */
const isInOwnWords = (result: ChildState['result']): boolean =>
  result?.status === 'completed' || result?.status === 'blocked';

function reportOf(child: ChildState): string {
  const { label, run, result } = child;
  if (run) return `${label}: ran a saved plan, with the verdict "${verdictOf(run)}". ${run.summary ?? ''}`;
  const { deeds = [], coverage = [], summary } = result!;
  const parts = {
    Done: deeds,
    Tested: coverage.flatMap(({ area, tested }) => tested.map(each => `${area}: ${each}`)),
    'Left out': coverage.flatMap(({ notTested = [] }) => notTested),
  };
  const lists = Object.entries(parts).flatMap(([name, items]) =>
    items.length > 0 ? `${name}: ${items.join('; ')}.` : [],
  );
  // It may call tested what it never came to.
  const isUndone = !hasTested(child) && `This agent has not done its work: ${whyNotTested(child)}`;
  return [`${label}.`, isUndone, summary, ...lists].filter(Boolean).join(' ');
}
