/*
 * Pins the rule for several tries at one area: the latest that did not end in an error gives the
 * draft, and a broken try counts only where there is no other.
 */
import { expect, test } from 'vitest';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { endedChild } from '../sending/child/child.fixture.ts';
import { childDraftTestCases } from './drafts.ts';

test('the plan of an area is that of the agent who tested it, whoever was sent there later', () => {
  const tryWith = (text: string, more: Partial<ExplorerResult> = {}) => {
    const draftTestCase = { title: 'Cart', steps: [{ type: 'action' as const, text }] };
    return endedChild('Cart', { draftTestCase, ...more }) as ChildState;
  };
  const broken = tryWith('Open the shop', { status: 'error' });
  const draftOf = (...tries: ChildState[]) => childDraftTestCases(tries).get('Cart')?.steps[0]?.text;
  // Broken tries on both sides rule out a plain pick of the first or last.
  expect(draftOf(broken, tryWith('Pay'), broken)).toBe('Pay');
  expect(draftOf(tryWith('Pay'), tryWith('Pay twice'))).toBe('Pay twice');
  expect(draftOf(broken)).toBe('Open the shop');
});
