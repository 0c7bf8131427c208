/*
 * Follows a child's end into what others get of it: the block the model reads, the draft kept for
 * its area, and the card shown when a site blocks it. Ended children come from a fixture, and each
 * test varies only the fields that decide the outcome, mostly the status and the findings.
 */
import { expect, test } from 'vitest';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import type { ChildState } from '../turn.ts';
import { endedChild, reportedIssue } from './child.fixture.ts';
import { childResultBlock, draftsByLabel, failurePayload, reportPayload } from './childResult.ts';
import { agentBlockedArgsFromResult } from './facts.ts';

const evidence = { capturedAt: 0, actions: [] };
const issues = [reportedIssue('Wrong total', { evidence })];

test('the model reads what a child found, however the child ended', () => {
  const done = endedChild('Cart', { issues, summary: 'Two\nlines' }).result!;
  // JSON escapes the line break in the summary, so the block still splits into exactly three
  // lines.
  const [head, json, tail] = childResultBlock('child-1', reportPayload(done, 5)).split('\n');
  expect([head, tail]).toEqual(['[CHILD_RESULT child-1 completed]', '[/CHILD_RESULT]']);
  const { evidence: _, ...told } = issues[0]!;
  expect(JSON.parse(json!)).toMatchObject({ summary: 'Two\nlines', issues: [told], duration_ms: 5 });
  expect(json).not.toContain('evidence');

  const broken = endedChild('Cart', { status: 'error', issues }).result!;
  const late = failurePayload('timed_out', 'Timed out after 600s', 600_000, broken);
  // The text appears twice because the summary puts its own "Timed out after 600s", from 600,000
  // ms, before the error.
  expect(late).toMatchObject({
    summary: 'Timed out after 600s: Timed out after 600s',
    partialFindings: { issues: [told] },
  });
  // With status "error", a result counts as findings only if it holds issues, a draft, areas or
  // coverage; here the issues were all it had.
  const nothing = failurePayload('failed', 'Boom', 400, { ...broken, issues: [] });
  expect(nothing).not.toHaveProperty('partialFindings');
});

test('the plan of an area is that of the agent who tested it, whoever was sent there later', () => {
  const tryWith = (text: string, more: Partial<ExplorerResult> = {}) => {
    const draftTestCase = { title: 'Cart', steps: [{ type: 'action' as const, text }] };
    return endedChild('Cart', { draftTestCase, ...more }) as ChildState;
  };
  const broken = tryWith('Open the shop', { status: 'error' });
  const draftOf = (...tries: ChildState[]) => draftsByLabel(tries).get('Cart')?.steps[0]?.text;
  // A try that ended in an error has not tested the area, so the later one does not replace "Pay".
  expect(draftOf(broken, tryWith('Pay'), broken)).toBe('Pay');
  expect(draftOf(tryWith('Pay'), tryWith('Pay twice'))).toBe('Pay twice');
  // When no try tested the area, the last one still supplies its draft.
  expect(draftOf(broken)).toBe('Open the shop');
});

test.each([
  ['captcha', 'a.example is gated by a CAPTCHA.', 'Complete the form on a.example'],
  ['captcha', 'Something is in the way.', 'Complete the gated form'],
  ['credentials', 'The credentials provided for a.example were rejected ("no").', 'Log in to a.example'],
  ['cloudflare', 'a.example is behind Cloudflare bot protection.', 'Load a.example'],
] as const)('a blocked card names the host: %s, %s', (blockKind, summary, attempted) => {
  expect(agentBlockedArgsFromResult({ blockKind, summary })).toMatchObject({ attempted, question: summary });
});
