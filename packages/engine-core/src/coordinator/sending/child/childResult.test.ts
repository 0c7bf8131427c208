/*
 * Checks what a model reads of an ended child, both when its turn ended by itself and when it
 * broke off. The first half sends a report through the bracketed block and parses it back; the
 * second builds failure payloads with and without findings.
 */
import { expect, test } from 'vitest';
import { endedChild, reportedIssue } from './child.fixture.ts';
import { childResultBlock, failurePayload, reportPayload } from './childResult.ts';

const evidence = { capturedAt: 0, actions: [] };
const issues = [reportedIssue('Wrong total', { evidence })];

test('the model reads what a child found, however the child ended', () => {
  const coverage = [{ area: 'Cart', tested: ['Adds'], notTested: ['Gift wrapping'] }];
  // The line break has to arrive escaped in the JSON, or the block would split into more than
  // three lines.
  const done = endedChild('Cart', { issues, coverage, summary: 'Two\nlines' }).result!;
  const [head, json, tail] = childResultBlock('child-1', reportPayload(done, 5)).split('\n');
  expect([head, tail]).toEqual(['[CHILD_RESULT child-1 completed]', '[/CHILD_RESULT]']);
  const { evidence: _, ...told } = issues[0]!;
  expect(JSON.parse(json!)).toMatchObject({
    summary: 'Two\nlines',
    issues: [told],
    not_tested: ['Gift wrapping'],
    duration_ms: 5,
  });
  expect(json).not.toContain('evidence');

  // With an error status, only the contents can count as findings, here the one issue.
  const broken = endedChild('Cart', { status: 'error', issues }).result!;
  const late = failurePayload('timed_out', 'Timed out after 600s', 600_000, broken);
  expect(late).toMatchObject({
    summary: 'Timed out after 600s: Timed out after 600s',
    partialFindings: { issues: [told] },
  });
  const nothing = failurePayload('failed', 'Boom', 400, { ...broken, issues: [] });
  expect(nothing).not.toHaveProperty('partialFindings');
});
