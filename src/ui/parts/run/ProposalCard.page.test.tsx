import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { ProposalCard } from './ProposalCard.tsx';
import { RunPageContext } from './runContext.ts';

const planOf = (...texts: string[]): PlanStep[] => texts.map(text => ({ type: 'action', text }));

function showProposal(steps: readonly PlanStep[], actionArgs: Record<string, unknown>) {
  const proposed = { id: 'm1', sessionId: 's1', timestamp: 1, actionName: 'propose_update' };
  return render(
    <RunPageContext value={{ stepResultsOf: () => undefined, steps }}>
      <ProposalCard message={{ ...proposed, role: 'model', actionArgs }} isLastTurn isLatest />
    </RunPageContext>,
  );
}

test('a proposal shows the step that it means, also when the plan has changed since', async () => {
  const stepTexts = ['Open the cart', 'Close the banner'];
  const proposal = { stepIndex: 2, action: 'remove', stepTexts };
  const page = await showProposal(planOf('Sign in', ...stepTexts), proposal);
  await expect.element(page.getByText('Close the banner')).toBeVisible();
  expect(page.getByText('Open the cart').elements()).toEqual([]);
});

test('where only a check changes, the card shows which one goes', async () => {
  const text = 'Look at the total';
  const withCheck = (check: string): PlanStep => ({
    text,
    type: 'verify',
    criteria: [{ check, strict: true }],
  });
  const proposal = { stepIndex: 1, action: 'update', newStep: withCheck('It is €36'), stepTexts: [text] };
  const page = await showProposal([withCheck('It is €54')], proposal);
  const changes = page.getByRole('listitem').elements();
  expect(changes.map(({ innerHTML }) => innerHTML)).toEqual(['<del>It is €54</del>', 'It is €36']);
  expect(page.getByText(text).elements()).toHaveLength(1);
});
