// Rules that watch first: unless their flag is on they only log what they would have done.
import { isStrict } from '@zorvanta/shared-types';
import { findGhostSetupNotes } from '../../grading/notes/setupNotes.ts';
import { breathe } from '../../ground/breathe.ts';
import { killSwitchEnabled } from '../../ground/featureFlags.ts';
import { boundGateText } from '../../plans/observedValues.ts';
import { demandedPinOf } from '../../plans/pinnedValues.ts';
import { pinPresentInPage } from '../../reading/citations.ts';
import { clipped } from '../../reading/words.ts';
import { pageOf } from '../evidence/outlines.ts';
import { showsPin } from '../evidence/shownTexts.ts';
import type { Look, PlanRun } from '../planRun.ts';
import type { Grade, Stage, StepReport } from './report.ts';
import { statusOf } from './rulings.ts';

/** Notes that tell of an action which nobody carried out. */
export const checkSetupNotes: Stage = report => {
  const { looks, runtime } = report.run;
  // The names of the actions come from the looks taken during the step, so an action that left no
  // look there does not count as carried out.
  const inputs = report.steps.map(step => ({
    stepIndex: step.facts.index,
    stepType: step.facts.step.type,
    status: statusOf(step),
    note: step.note,
    toolCallsInWindow: looks.filter(look => look.step === step.facts.index).map(look => look.actionName),
  }));
  for (const { stepIndex, claim, missingAction, toolCallsInWindow } of findGhostSetupNotes(inputs)) {
    const details = {
      surface: 'setup_note',
      stepIndex,
      claim,
      missing_action: missingAction,
      toolCallsInWindow,
    };
    // Logged before the flag is read, so the log has the finding whether or not the note is
    // changed.
    runtime.log('warn', 'RunnerRuntime', 'narration_fidelity:would_flag', details);
    if (!killSwitchEnabled('SETUP_NOTE_GROUNDING')) continue;
    // The whole note is replaced, and the agent's claim survives only in the log. The index must
    // be one of those handed in above, or there is no step to write to.
    report.step(stepIndex)!.note =
      `Precondition already satisfied; no ${missingAction} action was performed this run (the asserted action was not observed in the tool log).`;
  }
};

/** Passes on a value that the run had not seen by then: the agent has it from the page of a later step. */
export const checkEpochs: Stage = async ({ run, steps }) => {
  // Positions in this filtered list are the epochs. Looks without an outline are left out first,
  // so both epochs in the log count the same pages.
  const pages = run.looks.filter(({ outline }) => outline);
  for (const step of steps.filter(({ facts }) => facts.isVerify && !facts.isSkipped)) {
    for (const grade of step.grades) {
      await breathe();
      const later = await pagesWithLateValue(run, step, grade, pages);
      // An empty list means there is nothing to hold against the grade. Otherwise the first entry
      // is the earliest page that shows the value.
      if (!later[0]) continue;
      const { index: stepIndex } = step.facts;
      const groundingEpoch = pages.indexOf(later[0]);
      // The step's own page surely exists here, since `pagesWithLateValue` finds nothing for a
      // step without one.
      const details = {
        surface: 'grounding_epoch',
        stepIndex,
        criterion: clipped(grade.result.check, LONGEST_CHECK),
        groundingEpoch,
        stepEpoch: pages.indexOf(pageOf(step.facts)!),
        epochDriftRefs: stepsOf(later).map(index => `step:${index}`),
      };
      run.runtime.log('warn', 'RunnerRuntime', 'narration_fidelity:would_flag', details);
      if (!killSwitchEnabled('GROUNDING_EPOCH_FIDELITY')) continue;
      // The ruling only sets an upper limit: a pass becomes a warning, while a failed step stays
      // failed.
      step.rulings.push({ by: 'checkEpochs', atMost: 'warning', because: ONLY_LATER });
      const { groundingObservation: seen } = grade.result;
      // Changes the observation in place, so the result itself now carries the later page's epoch
      // beside the index of the graded step.
      if (seen) Object.assign(seen, { stepIndex, epoch: groundingEpoch });
    }
  }
};

/**
 * Declared below the stage that uses it, which works because stages run only after the module has
 * been loaded.
 */
const ONLY_LATER =
  'Verdict withheld (evidence-epoch): the pinned value was groundable only in a later page-state than this step, so the evidence attribution is unconfirmed.';
const LONGEST_CHECK = 200;
const MOST_STEPS = 8;

/**
 * Looks that belong to no step fall out, and repeated steps are merged before the cut: looks of
 * steps 3, 3, none and 4 give 3 and 4.
 */
const stepsOf = (looks: readonly Look[]): number[] =>
  [...new Set(looks.flatMap(({ step }) => step ?? []))].slice(0, MOST_STEPS);

/** None when the step's own page, or any before it, shows the value. */
async function pagesWithLateValue(
  run: PlanRun,
  { facts }: StepReport,
  { criterion, said }: Grade,
  pages: readonly Look[],
): Promise<Look[]> {
  const value = demandedPinOf(criterion, run.tokenValues);
  const own = pageOf(facts);
  // Only a strict check that the agent passed, with a pinned value and a page of its own, can be
  // late. All others are left alone.
  if (!criterion || !value || !own || !said.passed || !isStrict(criterion)) return [];
  if (showsPin(run, facts, criterion)) return [];
  const showing: Look[] = [];
  for (const page of pages) {
    await breathe();
    if (!pinPresentInPage(page.outline, value)) continue;
    // The first page with the value decides. With the step's own page at 1, a value on pages 0 and
    // 3 gives nothing, while one on pages 3 and 4 gives both.
    if (showing.length === 0 && pages.indexOf(page) <= pages.indexOf(own)) return [];
    showing.push(page);
  }
  return showing;
}

/** Passes without a word of what was seen. */
export const countUngrounded: Stage = ({ steps, run }) => {
  for (const step of steps.filter(({ facts }) => facts.isVerify)) {
    for (const { result } of step.grades) {
      const { unauthored, check, strict, passed, note, observed } = result;
      // A note or an observation is enough to be left out here, whatever it says. Failed and
      // unauthored checks are not counted either.
      if (unauthored || !passed || note || observed) continue;
      const details = { stepIndex: step.facts.index, check: boundGateText(check), strict };
      // No flag is asked and no ruling is made: this stage changes neither status nor note.
      run.runtime.log('info', 'RunnerRuntime', 'ungrounded_pass:would_withhold', details);
    }
  }
};
