// What follows when nobody answers a small question, and why no harm comes of it.
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  type Answer,
  after,
  fail,
  fetchThroughStand,
  type ScriptedModel,
  STAND_KEY,
  say,
  startScriptedModel,
  stoppedBy,
} from '../../../../tests/stand/model/index.ts';
import { classifyTurnIntentAndScope } from '../coordinator/hearing/classifier.ts';
import { readReply } from '../coordinator/hearing/waitReply.ts';
import type { LeadAgent } from '../coordinator/lead.ts';
import { generateFocusedTaskTitle } from '../coordinator/scoping/directTask.ts';
import { confirmsObjection } from '../evidence/claims/secondOpinion.ts';
import { createJudges } from '../grading/judges/createJudges.ts';
import { comparePasses } from '../grading/judges/passReview.ts';
import { runFactKindTypingPass } from '../plans/factKindTypingPass.ts';
import { classifyRunnerMessage } from '../plans/messageIntent.ts';
import { judgeEnvironmentBoundary, judgeExternalLoginNecessity } from '../scope/boundaryJudges.ts';
import { SupervisorService } from '../supervision/supervisorService.ts';
import type { LanguageModel } from './modelClient.ts';
import { createModel } from './modelFactory.ts';

let stand: ScriptedModel;
beforeAll(async () => {
  stand = await startScriptedModel({ scenario: () => say('') });
});
afterAll(() => stand.close());
/** How much faster time goes: nobody wants to wait until a judge is late. */
let haste = 1;
/** On a busy machine a question needs it to get to the model at all. */
const TIME_TO_ASK_MS = 500;
/**
 * Both are taken before the spies stand in their place; a spy that called the replaced one would
 * call itself without end. AbortSignal has to be given back as this when the bare function is
 * called.
 */
const { timeout } = AbortSignal;
const startTimer = globalThis.setTimeout;
// Haste is read when a timer starts, so a test can still set it after this hook. At 20, a limit of
// 20,000 ms becomes 1000, one of 8000 would become 400 and is held at 500, and one of 300 stays as
// it is.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  // Their patience is counted in seconds, and failures are repeated after some more.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation(ms =>
    timeout.call(AbortSignal, Math.max(ms / haste, Math.min(ms, TIME_TO_ASK_MS))),
  );
  // Waits under two seconds keep their length, since they are short enough. At a haste of 20, one
  // of 2000 ms takes 100.
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((run: () => void, ms = 0, ...rest: []) =>
    startTimer(run, ms >= 2000 ? ms / haste : ms, ...rest)) as typeof setTimeout);
});

/**
 * The test below looks for the names prose and late, so they cannot be changed here alone.
 */
const SILENCES: Record<string, Answer> = {
  empty: say(''),
  'cut off': stoppedBy('length', say('{"verdict": "hol')),
  prose: say('There is much to be said about that.'),
  late: after(60_000, say('')),
  refused: fail(400, { message: 'I see no reason to answer' }),
};

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const picture = { question: 'What is there?', images: [PIXEL] };
/**
 * The cast hides that this is only a small part of a lead agent. A question that starts to read
 * another field of it finds undefined here.
 */
const lead = (model: LanguageModel) =>
  ({
    ...{ model, chat: {}, log() {}, sessionAuxMeter: () => undefined },
    turn: { signal: new AbortController().signal, messages: [], attachments: [], notes: [] },
  }) as unknown as LeadAgent;
const message = {
  ...{ text: 'Thanks!', messages: [], targetUrl: 'https://shop.test/', otherAddresses: [], attachments: [] },
  awaitsGoAhead: false,
};
const wait = { kind: 'email_wait', waitingFor: 'a mail', question: 'Is it there?' } as unknown as Parameters<
  typeof readReply
>[1];

interface SmallQuestion {
  ask(model: LanguageModel): Promise<unknown>;
  /**
   * Compared with toEqual, so it may be a matcher that looks at some of the fields only.
   */
  silence: unknown;
  /** Where words of any kind are an answer. */
  prose?: unknown;
}

/**
 * Each name tells the question and, after the colon, what follows from silence.
 */
