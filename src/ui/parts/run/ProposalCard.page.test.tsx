/*
 * Renders the proposal card in a browser and checks what it strikes out and what it shows as new.
 * The plan as it is now comes in through the run page's context, while the proposal comes in as
 * the arguments of a message, so a test can let the two differ.
 */
import type { PlanCriterion, PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { ProposalCard } from './ProposalCard.tsx';
import { RunPageContext } from './runContext.ts';

const planOf = (...texts: string[]): PlanStep[] => texts.map(text => ({ type: 'action', text }));

/**
 * The context has no `decideProposal`, so the card shows no buttons and nothing can be decided
 * from it.
 */
function showProposal(steps: readonly PlanStep[], actionArgs: Record<string, unknown>) {
  const proposed = { id: 'm1', sessionId: 's1', timestamp: 1, actionName: 'propose_update' };
  return render(
    <RunPageContext value={{ stepResultsOf: () => undefined, steps }}>
      <ProposalCard message={{ ...proposed, role: 'model', actionArgs }} isLastTurn isLatest />
    </RunPageContext>,
  );
}

// Step 2 of the proposal counts in its own `stepTexts`, where it is "Close the banner". In the
// plan of now, "Sign in" has moved everything down and place 2 holds "Open the cart", which must
// not appear.
test('a proposal shows the step that it means, also when the plan has changed since', async () => {
  const stepTexts = ['Open the cart', 'Close the banner'];
  const proposal = { stepIndex: 2, action: 'remove', stepTexts };
  const page = await showProposal(planOf('Sign in', ...stepTexts), proposal);
  await expect.element(page.getByText('Close the banner')).toBeVisible();
  expect(page.getByText('Open the cart').elements()).toEqual([]);
});

test.each<[what: string, before: PlanCriterion, now: PlanCriterion, gone: string, shown: string]>([
  ['a check', { check: 'It is €54' }, { check: 'It is €36' }, 'It is €54', 'It is €36'],
  [
    'the value of a check',
    { check: 'It is right', expectedValue: '€54' },
    { check: 'It is right', expectedValue: '€36' },
    'It is right → €54',
    'It is right → €36',
  ],
  [
    'a value that an older version has kept as a number',
    { check: 'It is right', expectedValue: '54' },
    { check: 'It is right', expectedValue: 36 as unknown as string },
    'It is right → 54',
    'It is right → 36',
  ],
  [
    'what becomes of a run',
    { check: 'It is right' },
    { check: 'It is right', strict: false },
    'It is right',
    'It is right (warning only)',
  ],
])('where only %s changes, the card shows what goes', async (_, before, now, gone, shown) => {
  const text = 'Look at the total';
  const withCheck = (check: PlanCriterion): PlanStep => ({ text, type: 'verify', criteria: [check] });
  const proposal = { stepIndex: 1, action: 'update', newStep: withCheck(now), stepTexts: [text] };
  const page = await showProposal([withCheck(before)], proposal);
  const changes = page.getByRole('listitem').elements();
  // Comparing the inner HTML pins both the order and the markup: the old line struck out first,
  // then the new one plain.
  expect(changes.map(({ innerHTML }) => innerHTML)).toEqual([`<del>${gone}</del>`, shown]);
  // The step's text has not changed, so it must stand there once, without a struck copy beside it.
  expect(page.getByText(text).elements()).toHaveLength(1);
});

// Here the step's text and its check are the same words. Showing both the step and its list of
// checks would tell each of them twice.
test('a check that is all of its step stands on the card once, as it was and as it will be', async () => {
  const seeing = (check: string): PlanStep => ({ text: check, type: 'verify', criteria: [{ check }] });
  const [before, now] = ['It is €54', 'It is €36'];
  const proposal = { stepIndex: 1, action: 'update', newStep: seeing(now), stepTexts: [before] };
  const page = await showProposal([seeing(before)], proposal);
  for (const text of [before, now]) expect(page.getByText(text).elements()).toHaveLength(1);
});
