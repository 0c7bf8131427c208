/*
 * Checks how the plans of two agents are joined when the second takes over from the first. The
 * first table covers which of the later agent's steps count as a repetition. The second chains two
 * joins, as with three agents in a row, and follows a due mail verification through an agent that
 * failed.
 */
import { expect, test } from 'vitest';
import { endedChild } from './child.fixture.ts';
import { withEarlierSteps } from './stitchPlan.ts';

/**
 * An empty string still yields one step with empty text, so a case without any plan has to clear
 * `draftTestCase` itself.
 */
const resultOf = (steps: string) => {
  const draftTestCase = { steps: steps.split(', ').map(text => ({ type: 'action' as const, text })) };
  return endedChild('Import', { draftTestCase }).result!;
};

// Steps are dropped only if the later list begins with a known one, up to the last known step:
// "open!, Import" goes, "Upload" stays. "Open, Verify" never reaches "Import", so "Open" is kept.
test.each([
  ['what comes next', 'Upload, Verify', 'Open, Import, Upload, Verify'],
  ['everything from the beginning', 'open!, Import, Upload', 'Open, Import, Upload'],
  ['the last step again', 'Import, Upload', 'Open, Import, Upload'],
  ['a step that has to be done twice', 'Upload, Import, Verify', 'Open, Import, Upload, Import, Verify'],
  ['the same page later on', 'Open, Verify', 'Open, Import, Open, Verify'],
])('an agent that took over tells %s', (_, later, whole) => {
  const { draftTestCase } = withEarlierSteps(resultOf('Open, Import'), resultOf(later));
  expect(draftTestCase?.steps.map(({ text }) => text).join(', ')).toBe(whole);
});

test.each([
  ['nothing', undefined, 'Sign up, Complete email verification'],
  ['a click of its own', 'Read the mail', 'Sign up, Read the mail, Complete email verification'],
  ['the verification', 'Enter the verification code', 'Sign up, Enter the verification code'],
])('after an agent that failed while a mail was due and had done %s, the plan is whole', (_, done, whole) => {
  // The planned link step falls out, since it was never done.
  const asked = resultOf('Sign up, Open the confirmation link');
  asked.userPause = { kind: 'email_wait', question: '', waitingFor: '' } as never;
  const failed = { ...resultOf(done ?? ''), status: 'error' as const };
  if (!done) failed.draftTestCase = undefined;
  const last = { ...resultOf(''), draftTestCase: undefined };
  const { draftTestCase } = withEarlierSteps(withEarlierSteps(asked, failed), last);
  const steps = draftTestCase?.steps.filter(({ type }) => type !== 'verify').map(({ text }) => text);
  expect(steps?.join(', ').replace(/ using the code.*/, '')).toBe(whole);
});