const QUESTIONS: Record<string, SmallQuestion> = {
  'what the user wants: the lead agent reads the message itself, and may answer in words': {
    ask: model => classifyTurnIntentAndScope(lead(model), message),
    silence: { intent: 'qa_task' },
  },
  'what a reply to a waiting agent means: it is asked back, and nothing is started': {
    ask: model => readReply({ runtime: lead(model), session: {} as never }, wait, 'Hm'),
    silence: 'question',
  },
  'the name of a task: it has none of its own': {
    // A title is plain words, so prose is taken for one, while the other silences lead to the
    // fixed name.
    ask: model => generateFocusedTaskTitle(lead(model), 'Test the cart'),
    silence: 'Focused Task',
    prose: 'There is much to be said about that.',
  },
  'whether a plan is to be edited: the agent looks at the app first': {
    ask: model => classifyRunnerMessage('Add a step', [], { model }),
    silence: 'explore',
  },
  'the kind of a fact: the check goes without': {
    // One check was asked about and none was typed. That the call was made is reported even when
    // nothing came of it.
    ask: model =>
      runFactKindTypingPass({
        model,
        steps: [{ text: 'Look', criteria: [{ check: 'Paid' }] }],
        guidance: '',
      }),
    silence: { called: true, untyped: 1, typed: 0 },
  },
  'whether an address is of the same environment: the agent stays where it is': {
    // The second host lies under the first, yet without an answer that resemblance is not taken
    // for a yes.
    ask: model =>
      judgeEnvironmentBoundary(model, { targetOrigin: 'https://a.test', destUrl: 'https://b.a.test' }),
    silence: expect.objectContaining({ relation: 'uncertain' }),
  },
  'whether a foreign sign-in is needed: it is not taken for needed': {
    ask: model =>
      judgeExternalLoginNecessity(model, { appOrigin: 'https://a.test', externalHost: 'id.test' }),
    silence: expect.objectContaining({ necessity: 'uncertain' }),
  },
  'whether passed checks are borne out: the caller hears that nobody has looked': {
    // Here silence has to be a rejection. A result of any kind would reach the comparison in place
    // of these words and fail the test.
    ask: model =>
      comparePasses(
        { model },
        {
          pages: ['- text "Paid"'],
          pictures: [],
          checks: [{ check: 'It is paid', step: 'Pay', pages: [1], toldOn: [1] }],
        },
      ).catch(() => 'not reviewed'),
    silence: 'not reviewed',
  },
  'whether a changed value matters: it does': {
    // Without an answer the change counts as critical, and isUnanswered lets the caller tell that
    // from a verdict of the model.
    ask: model =>
      createJudges(model).driftJudge([
        { checkText: 'The total', pinnedValue: '1', observedValue: '2', provenance: 'fixture' } as never,
      ]),
    silence: [expect.objectContaining({ relation: 'critical', isUnanswered: true })],
  },
  'a value in a picture: none was read': {
    // Whatever words come back are taken for the value that was read, so prose counts as an
    // observation. Only the other silences abstain.
    ask: model => createJudges(model).blindReader({ ...picture, canvasDelta: false }),
    silence: expect.objectContaining({ kind: 'abstain' }),
    prose: { kind: 'observed', observed: 'There is much to be said about that.' },
  },
  'a check that the agent left out: it stays open': {
    ask: model => createJudges(model).criterionRegrader({ check: 'Paid', expected: 'Paid', images: [PIXEL] }),
    silence: expect.objectContaining({ kind: 'abstain' }),
  },
  'what a picture holds: nothing is known of it': {
    ask: model => createJudges(model).stateExtractor(picture),
    silence: expect.objectContaining({ kind: 'abstain' }),
  },
  'whether a screen fits a concept: nobody says so': {
    ask: model => createJudges(model).conceptClassifier({ concept: 'paid', observation: 'Paid' }),
    silence: expect.objectContaining({ classification: 'abstain' }),
  },
  'whether an objection refutes a defect: the defect is filed': {
    // A rejection and a plain false are equal here: either way the objection is not confirmed.
    ask: model =>
      confirmsObjection({ model, timeoutMs: 8000 }, 'It is lost', 'It is there').catch(() => false),
    silence: false,
  },
  'whether an agent is on its way: it goes on': {
    ask: model => new SupervisorService(model).evaluate([], 'Test the cart'),
    silence: expect.objectContaining({ action: 'continue' }),
  },
  'whether an agent that seems to go in circles may go on: it is stopped': {
    // The opposite default to the question before: an agent that is already held stays so until
    // the model says otherwise.
    ask: model => new SupervisorService(model).evaluateLoopBreaker([], 'Test the cart'),
    silence: expect.objectContaining({ decision: 'keep_block' }),
  },
};

// Sixteen questions meet five silences, which makes 80 tests. Where a question names no result for
// prose, it is treated like any other silence.
describe.each(Object.entries(QUESTIONS))('%s', (_name, { ask, silence, prose = silence }) => {
  test.each(Object.entries(SILENCES))('%s', async (kind, answer) => {
    stand.play(() => answer);
    // The variable outlives the test, so it is set each time and not only for the late answer.
    haste = kind === 'late' ? 20 : 1;
    const model = createModel(
      'anthropic:claude-sonnet-4-6',
      { anthropic: STAND_KEY },
      { fetch: fetchThroughStand(stand.url) },
    );
    expect(await ask(model)).toEqual(kind === 'prose' ? prose : silence);
    // The expected values are defaults, and a function that never asked the model would return
    // them too. This shows that it did ask.
    expect(stand.requests.length).toBeGreaterThan(0);
  });
});
