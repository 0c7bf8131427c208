/*
 * Runs findFailure over a table of assertions, messages and expected outcomes. Each row is handed
 * over with an evaluate that computes the expression for real, but against a tiny fake document,
 * so no browser page is needed. The third column is undefined where everything must hold, or else
 * a fragment of the failure text.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { findFailure } from './checkAssertions.ts';
import type { SelfTestAssert } from './testList.ts';

/**
 * The id repeats the action name, which is enough because findFailure looks messages up by
 * actionName.
 */
const say = (actionName: string, actionArgs: Record<string, unknown> = {}): ChatMessage => ({
  ...{ id: actionName, sessionId: 's', role: 'model', timestamp: 0 },
  ...{ actionName, actionArgs },
});
const events = {
  consoleErrors: [{ text: 'TypeError: VOUCHER' }],
  recentWrites: [{ method: 'POST', url: 'https://shop.test/api/voucher', status: 500, durationMs: 1 }],
};
const ISSUE = say('report_issue', {
  category: 'ux',
  severity: 'medium',
  evidence: { actions: [{ events }] },
});
/**
 * The lower-case pattern has to match "VOUCHER" in the console error, so this also covers matching
 * without regard to case.
 */
const evidence = { consoleErrorRegex: 'voucher', writeStatusIn: [500], writeUrlMatches: '/voucher$' };

test.each<[SelfTestAssert, ChatMessage[], string | undefined]>([
  [{}, [], undefined],
  [{ dom: { '[data-testid="it\'s"]': 'PASS' } }, [], undefined],
  [{ dom: { '#gone': 'PASS' } }, [], 'got null'],
  [{ evaluate: { '1 + 1': '2' } }, [], 'got 2'],
  [{ evaluate: { 'no.such.thing': 1 } }, [], 'no is not defined'],
  [{ reportedIssue: true }, [], 'none found'],
  [{ reportedIssue: { category: 'ux', severityAtLeast: 'low', evidence } }, [ISSUE], undefined],
  [{ reportedIssue: { severityAtLeast: 'high' } }, [ISSUE], 'at least "high", got "medium"'],
  [{ reportedIssue: { severityAtLeast: 'low' } }, [say('report_issue')], 'got "none"'],
  [{ reportedIssue: { evidence: { writeStatusIn: [404] } } }, [ISSUE], 'status in [404]'],
  [{ reportedIssue: { evidence: { minActions: 1 } } }, [say('report_issue')], 'no evidence'],
  [{ reportStatus: 'blocked' }, [say('exploration_blocked'), say('assistant_v2_report')], undefined],
  [{ reportStatus: 'needs_user' }, [say('exploration_blocked')], undefined],
  [{ reportStatus: 'done' }, [say('assistant_v2_report', { status: 'stuck' })], 'got "stuck"'],
])('%j', async (assert, messages, failure) => {
  // In place of a page, one element that a selector with both kinds of quotes must find.
  const document = {
    querySelector: (selector: string) =>
      selector === '[data-testid="it\'s"]' ? { textContent: ' PASS ' } : null,
  };
  // The parameter named document shadows the global one within the expression. Being async, the
  // function turns a thrown error into a rejection, as with "no is not defined".
  const evaluate = async (expression: string) => new Function('document', `return ${expression}`)(document);
  const found = await findFailure(assert, messages, evaluate);
  // Rows hold only the telling part of a message, so the rest of its wording may change freely.
  if (failure) expect(found).toContain(failure);
  else expect(found).toBeUndefined();
});
