import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { ProposalCard } from './ProposalCard.tsx';
import { RunPageContext } from './runContext.ts';

const planOf = (...texts: string[]): PlanStep[] => texts.map(text => ({ type: 'action', text }));

test('a proposal shows the step that it means, also when the plan has changed since', async () => {
  const message = {
    id: 'm1',
    sessionId: 's1',
    role: 'model',
    timestamp: 1,
    actionName: 'propose_update',
    actionArgs: { stepIndex: 2, action: 'remove', stepTexts: ['Open the cart', 'Close the banner'] },
  } as const;
  const steps = planOf('Sign in', 'Open the cart', 'Close the banner');
  const page = await render(
    <RunPageContext value={{ stepResultsOf: () => undefined, steps }}>
      <ProposalCard message={message} isLastTurn isLatest />
    </RunPageContext>,
  );
  await expect.element(page.getByText('Close the banner')).toBeVisible();
  expect(page.getByText('Open the cart').elements()).toEqual([]);
});
