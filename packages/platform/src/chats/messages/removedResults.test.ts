/*
 * Builds one chat of nine messages and checks the sentence that counts what goes when one of them
 * is sent again. The place in the array gives each message its id and its time, so a cut at `m4`
 * covers `m5` to `m8`.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { removedResults } from './removedResults.ts';

const said = (role: 'user' | 'model', text: string, fields: Partial<ChatMessage> = {}) => ({
  role,
  text,
  ...fields,
});
const card = (actionArgs: Record<string, unknown>, actionName = 'present_checkpoint') =>
  said('model', '', { actionName, actionArgs });

const steps = [{ text: 'Open the basket', type: 'action' }];
/**
 * From `m0` on, `total` counts once although two cards tell of it, while `zip` is dismissed and
 * `elsewhere` carried forward, which leaves 2 findings. Of the four tested areas the first is
 * saved and the third has no steps, so the other two and the voucher draft make 3 plans.
 */
const chat: ChatMessage[] = [
  said('user', 'Test the shop'),
  card({ type: 'scope', data: { areas: [{ name: 'Basket' }, { name: 'Search' }] } }),
  said('user', 'Approved.'),
  card({
    type: 'findings',
    data: {
      reported_issues: [
        { id: 'total' },
        { id: 'zip' },
        { id: 'footer' },
        { id: 'elsewhere', carriedForward: true },
      ],
      tested_areas: [
        { draft_steps: steps },
        { draft_steps: steps },
        { draft_steps: [] },
        { draft_steps: steps },
      ],
    },
    issueDecisions: { zip: 'dismissed' },
    savedPlanIdsByIndex: { 0: 'plan' },
  }),
  said('user', 'And the voucher?'),
  // Told again.
  card({ issueId: 'total' }, 'report_issue'),
  card({ draftTestCase: { title: 'Voucher', steps } }, 'assistant_v2_report'),
  said('user', 'Thanks'),
  said('model', 'You are welcome.'),
].map((message, place) => ({ ...message, id: `m${place}`, sessionId: 's', timestamp: place }));

// Only an answer follows `m7`, and an unknown id cuts nothing, so both give undefined.
test.each([
  ['m0', 'Removes 2 findings, 3 drafted plans, 2 mapped areas and 3 later messages'],
  ['m4', 'Removes 1 finding, 1 drafted plan and 1 later message'],
  ['m7', undefined],
  ['unknown', undefined],
])('sending %s again says what goes with it', (id, words) => {
  expect(removedResults(chat, id)).toBe(words);
});

// `total` is the only finding after `m4`, so that part drops out instead of showing a zero.
test('an issue that was confirmed elsewhere stays, and so is not counted', () => {
  expect(removedResults(chat, 'm4', [{ id: 'total' }])).toBe('Removes 1 drafted plan and 1 later message');
});
