// What the run has recorded rules, whatever anybody says of it.
import { closedAppIn } from '../../errors/lostPage.ts';
import { reportedIssueCapsPassedRun } from '../../grading/notes/reportedIssues.ts';
import { killSwitchDisabled, killSwitchEnabled } from '../../ground/featureFlags.ts';
import { TAKES_A_HAND } from '../../prompts/runner/run.ts';
import { surfaceOf } from '../../runtime/startState.ts';
import { hasWrittenDuring } from '../evidence/ownChanges.ts';
import type { PlanRun, StepFacts } from '../planRun.ts';
import { deedsIn, deedsNear, fileNameOf, hasLookedOrWaited, textOfStep } from '../steps/deeds.ts';
import { needsNoDeed, onlyOpensApp } from '../steps/passiveSteps.ts';
import { claimsToBeDone } from './claims.ts';
import type { Report, SendBack, Stage, StepReport } from './report.ts';
import { runStatusOf, statusOf } from './rulings.ts';

// ---- Nobody has looked

/** Nobody may have come as far as a step, or wanted to look. */
export const capUnseen: Stage = ({ run, status, steps }) => {
  for (const step of steps) {
    if (step.facts.isSkipped || !['passed', 'warning'].includes(statusOf(step))) continue;
    const because = whyUnseen(step.facts) ?? (run.isConcluding ? whyStopped(run, step.facts) : undefined);
    if (!because) continue;
    const headline = `Nobody looked at the app for step ${step.facts.index}.`;
    const more = status === 'passed' ? ({ headline, isOpen: true } as const) : {};
    step.rulings.push({ by: 'capUnseen', atMost: 'warning', because, ...more });
  }
};

const whyUnseen = ({ isVerify, isObserved, wasShown }: StepFacts): string | undefined =>
  isVerify && !isObserved && !wasShown
    ? 'Nobody looked at the app for this step, so it is not confirmed.'
    : undefined;

const whyStopped = ({ currentStep }: PlanRun, step: StepFacts): string | undefined =>
  currentStep === step ? 'The run was stopped at this step, before it could finish.' : undefined;

// ---- Nothing was done

/** Whether the right thing was done, only a judge can tell. */
export const capUndone: Stage = report => {
  if (killSwitchDisabled('PLAN_OBEDIENCE')) return undefined;
  const { run, status } = report;
  const undone = report.steps.filter(step => claimsToBeDone(report, step) && isUndone(run, step.facts));
  if (undone.length > 0 && status === 'passed' && report.maySendBack('step_not_done'))
    return askToDo(run, undone);
  for (const { facts, rulings } of undone) {
    const because = 'No action of this run carried out this step.';
    const headline = `No action of this run carried out step ${facts.index}.`;
    // A run that has failed may never have come so far.
    const more = status === 'passed' ? ({ headline, isOpen: true } as const) : {};
    rulings.push({ by: 'capUndone', atMost: 'warning', because, ...more });
  }
  return undefined;
};

function isUndone(run: PlanRun, step: StepFacts): boolean {
  const { type, authRole } = step.step;
  const text = textOfStep(run, step);
  // What a plan takes as given may have been so. But where it signs in, the browser has begun signed out.
  const isDemanded = type === 'action' || authRole === 'login';
  if (!isDemanded || needsNoDeed(text) || onlyOpensApp(text)) return false;
  const sent = deedsIn(run).flatMap(({ files }) => files);
  // Nobody can put files on a phone.
  const isMobile = run.session.config.platform === 'mobile';
  const files = isMobile ? [] : step.uploads.map(fileNameOf);
  if (files.length > 0 && !files.some(file => sent.includes(file))) return true;
  return !hasLookedOrWaited(run, step) && deedsNear(run, step).length === 0;
}

function askToDo({ session }: PlanRun, steps: readonly StepReport[]): SendBack {
  const byHand = surfaceOf(session).isMobile ? ` ${TAKES_A_HAND}` : '';
  const texts = steps.map(({ facts }) => `step ${facts.index} ("${facts.step.text}")`);
  return {
    reason: 'step_not_done',
    response: {
      offendingStepIndexes: steps.map(({ facts }) => facts.index),
      instruction: `Your run_complete passes step(s) for which nothing was done: ${texts.join(', ')}. Carry them out now, check the steps that depend on them again, and resubmit run_complete. If a step cannot be carried out, report it as failed; if it was not needed, as skipped.${byHand}`,
    },
    returnTo: steps[0]!.facts,
  };
}

