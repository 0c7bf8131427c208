import { expect, test } from 'vitest';
import type { ClickTarget } from '../contracts/browserService.ts';
import type { ToolResponse } from '../contracts/loop.ts';
import { LoopEvidence } from './loopEvidence.ts';

const target: ClickTarget = {
  tag: 'button',
  text: 'Save',
  role: '',
  accessibleName: 'Save',
  disabled: false,
};

test('what is worth citing is kept, the newest of it only, and callers get copies', () => {
  const evidence = new LoopEvidence();
  const record = (name: string, response: ToolResponse, args = {}) =>
    evidence.record({ name, args }, { response }, false);

  record('screenshot', { status: 'ok', pageSnapshot: '- heading "Shop"' });
  expect(evidence.recentActionsSnapshot()).toEqual([]);

  record('wait_for_element', { pageSnapshot: '- text "Saved"' }, { textContent: 'Saved' });
  record('type_text_at', { valueMismatch: true });
  record('type_text_at', { valueMismatch: true });
  expect(evidence.recentActionsSnapshot()).toMatchObject([
    { toolName: 'wait_for_element', verificationTarget: 'Saved', pageSnapshot: '- text "Saved"' },
    { valueMismatch: true },
    { valueMismatch: true },
  ]);
  expect(evidence.recentLoopDrivenByNonCommittedWrites()).toBe(true);

  const write = { method: 'POST', url: '/save', durationMs: 5 };
  for (const status of [0, 500, 201]) {
    record('click_at', { clickTarget: target, events: { recentWrites: [{ ...write, status }] } });
  }
  expect(evidence.recentClickTargetsSnapshot().map(click => click.committedWrite)).toEqual([
    undefined,
    undefined,
    true,
  ]);

  for (let count = 0; count < 20; count++) record('click_at', { clickTarget: target, error: `${count}` });
  evidence.recentActionsSnapshot().pop();
  expect(evidence.recentActionsSnapshot().map(({ error }) => error)).toEqual(
    Array.from({ length: 10 }, (_, index) => `${index + 10}`),
  );
  expect(evidence.recentClickTargetsSnapshot()).toHaveLength(12);
});

test('an answer that the agent had to wait for belongs to the click before', () => {
  const evidence = new LoopEvidence();
  evidence.record({ name: 'click_at', args: {} }, { response: { clickTarget: target } }, false);
  evidence.record({ name: 'wait', args: {} }, { response: {}, newTexts: ['Saved'] }, false);
  expect(evidence.recentClickTargetsSnapshot()).toEqual([expect.objectContaining({ newTexts: ['Saved'] })]);
});
