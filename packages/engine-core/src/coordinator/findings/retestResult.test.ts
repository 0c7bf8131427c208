// A click on "Re-test issue", from the message to the last word of the turn.
import type { IssueRecord } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, reportIssue, say, TESTED } from '../coordinator.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});

const title = 'The total is wrong';
const description = 'The cart shows a total of 5 for two products of 3.';
const repeat = callTool('spawn_agent', { type: 'explorer', label: 'Total', prompt: 'Add two lamps' });
const resolve = callTool('resolve_issue', { issue_id: 'i1', reason: 'Not reproduced on re-test' });
const broken = [callTool('assistant_v2_report', { status: 'blocked', summary: 'The cart does not open.' })];

const goTo = (path: string) =>
  TESTED.with(1, callTool('navigate', { url: `https://shop.test/${path}`, intent: 'Go', screen: 'Home' }));

test.each([
  ['an agent files it again', [repeat], [reportIssue, ...TESTED], '', 'Still there', 'confirmed'],
  ['an agent only tells of it', [repeat], TESTED, 'STILL_THERE', 'Still there', 'confirmed'],
  ['the lead agent resolves it', [repeat, resolve], TESTED, '', 'Gone', 'resolved'],
  ['the lead agent says nothing of it', [repeat], TESTED, 'GONE', 'Gone', 'resolved'],
  ['nobody can tell', [repeat], TESTED, 'Hm', 'Not clear yet', 'confirmed'],
  ['the agent did not get that far', [repeat], broken, 'GONE', 'Not clear yet', 'confirmed'],
  ['nobody was sent', [], TESTED, 'GONE', 'Not clear yet', 'confirmed'],
  ['the agent was elsewhere', [repeat], goTo('orders'), 'GONE', 'Not clear yet', 'confirmed'],
  ['it has another number now', [repeat], goTo('cart/18'), 'GONE', 'Gone', 'resolved'],
])('a re-test ends with a plain answer: %s', async (_, work, explorer, word, outcome, status) => {
  const chat = newCoordinator({
    explorer: () => explorer,
    question: prompt => (prompt.includes('known defect') && word ? say(word) : undefined),
  });
  const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'confirmed' };
  const url = explorer === TESTED ? 'https://shop.test/cart' : 'https://shop.test/cart/17';
  chat.store.issues.set('i1', { ...issue, url, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
  chat.script(...work, say('I have added two lamps.'));
  await chat.runtime.sendMessage(chat.session, `[retest:i1] Re-test issue "${title}"`);
  expect(chat.store.messages.at(-1)?.text).toMatch(new RegExp(`^\\*\\*${outcome}:\\*\\* ${title}`));
  expect(chat.store.issues.get('i1')?.status).toBe(status);
});

test('an issue that one re-test has met and the next one has not is gone', async () => {
  let answers = [reportIssue, ...TESTED];
  const question = (prompt: string) => (prompt.includes('known defect') ? say('GONE') : undefined);
  const chat = newCoordinator({ explorer: () => answers, question });
  const issue = { id: 'i1', projectId: chat.session.projectId, title, description, status: 'confirmed' };
  const url = 'https://shop.test/cart';
  chat.store.issues.set('i1', { ...issue, url, createdAt: 1, reproSteps: [] } as unknown as IssueRecord);
  for (const outcome of ['Still there', 'Gone']) {
    chat.script(repeat, say('I have added two lamps.'));
    await chat.runtime.sendMessage(chat.session, '[retest:i1] Re-test it');
    expect(chat.store.messages.at(-1)?.text).toContain(outcome);
    answers = TESTED;
  }
  expect(chat.store.issues.get('i1')?.status).toBe('resolved');
});