/** A broken app fails by what somebody has seen. Where nobody has even tried a step, what should have come of it says nothing. */
export const leaveUndoneOpen: Stage = report => {
  const { status, steps } = report;
  const [first, ...others] = steps.filter(({ rulings }) => rulings.some(({ isOpen }) => isOpen));
  if (!first || status === 'failed') return;
  const open = [first, ...others];
  const untried = open.find(({ rulings }) => rulings.some(({ by }) => by === 'capUndone'));
  const end = untried?.facts.actions === 0 ? untried.facts.index : steps.length;
  if (steps.slice(0, end).some(step => statusOf(step) === 'failed')) return;
  const reasons = open.flatMap(({ rulings }) =>
    rulings.flatMap(({ isOpen, headline, because }) => (isOpen ? (headline ?? because) : [])),
  );
  report.untested = {
    step: first.facts,
    obstacle: `The run has no verdict, because its agent did not do all that the plan wants. ${[...new Set(reasons)].join(' ')}`,
    question:
      'That speaks neither for nor against the app: run the plan again. If it ends so again, look whether the app still has what these steps need.',
  };
};

// ---- The agent has changed the page itself

export const capOwnChanges: Stage = report => {
  const passes = report.steps.filter(
    ({ facts, grades }) => !facts.isSkipped && grades.some(({ result }) => result.passed),
  );
  const changed = passes.filter(({ facts }) => facts.looks.at(-1)?.isChangedByAgent);
  if (changed.length > 0 && report.maySendBack('changed_by_agent')) return askToReload(changed);
  for (const step of passes) {
    const because = changed.includes(step)
      ? 'A script of the agent has changed the page by which this was judged, so it is not confirmed.'
      : 'The agent has sent a request of its own during this check, so it is not confirmed.';
    if (!changed.includes(step) && !hasWrittenDuring(step.facts)) continue;
    step.rulings.push({ by: 'capOwnChanges', atMost: 'warning', because });
  }
  return undefined;
};

function askToReload(steps: readonly StepReport[]): SendBack {
  const numbers = steps.map(({ facts }) => facts.index);
  return {
    reason: 'changed_by_agent',
    response: {
      offendingStepIndexes: numbers,
      instruction: `Your run_complete passes step(s) ${numbers.join(', ')} by a page that a script of yours has changed, which proves nothing. Call signal_step for the step, load the page anew with \`navigate\`, look at it, and resubmit run_complete with what stands there.`,
    },
    returnTo: steps[0]!.facts,
  };
}

// ---- The app has crashed

/** It may have worked when somebody did it again, and then nothing else tells of it. */
export const capCrashed: Stage = report => {
  const { run } = report;
  for (const { note, timestamp } of run.runtime.loopEvidence.actionsOfRun) {
    const because = closedAppIn(note);
    const begun = run.beginnings.findLast(({ at }) => at <= timestamp);
    const own = because && stepThatTells(report, begun?.step ?? 1);
    if (own && statusOf(own) === 'passed') own.rulings.push({ by: 'capCrashed', atMost: 'warning', because });
  }
};

// ---- The agent has reported a defect

export const capReportedIssues: Stage = report => {
  // Where a check has failed already, the issue is mostly about that, and is often filed a step too early.
  if (!killSwitchEnabled('NOTE_CONTRADICTION_FLOOR') || runStatusOf(report) === 'failed') return;
  for (const { severity, category = '', title, stepIndex = 0 } of report.run.reportedIssues) {
    if (!reportedIssueCapsPassedRun(severity, category)) continue;
    const step = stepThatTells(report, stepIndex);
    if (!step || statusOf(step) !== 'passed') continue;
    const because = `A ${severity}-severity issue was reported during this run ("${title}"); verdict capped to warning.`;
    step.rulings.push({ by: 'capReportedIssues', atMost: 'warning', because });
  }
};

/** Steps that were left out show nothing, so that another one has to. */
function stepThatTells(report: Report, index: number): StepReport | undefined {
  const own = report.step(index);
  const isShown = own && statusOf(own) !== 'skipped';
  return isShown ? own : report.steps.findLast(each => statusOf(each) === 'passed');
}
