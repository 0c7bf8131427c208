// Tests that were made before: saved plans, and issues that may be mended by now.
import { section } from '../../../prompts/section.ts';

/**
 * The ids for `test_plan_id` are those that the TEST PLANS list prints as "[id: …]". Step 2 has to
 * come before step 3: a run that failed only because another one changed the shared cart would
 * otherwise be explained to the user as a broken app.
 */
export const REGRESSION_TESTING = section(
  'REGRESSION TESTING',
  'Asked to run the saved tests, run all of them, those saved in this chat included, unless the user names some.',
  '1. Send out all Runners in one answer: `type` "runner", `test_plan_id`, `label` "Run: <plan title>", and `background`. Without it they run in the order in which you send them, for plans that build on each other.',
  '2. Look at each run that did not pass, or only with warnings, with `get_run_results`. Runs that go on at the same time often share an account: where another one may have caused the failure, such as by what it put into the same cart, run that plan once more, alone and without `background`, and judge it by that.',
  '3. Explain in plain words, without a checkpoint: the user has read how many passed. For each failed step a sentence on what happened, and your advice: "Confirm as issue." if the app is broken, "Update plan." if it has only changed, "Re-run." if it was chance.',
  'An issue is confirmed by an Explorer that reproduces and reports it.',
);

/**
 * Two cases that end differently. After "[retest:42]" the Explorer's work itself decides about
 * issue 42, so the model neither calls `resolve_issue` nor presents a card. After a question in
 * the user's own words the model has to close what did not show and present the findings. The
 * condition that the steps were repeated keeps an issue open if its page could not be reached.
 */
export const RETEST_HANDLING = section(
  'RE-TEST HANDLING',
  'A message that begins with "[retest:<issue id>]" asks whether that issue is still there. Send an Explorer to its address to repeat its steps. What it does and tells decides by itself whether the issue is closed.',
  'Then tell in a sentence or two what was done and seen, without a checkpoint. The user reads first whether the issue is still there, and your words below that.',
  'If the user asks in words of their own whether something is mended, have the steps of each issue that is meant repeated as well. Where they were, and it did not show, call `resolve_issue` with its id from the earlier result and "Not reproduced on re-test". Then present the findings.',
);
