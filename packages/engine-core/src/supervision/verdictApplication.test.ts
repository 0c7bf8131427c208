/*
 * Applies verdicts to a judged agent and checks each place where they leave a trace: the effect
 * returned to the loop, the remark in the tool answers, the message to the user and the events in
 * the sink. The host carries the guards, so what one verdict leaves there bears on the next.
 */
import { expect, test } from 'vitest';
import type { SupervisorVerdict } from '../contracts/guards.ts';
import type { ToolCallAnswer } from '../contracts/loop.ts';
import { newJudgedAgent } from './judgedAgent.fixture.ts';
import { applySupervisorVerdict } from './verdictApplication.ts';

const redirect: SupervisorVerdict = { action: 'redirect', message: 'Open the cart.' };
/**
 * Makes new answers on each call, because the remark is written into the very objects that are
 * passed in.
 */
const twoAnswers = (): ToolCallAnswer[] => [
  { name: 'navigate', response: { status: 'ok' } },
  { name: 'click_at', response: { status: 'ok', url: '/cart', metadata: { tab: 1 } } },
];

test('a redirected agent reads the correction beside its latest result, and may not repeat itself', async () => {
  const { host } = newJudgedAgent();
  // A redirect bans only what was recorded before it. Without this call no ban would be armed and
  // the last check would get null.
  host.loopGuards.steeringVeto.recordExecuted('click_at', { ref: 'e1' });
  const answers = twoAnswers();
  expect(await applySupervisorVerdict(host, redirect, 6, answers)).toMatchObject({ done: false });
  // Only the last answer carries the remark, and it keeps all its own fields.
  expect(answers).toEqual([
    { name: 'navigate', response: { status: 'ok' } },
    {
      name: 'click_at',
      response: {
        supervisorRemark: '[Supervisor] Open the cart.',
        ...{ status: 'ok', url: '/cart', metadata: { tab: 1 } },
      },
    },
  ]);
  // The ban quotes the bare instruction, without the "[Supervisor]" mark of the remark.
  expect(host.loopGuards.steeringVeto.maybeVeto('click_at', { ref: 'e1' })).toBe('Open the cart.');
});

test('a block ends the run and tells the user why', async () => {
  const { host, messages, shown } = newJudgedAgent();
  const answers = twoAnswers();
  const verdict = { action: 'block', reason: 'The pay button is dead.' } as const;
  expect(await applySupervisorVerdict(host, verdict, 6, answers)).toEqual({
    done: true,
    blockedReason: 'The pay button is dead.',
  });
  expect(messages).toMatchObject([
    {
      role: 'model',
      text: 'We stopped this run because the agent got stuck: The pay button is dead.',
      actionName: 'exploration_blocked',
    },
  ]);
  expect(shown).toEqual(messages);
  // The stop is noted beside the result as well, and the call keeps its status "ok".
  expect(answers[1]?.response).toMatchObject({
    status: 'ok',
    supervisorRemark: expect.stringContaining('was stopped'),
  });
});

test('corrections without any effect first make the agent give up its goal, and then end the run', async () => {
  const { host, sinkEvents } = newJudgedAgent();
  // The host is shared, so the redirects add up in its guards from call to call.
  const apply = () => applySupervisorVerdict(host, redirect, 6, twoAnswers());
  // Covers corrections 1 to 15. The eighth completes the first row and turns into an abort, which
  // still lets the run go on; the sixteenth completes the second row and ends it.
  for (let correction = 1; correction < 16; correction++) expect((await apply()).done).toBe(false);
  expect((await apply()).done).toBe(true);
  // An event of another kind is listed under its kind, so a stray one would make the comparison
  // fail.
  const verdicts = sinkEvents.map(event =>
    event.kind === 'supervisor_verdict' ? event.verdict : event.kind,
  );
  const seven = Array(7).fill('redirect');
  // The sink gets the verdict as it was applied: the eighth reads "abort" and the sixteenth
  // "block", although the judge said "redirect" each time.
  expect(verdicts).toEqual([...seven, 'abort', ...seven, 'block']);
});
