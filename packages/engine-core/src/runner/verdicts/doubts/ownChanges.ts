// Checks whose page the agent itself has changed, past the app's controls.
import { hasWrittenDuring } from '../../evidence/ownChanges.ts';
import type { Stage } from '../report.ts';
import { doubtsIn, type FindDoubt } from './findDoubts.ts';

/**
 * Only the step's latest look counts, and the grade itself is not examined, so the passed checks
 * of such a step all get the same doubt.
 */
export const ownChangeBefore: FindDoubt = (_report, step, grade) =>
  step.facts.looks.at(-1)?.isChangedByAgent
    ? {
        ...{ step, grade, problem: 'a script of yours has changed that page, which proves nothing then' },
        advice: 'load it anew with `navigate` first',
      }
    : undefined;

export const capOwnChanges: Stage = async report => {
  // Doubts come per grade and rulings per step, hence the set.
  const changed = new Set((await doubtsIn(report, ownChangeBefore)).map(({ step }) => step));
  for (const step of report.steps) {
    const because = changed.has(step)
      ? 'A script of the agent has changed the page by which this was judged, so it is not confirmed.'
      : 'The agent has sent a request of its own during this check, so it is not confirmed.';
    // If both reasons apply, the changed page is the one that is told. A request of the agent's
    // own counts even where no check has passed.
    if (!changed.has(step) && !hasWrittenDuring(step.facts)) continue;
    step.rulings.push({ by: 'capOwnChanges', atMost: 'warning', because });
  }
};
