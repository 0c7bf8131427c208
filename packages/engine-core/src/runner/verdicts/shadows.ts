// Rules that watch first: unless their flag is on they only log what they would have done.
import { killSwitchEnabled } from '../../featureFlags.ts';
import { strictPassLacksSubstantiation } from '../../grading/notes/selfContradiction.ts';
import { findGhostSetupNotes } from '../../grading/notes/setupNotes.ts';
import { boundGateText } from '../../plans/observedValues.ts';
import type { Stage } from './report.ts';
import { statusOf } from './rulings.ts';

/** Notes that tell of an action which nobody carried out. */
export const checkSetupNotes: Stage = report => {
  const { looks, runtime } = report.run;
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
    runtime.log('warn', 'RunnerRuntime', 'narration_fidelity:would_flag', details);
    if (!killSwitchEnabled('SETUP_NOTE_GROUNDING')) continue;
    report.step(stepIndex)!.note =
      `Precondition already satisfied; no ${missingAction} action was performed this run (the asserted action was not observed in the tool log).`;
  }
};

/** Passes without a word of what was seen. */
export const countUngrounded: Stage = ({ steps, run }) => {
  for (const step of steps.filter(({ facts }) => facts.isVerify)) {
    for (const { result } of step.grades) {
      const { unauthored, check, strict } = result;
      if (unauthored || !strictPassLacksSubstantiation({ ...result, strict: true })) continue;
      const details = { stepIndex: step.facts.index, check: boundGateText(check), strict };
      run.runtime.log('info', 'RunnerRuntime', 'ungrounded_pass:would_withhold', details);
    }
  }
};
