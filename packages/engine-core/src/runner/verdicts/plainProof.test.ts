/*
 * Runs whole reports past a judge that gives no usable answer, so that a pass has to come from
 * what the page outline proves by itself. The tables cover values beside their labels, quoted
 * texts, texts that have gone and messages that are new. The later tests change the looks through
 * the `during` hook, since those proofs compare the judged page with an earlier one. The last test
 * lets the judge object instead.
 */
import { expect, test } from 'vitest';
import type { ISupervisorService } from '../../contracts/services.ts';
import { callTool, say } from '../runner.fixture.ts';
import { cart, grade, insist, row, verify } from './reports.fixture.ts';

/**
 * The answer is mere talk and holds no verdict. A test that wants a real answer has to override
 * `question`.
 */
const SILENT = {
  deps: { supervisorService: {} as ISupervisorService },
  question: () => say('I cannot answer now.'),
};
const MORE = '\n- paragraph: "Lamps and mugs for every room"';
/**
 * €57.00 goes by "Old total" and "Total" goes with €62.00, so a total of €57.00 is not proven. The
 * second case turns €62.00 into €57.00 and passes.
 */
const TOTALS =
  '- heading "Your cart" [level=1]\n- paragraph: "Old total €57.00"\n- paragraph: "Total €62.00"';
const ORDERS =
  '- row "ORD-1041 Paid":\n  - cell "ORD-1041"\n  - cell "Paid"\n- row "ORD-1042 Open":\n  - cell "ORD-1042"\n  - cell "Open"';

// A value that stands alone takes its label from the element before it: in the third case that is
// "Tax" for €57.00, a word that the check lacks, hence the warning. "ORD-1042 is paid" fails to be
// proven because the row of that order says "Open". Without an expected value, the quoted text
// must be an element of its own, or the named control must be in the state.
test.each<[string, string | undefined, string, 'passed' | 'warning']>([
  ['The total is €57.00', '€57.00', TOTALS, 'warning'],
  ['The total is €57.00', '€57.00', TOTALS.replace('€62.00', '€57.00'), 'passed'],
  [
    'The total is €57.00',
    '€57.00',
    '- term: Total\n- definition: €62.00\n- term: Tax\n- definition: €57.00',
    'warning',
  ],
  [
    'The total of the cart is €57.00',
    '€57.00',
    '- heading "Your cart"\n- term: Total\n- definition: €57.00',
    'passed',
  ],
  ['The status of ORD-1042 is Paid', 'Paid', ORDERS, 'warning'],
  ['ORD-1042 is paid', 'ORD-1042', ORDERS, 'warning'],
  ['ORD-1042 is listed', 'ORD-1042', '- searchbox "Search": ORD-1042\n- paragraph: "No orders"', 'warning'],
  ['ORD-1042 is listed', 'ORD-1042', '- alert: "ORD-1042 could not be placed"', 'warning'],
  ['ORD-1042 is listed', 'ORD-1042', ORDERS, 'passed'],
  ['The lamp costs €20.00', '€20.00', '- heading "Lamp"\n- deletion: €20.00\n- paragraph: €25.00', 'warning'],
  ['The message is right', 'Saved for later', '- button "Go on"\n- alert: "✓ Saved for later!"', 'passed'],
  [
    'The owner is Anna Schmidt',
    'Anna Schmidt',
    '- term: Owner\n- definition: Bert\n- term: Guest\n- definition: Anna Schmidt',
    'warning',
  ],
  ['The message "Saved" is shown', undefined, '- tab "Saved"\n- alert: "Could not save"', 'warning'],
  ['The message "Saved" is shown', undefined, '- tab "Drafts"\n- alert: "Saved"', 'passed'],
  ['"Anna" is shown', undefined, '- paragraph: "Signed in as Anna"\n- paragraph: "No contacts"', 'warning'],
  ['The button "Pay" is disabled', undefined, '- button "Pay" [disabled]', 'passed'],
  ['The button "Pay" is disabled', undefined, '- button "Pay"\n- button "Pay later" [disabled]', 'warning'],
])('a judge is silent: "%s" (%s) on %j ends as %s', async (check, expectedValue, outline, status) => {
  const { statuses } = await insist(
    {
      steps: [verify({ check, expectedValue })],
      pages: { '/': { outline: outline + MORE } },
      ...SILENT,
    },
    [row(1, grade(1, expectedValue ? `It says "${expectedValue}"` : 'It does'))],
  );
  expect(statuses).toEqual([status]);
});

// The first page no longer names the lamp and has the same address, so it counts as gone. An error
// page names nothing and proves nothing, and /help is another place than the one that showed the
// lamp.
test.each([
  ['- paragraph: "Your cart is empty, go on shopping"', '/', 'passed'],
  ['- heading "Something went wrong"\n- paragraph: "Please try again later"', '/', 'warning'],
  ['- heading "Help"\n- paragraph: "Where do you deliver, and when?"', '/help', 'warning'],
])('what is gone was there on the same page: %j at %s', async (outline, path, status) => {
  const steps = [verify({ check: '"Brass lamp" is no longer shown' })];
  const { statuses } = await insist(
    { ...SILENT, steps, pages: cart('€57.00') },
    [row(1, grade(1, 'It is so'))],
    {
      during: ({ looks, steps: [step] }) => {
        const [before] = looks;
        const after = { ...before!, outline, url: new URL(path, before!.url).href, epoch: before!.epoch + 1 };
        // The run's list needs the new look too: hasLost searches what comes before it there. If
        // it were missing, indexOf would give -1, and slice(0, -1) would cut off the last earlier
        // look.
        looks.push(after);
        step!.looks.push(after);
      },
    },
  );
  expect(statuses).toEqual([status]);
});

// Both cases judge the same page with the heading "Saved". Only the look before it differs: where
// "Saved" already stood there, it is no news.
test.each([
  ['- heading "Profile"\n- textbox "Name": Anna Schmidt', 'passed'],
  ['- heading "Profile"\n- heading "Saved"\n- textbox "Name": Anna Schmidt', 'warning'],
])('a message counts that was not there before: %j', async (outline, status) => {
  const pages = { '/': { outline: `- heading "Profile"\n- heading "Saved"${MORE}` } };
  const steps = [verify({ check: 'The message "Saved" is shown' })];
  const { statuses } = await insist({ ...SILENT, steps, pages }, [row(1, grade(1, 'It is so'))], {
    during: ({ looks }) => {
      const [page] = looks;
      // isOldNews takes only looks with a lower epoch, so the earlier page needs one less than the
      // judged page.
      looks.unshift({ ...page!, outline, epoch: page!.epoch - 1 });
    },
  });
  expect(statuses).toEqual([status]);
});

// An alert "Saved" outweighs the objection. A tab is something to choose, never proof of a
// message, so there the objection fails the run.
test.each([
  ['tab', 'failed'],
  ['alert', 'passed'],
])(
  'a judge who finds a text nowhere is heard, unless the page plainly has it: a %s, %s',
  async (role, status) => {
    const doubts = [{ check: 1, fact: '', verdict: 'contradicted' }];
    const { run } = await insist(
      {
        ...SILENT,
        // This has to follow the spread of SILENT, whose own `question` would otherwise win.
        question: () => callTool('return_answer', { doubts }),
        steps: [verify({ check: 'The message "Saved" is shown' })],
        pages: { '/': { outline: `- ${role} "Saved"${MORE}` } },
      },
      [row(1, grade(1, 'It is so'))],
    );
    expect(run.status).toBe(status);
  },
);
