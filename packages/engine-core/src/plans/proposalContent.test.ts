/*
 * Counts the edits that remain of a proposal, whether it is a single edit or a list in `updates`.
 */
import { expect, test } from 'vitest';
import { effectiveProposalEdits } from './proposalContent.ts';

const removal = { stepIndex: 2, action: 'remove' };

// A filled `updates` hides the outer edit: in row three the removal is ignored and the update has
// no new step, which makes 0.
test.each<[proposal: unknown, edits: number]>([
  [removal, 1],
  [{ ...removal, updates: [] }, 1],
  [{ ...removal, updates: [{ stepIndex: 2, action: 'update' }] }, 0],
  [{ updates: [removal, null, { stepIndex: 3, action: 'add', newSteps: [{ text: 'Pay' }] }] }, 2],
  [{ stepIndex: 1, action: 'update', newStep: { text: 'Pay' } }, 1],
  [{ stepIndex: 1, action: 'add', newSteps: ['Pay'] }, 0],
  [{ stepIndex: '1', action: 'remove' }, 0],
  [{ stepIndex: 1, action: 'replace', newStep: {} }, 0],
  ['remove step 2', 0],
])('%j makes %i edits', (proposal, edits) => {
  expect(effectiveProposalEdits(proposal)).toHaveLength(edits);
});
