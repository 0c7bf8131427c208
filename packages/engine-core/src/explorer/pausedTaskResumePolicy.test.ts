/*
 * Checks how an agent's words about a wait become a short phrase, and whether a streak of waiting
 * counts as a hanging page. The cases count on WAIT_ESCALATE_MAX_CYCLES being unset, so that its
 * fallback of 3 is the limit.
 */
import { expect, test } from 'vitest';
import { formatWaitDuration } from '../accounts/emailWaitResumePolicy.ts';
import {
  askForSuppliedInput,
  buildWaitMarker,
  classifyWaitStreakKind,
  deriveWaitingForFromIntent,
} from './pausedTaskResumePolicy.ts';

// "Waiter menu" stays whole because the wait phrase must end at a word boundary. "wait" would be
// stripped to nothing and falls back to the whole intent, and a blank intent to the fixed words.
test.each([
  ['Please wait for the export to finish...', 'the export to finish'],
  ['Waiting until 5 orders are there', '5 orders are there'],
  ['Waiter menu', 'Waiter menu'],
  ['wait', 'wait'],
  [' ', 'the result'],
])('"%s" waits for "%s"', (intent, awaited) => {
  expect(deriveWaitingForFromIntent(intent)).toBe(awaited);
});

test('questions and marks name what is awaited', () => {
  expect(buildWaitMarker(' [the] export ')).toBe('[wait: the export]');
  expect(buildWaitMarker('[]')).toBe('[wait: the result]');
  expect(askForSuppliedInput('Could you attach the .PDF?')).toBe(true);
  expect(askForSuppliedInput('Which profile should I use?')).toBe(false);
  expect([1, 1400, 59_999, 90_000].map(formatWaitDuration)).toEqual([
    '1 second',
    '1 second',
    '60 seconds',
    '2 minutes',
  ]);
});

/**
 * This streak is legitimate, so a case overrides just what should tip the verdict.
 */
const waiting = { screenProgressed: false, triggerTool: 'click_at', pageSettled: true, escalationCycles: 0 };

test.each([
  ['a wait for the app', {}, 'legitimate_async'],
  ['a wait for the app that nobody believes in any more', { escalationCycles: 3 }, 'page_hang'],
  ['a page that is still changing', { screenProgressed: true, escalationCycles: 9 }, 'legitimate_async'],
  ['a page that was opened', { triggerTool: 'navigate', pageSettled: null }, 'page_hang'],
  ['a page that has loaded', { triggerTool: 'navigate' }, 'legitimate_async'],
  ['a page that never got ready', { pageSettled: false }, 'page_hang'],
] as const)('%s', (_, streak, kind) => {
  expect(classifyWaitStreakKind({ ...waiting, ...streak })).toBe(kind);
});
