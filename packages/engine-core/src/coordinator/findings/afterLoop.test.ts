/*
 * Runs the end of a turn on prepared agents and checks what then stands in the chat, the journal
 * and the stored issues. Each case builds its turn first, sets the state that the drain reads, and
 * only then calls postLoopDrain. The first group goes on to concludeTurn, which has to come after
 * the drain because the journal entry tells of the findings. Every test awaits end() last.
 */
import type { IssueRecord, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { reportedIssue } from '../sending/child/child.fixture.ts';
import { concludeTurn, postLoopDrain } from './afterLoop.ts';
import { allFine, type Ended, explorer, findingsIn, savedPlan, turnWith } from './card.fixture.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

const crash = reportedIssue('The search crashes', { severity: 'high' });
const found = [explorer('Cart'), explorer('Search', { issues: [crash] })];
const isDiscovery = { intent: { area: { isDiscovery: true } } as never };

// The number is how many findings cards are expected. In the last row the agents are earlier ones,
// yet Search still counts as news through its one issue, so only the lane 'answer' keeps the card
// away.
test.each<[string, Ended[], Partial<{ lane: 'answer'; retested: string; isPaused: boolean }>, number]>([
  ['agents came back and nobody said so', found, {}, 1],
  ['the site let nobody in', [explorer('Cart', { status: 'blocked', blockKind: 'captcha' })], {}, 0],
  ['only a discovery was made', [explorer('Discovery', {}, isDiscovery)], {}, 0],
  ['saved plans were run', [savedPlan('Login', 'passed')], {}, 0],
  ['the user is asked something', found, { isPaused: true }, 0],
  ['an issue was tested again', found, { retested: 'i1' }, 0],
  ['a question was answered', found.map(child => ({ ...child, isEarlier: true })), { lane: 'answer' }, 0],
])('a turn ends with findings when they are due: %s', async (_, children, turnState, cards) => {
  const { chat, turn, end } = await turnWith(children);
  Object.assign(turn, turnState);
  await postLoopDrain(chat.runtime, chat.session);
  await concludeTurn(chat.runtime, chat.session);
  expect(findingsIn(chat)).toHaveLength(cards);
  if (cards > 0) {
    // Nothing was claimed by a model here, so the names are the agents' own labels, in the order
    // they were sent.
    expect(findingsIn(chat)).toMatchObject([
      {
        data: {
          tested_areas: [{ name: 'Cart' }, { name: 'Search' }],
          verdict: { recommendation: 'do_not_ship' },
          reported_issues: [{ id: crash.id }],
        },
      },
    ]);
    expect(chat.store.journal).toMatchObject([
      { findings: { verdict: 'do_not_ship', areas: ['Cart', 'Search'] } },
    ]);
  }
  // Also without a card, the turn leaves exactly one entry.
  expect(chat.store.journal).toHaveLength(1);
  await end();
});

test.each([
  [
    'presents them',
    callTool('present_checkpoint', { type: 'findings', title: 'Shop', data: allFine('Cart') }),
    'Shop',
  ],
  ['says something else', say('Done!'), 'Findings'],
  ['does not answer', undefined, 'Findings'],
])('results that come after the loop reach the chat when the model %s', async (_, answer, title) => {
  const chat = newCoordinator({
    atMoment: name => {
      // letModelPresent catches this and returns false, which ends the drain's loop; the card is
      // then built without the model. With two testers its title is 'Findings', not a label.
      if (name === 'lead' && !answer) throw new Error('No connection');
    },
  });
  const { turn, end } = await turnWith(found, chat);
  // Without a waiting result the loop would not run and the model would never be asked.
  turn.pendingChildResults.push({ childId: 'child-2', message: '[CHILD_RESULT child-2 completed]' });
  if (answer) chat.script(answer);
  await postLoopDrain(chat.runtime, chat.session);
  expect(findingsIn(chat)).toMatchObject([{ title, data: { reported_issues: [{ id: crash.id }] } }]);
  expect(JSON.stringify(chat.runtime.conversationTrace)).toContain('[CHILD_RESULT child-2 completed]');
  await end();
});

test.each([
  ['the user has fixed something', true, 'passed', true],
  ['it had failed for the defect', false, 'failed', true],
  ['it had passed beside the defect', false, 'passed', false],
] as const)('a plan passes, and %s', async (_, isAfterFix, status, isGone) => {
  const run = { ...savedPlan('Search', 'passed'), planId: 'plan', startTime: 9 };
  const { chat, turn, end } = await turnWith([run]);
  turn.isAfterFix = isAfterFix;
  const place = { relatedTestPlanId: 'plan', relatedStepIndex: 1, detectedInRunId: 'first' };
  // The run failed as a whole, but step 1, where the issue was seen, may have passed. Then a later
  // pass proves nothing about the issue, unless the user has fixed something.
  const first = { id: 'first', status: 'failed', stepResults: [{ stepIndex: 1, status }] };
  chat.store.runs.set('first', first as TestPlanV2Run);
  const issue = { ...crash, projectId: 'p1', status: 'confirmed', createdAt: 5, ...place };
  chat.store.issues.set(crash.id, issue as unknown as IssueRecord);
  await postLoopDrain(chat.runtime, chat.session);
  expect(chat.store.issues.get(crash.id)?.status).toBe(isGone ? 'resolved' : 'confirmed');
  expect(chat.store.messages.map(({ text }) => text)).toEqual(
    isGone ? ['No longer there: The search crashes.'] : [],
  );
  await end();
});
