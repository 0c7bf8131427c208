/*
 * Plays runs in which an account gets in with one stored password after another, and checks when
 * the report tells that the first was refused. Each case records its calls through recordSignIn
 * and recordClick, as if the agent had made them, and then reports every step as done. The telling
 * consists of a warning on a step and a sentence in the summary, and the two must come together or
 * not at all.
 */
import { expect, test } from 'vitest';
import type { PlanRun } from '../planRun.ts';
import { beginStep } from '../runRecord.ts';
import { recordClick } from '../steps/clicks.ts';
import { recordSignIn } from '../steps/signInCapture.ts';
import { insist, LAMP, row, verify } from './reports.fixture.ts';

const type = (credentialName: string, label = 'Password') => ({
  name: 'type_project_credential_at',
  args: { credentialName, label },
});
const click = (label: string) => ({ name: 'click_at', args: { label } });
const writeLogin = { name: 'type_text_at', args: { label: 'Login', text: 'admin' } };
const send = click('Log in');
/**
 * The same login is sent twice, first with the password "admin" and then with "admin (2)". Cases
 * without `actions` of their own use this order.
 */
const retry = [type('admin'), send, writeLogin, type('admin (2)'), send];

test.each([
  { what: 'tests the sign-in', steps: ['Log in as admin'], isTold: true },
  { what: 'tests it step by step', steps: ['Enter the password of admin', 'Click "Log in"'], isTold: true },
  { what: 'names that one', steps: ['Log in as admin, with "admin (2)"'] },
  {
    what: 'goes on to something else',
    steps: ['Log in as admin', 'Open the orders'],
    behind: [click('Orders')],
  },
  {
    what: 'wants the old one to be refused',
    steps: ['Log in as admin, log out, and try the old password'],
    actions: [type('admin'), send, click('Log out'), type('admin (2)'), send],
  },
  {
    what: 'sets a new one',
    steps: ['Change the password'],
    actions: [type('admin'), type('admin (2)'), click('Save')],
  },
  {
    what: 'has to confirm the old one before it sets a new one',
    steps: ['Change the password'],
    actions: [type('admin'), click('Continue'), type('admin (2)', 'New password'), click('Save')],
  },
  {
    what: 'means the one that was typed last',
    steps: ['Log in as admin'],
    actions: [type('admin (2)'), send, type('admin'), send],
  },
])(
  'an app that takes another password of an account: a plan that $what',
  async ({ steps: texts, actions = retry, behind = [], isTold = false }) => {
    const during = (run: PlanRun) => {
      run.accounts = [{ name: 'admin' }, { name: 'admin (2)' }];
      // The first list belongs to the first step and the second to the next. A second step exists
      // even for a plan of one text, because the verify step is appended. In the step-by-step
      // case, all of `retry` is recorded under the first step.
      for (const [position, calls] of [actions, behind].entries()) {
        beginStep(run, run.steps[position]!);
        for (const call of calls) {
          const result = { response: { status: 'ok', typedIntoField: call.args.label } };
          for (const record of [recordSignIn, recordClick]) record(run, call, {} as never, result);
        }
      }
    };
    const steps = [...texts.map(text => ({ type: 'action' as const, text })), verify(LAMP)];
    const checked = row(steps.length, { criterionIndex: 1, check: '', passed: true, note: 'Listed' });
    const rows = [...texts.map((_text, index) => row(index + 1)), checked];
    const { statuses, run } = await insist({ steps }, rows, { during });
    // This holds in both directions: where nothing is to be told, no step at all may end with a
    // warning.
    expect(statuses.includes('warning')).toBe(isTold);
    expect(run.summary?.includes('refused the password "admin"')).toBe(isTold);
  },
);
