/*
 * Folds short runs of events through nextActivity, starting from IDLE, and checks what is left:
 * the action that still shows for the lead agent, and whether work is under way. The order of
 * events matters, since an action's end and its record may arrive either way round.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { type ActivityNews, IDLE, LEAD_AGENT, nextActivity } from './chatActivity.ts';

/**
 * The step index is the same for each status, because an end counts only if it matches the action
 * that shows.
 */
const action = (status: 'started' | 'completed' | 'error'): ActivityNews => ({
  type: 'action:progress',
  event: { sessionId: 's1', action: { actionName: 'click_at', intent: 'Pay', status, stepIndex: 1 } },
});
const added = (fields: Partial<ChatMessage>): ActivityNews => ({
  type: 'message:added',
  event: { sessionId: 's1', message: { id: 'm', sessionId: 's1', role: 'system', timestamp: 1, ...fields } },
});
const record = added({ actionName: 'click_at' });
/**
 * Neither its action name nor its role clears "click_at", so the completed action stays.
 */
const note = added({ actionName: 'update_notes' });
const answer = added({ role: 'model', text: 'I try another way.' });

// When the record comes first it clears the entry; the late "completed" then finds no step 1 to
// match and is ignored.
test.each([
  { order: 'its end comes first', news: [action('started'), action('completed'), note], shown: 'completed' },
  { order: 'its record follows', news: [action('started'), action('completed'), record], shown: undefined },
  {
    order: 'its record comes first',
    news: [action('started'), record, action('completed')],
    shown: undefined,
  },
  { order: 'it fails without a record', news: [action('started'), action('error')], shown: 'error' },
  { order: 'its agent goes on', news: [action('started'), action('error'), answer], shown: undefined },
])('an action shows until its record does, and never twice: $order', ({ news, shown }) => {
  expect(news.reduce(nextActivity, IDLE).actions[LEAD_AGENT]?.status).toBe(shown);
});

test('with its findings an agent is done, unless it acts again', () => {
  const findings = added({
    role: 'model',
    actionName: 'present_checkpoint',
    actionArgs: { type: 'findings' },
  });
  const running: ActivityNews = {
    type: 'session:status-changed',
    event: { sessionId: 's1', status: 'running' },
  };
  const after = (...news: ActivityNews[]) => news.reduce(nextActivity, IDLE).isRunning;
  // Findings bring back IDLE, and a started action alone sets `isRunning` again, without a new
  // status event.
  expect([after(running, findings), after(running, findings, action('started'))]).toEqual([false, true]);
});
