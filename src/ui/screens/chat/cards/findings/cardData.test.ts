/*
 * Gives findingsOf a message that lacks most fields and compares the whole result, so that a
 * default which is lost or altered makes the test fail.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { findingsOf } from './cardData.ts';

test('findings of another engine are shown without what it has left out', () => {
  // The second issue has neither id nor severity. It stands at index 1, counted from 0, hence
  // card_issue1 below, and it is taken as medium.
  const data = {
    verdict: { recommendation: 'do_not_ship' },
    tested_areas: [{ name: 'Cart', draft_steps: [{ text: 'Pay' }] }],
    reported_issues: [{ id: 'i1', title: 'Nobody can pay', severity: 'Critical' }, { title: 'Typo' }],
  };
  const card = { id: 'card', actionArgs: { type: 'findings', data } } as unknown as ChatMessage;
  const nothing = { description: '', repro_steps: [], hasScreenshot: false };
  expect(findingsOf(card)).toEqual({
    verdict: { recommendation: 'do_not_ship', not_tested: [] },
    tested_areas: [{ name: 'Cart', draft_steps: [{ text: 'Pay', type: 'action' }] }],
    reported_issues: [
      { ...nothing, id: 'i1', title: 'Nobody can pay', severity: 'high' },
      // What the user decides on it needs a name to be kept under.
      { ...nothing, id: 'card_issue1', title: 'Typo', severity: 'medium' },
    ],
  });
});
