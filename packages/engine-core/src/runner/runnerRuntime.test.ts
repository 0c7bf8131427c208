/*
 * Plays scripted runs through a runner from the fixture and checks what they leave behind: the
 * stored record, the completed runs it is told of, the passwords in the browser and the state of
 * the runtime. Most tests work through `atMoment`, a hook that gets the name of the thing a run is
 * about to wait for; it may throw, stop the run, write a message, or return a promise that holds
 * the run up. A first honest run lists these moments, and the strike test then disturbs them one
 * by one. Where a runner is used again, its script is set anew.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { within } from '../ground/abort.ts';
import { HONEST_RUN, newRunner, type RunnerOptions } from './runner.fixture.ts';

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

/**
 * The credential is stored so that the checks for an empty `app.secrets` have a password that
 * could stay behind.
 */
const newHonestRunner = (options: RunnerOptions = {}) => {
  const runner = newRunner(options);
  runner.store.credentials.set('Ada', { secret: 'slow-mornings-7', login: 'ada@shop.test' });
  runner.script(HONEST_RUN);
  return runner;
};

/** Everything that a run waits for, in order. */
async function momentsOfRun(): Promise<string[]> {
  const moments: string[] = [];
  const runner = newHonestRunner({ atMoment: name => void moments.push(name) });
  // Only a run that passed gives the full list; one cut short would leave its later moments
  // without a strike.
  expect((await runner.run()).status).toBe('passed');
  return moments;
}

/** What may go wrong at a moment. Nothing when it cannot happen there. */
const STRIKES: Record<string, (name: string, runner: ReturnType<typeof newRunner>) => void> = {
  'the user stops it': (_name, { runtime }) => void runtime.stop('user_stopped'),
  'the provider fails': name => {
    // Moments are told apart by name alone: `model` is the provider, a name with a dot such as
    // `chat.listMessages` is the store, and whatever remains is the browser. At a moment of
    // another kind the strike does nothing and the run goes through.
    if (name === 'model') throw new Error('503 The model is overloaded');
  },
  'the store fails': name => {
    if (name.includes('.')) throw new Error('The disk is full');
  },
  'the browser fails': name => {
    if (!name.includes('.') && name !== 'model') throw new Error('Target page has been closed');
  },
};

test.each(Object.entries(STRIKES))(
  'the record is true at every moment at which %s',
  async (_name, strike) => {
    const moments = await momentsOfRun();
    for (const [struck, name] of moments.entries()) {
      // Counts on across both runs of this runner. With `struck` at 2 the third call strikes and
      // leaves the counter at 3, so no later call can match again, not even in the second run
      // below.
      let moment = 0;
      const runner: ReturnType<typeof newRunner> = newHonestRunner({
        atMoment(now) {
          if (moment++ === struck) strike(now, runner);
        },
      });
      const where = `moment ${struck}: ${name}`;
      // A strike may make `run()` reject. That is allowed here, as the checks below look at what
      // was stored and what is left in memory.
      await runner.run().catch(() => {});
      // A strike that comes before the record is stored leaves none; then just the state of the
      // runtime is checked.
      const [record] = runner.store.runs.values();
      if (record) {
        expect(record.status, where).not.toBe('running');
        expect(runner.completed.at(-1), where).toMatchObject({ id: record.id, status: record.status });
        // A run that did not pass may hold synthesized step results, but none that claims a real
        // judgement.
        const judged = record.stepResults?.filter(({ synthesized }) => !synthesized) ?? [];
        if (record.status !== 'passed') expect(judged, where).toEqual([]);
      }
      expect(runner.runtime.isRunning, where).toBe(false);
      expect(runner.runtime.run, where).toBeNull();
      expect(runner.app.secrets, where).toEqual(new Map());

      // The same runner must still be able to carry out a whole run, which shows that the strike
      // left nothing blocking it.
      runner.script(HONEST_RUN);
      expect((await runner.run()).status, where).toBe('passed');
    }
  },
  // Some two hundred runs
  60_000,
);

test('after a hard kill the record says that it runs, and when its last step began', async () => {
  const runner = newHonestRunner({
    atMoment: () => {
      // A promise that never settles freezes the run at its first moment in step 3. Nothing after
      // it gets to tidy up, just as if the process had been killed.
      if (runner.runtime.run?.currentStep?.index === 3) return new Promise(() => {});
    },
  });
  // Not awaited, because this run never ends; the poll below waits until it has come to step 3.
  void runner.run();
  await expect.poll(() => runner.runtime.run?.currentStep?.index).toBe(3);
  const [record] = runner.store.runs.values();
  expect(record).toMatchObject({ status: 'running', updatedAt: runner.runtime.run?.step(2)?.startedAt });
});

test('two runs do not start at once, and the second one changes nothing', async () => {
  // The key check takes a millisecond, so the second call arrives while the first is still being
  // admitted and no run exists yet.
  const runner = newHonestRunner({
    deps: { llmAccessService: { hasApiKey: () => new Promise(resolve => setTimeout(resolve, 1, true)) } },
  });
  const [first, second] = [runner.run(), runner.run({ runId: 'second' })];
  await Promise.all([first, second]);
  expect(runner.errors.map(({ error }) => error)).toEqual(['Already running']);
  // One record, and a passed one: the refused call neither stored a run of its own nor ended the
  // first.
  expect([...runner.store.runs.values()].map(({ status }) => status)).toEqual(['passed']);
});

test('a run that begins right after a stop is not taken down with the one before', async () => {
  const secondAsks = Promise.withResolvers<void>();
  let second: Promise<unknown> | undefined;
  const runner = newHonestRunner({
    atMoment: async name => {
      if (name === 'model' && second) secondAsks.resolve();
      // Holds the reading of messages until the second run has asked the model, with 100 ms as the
      // limit, so that work of the stopped run can overlap with the new one.
      if (name === 'chat.listMessages') await within(100, secondAsks.promise);
      // `second` is set at the first click, so the clicks of the second run do not stop it in
      // turn.
      if (name !== 'click_at' || second) return;
      // Deliberately not awaited: the next run has to be asked for while this one is still ending.
      void runner.runtime.stop('user_stopped');
      second = runner.run();
      // The first run has already used up part of its answers, and the second needs them from the
      // beginning.
      runner.script(HONEST_RUN);
    },
  });
  await runner.run();
  // `second` is assigned by the hook during the first run, so it can be awaited only after that
  // one.
  await second;
  expect([...runner.store.runs.values()].map(({ status }) => status)).toEqual(['cancelled', 'passed']);
});

test('one Runner serves sessions with ids of their own', async () => {
  // The runner's id differs from the session's, which is `chat`. Requests to the browser and the
  // removal of passwords must go by the session, or they would miss each other.
  const runner = newHonestRunner({ id: 'batch' });
  const record = await runner.run();
  expect(record).toMatchObject({ status: 'passed', sessionId: 'chat' });
  expect(new Set(runner.app.requests.map(({ sessionId }) => sessionId))).toEqual(new Set(['chat']));
  expect(runner.app.secrets).toEqual(new Map());
  expect(record.messages?.at(-1)?.actionName).toBe('run_complete');
});

test('between two plans nothing is left of the first one', async () => {
  const runner = newHonestRunner();
  await runner.run();
  // Stands for a leftover of the first plan. It is looked at again only after the next run, so the
  // test doesn't tell whether the reset or the new run clears it.
  runner.runtime.emailState._emailVerificationExpected = true;
  await runner.runtime.resetForNextPlan();
  expect(runner.runtime.conversationTrace).toEqual([]);
  expect(runner.app.requests).not.toEqual([]);
  runner.script(HONEST_RUN);
  expect((await runner.run()).status).toBe('passed');
  expect(runner.runtime.emailState._emailVerificationExpected).toBe(false);

  // Puts a run in progress without carrying it out. The reset must refuse before it clears
  // anything, since it would take the trace and the passwords from a live run.
  runner.beginRun();
  await expect(runner.runtime.resetForNextPlan()).rejects.toThrow('cannot reset while a run is in progress');
});

test('what the user writes during the last model call is read before the run ends', async () => {
  const runner = newHonestRunner({
    atMoment: async name => {
      const { run } = runner.runtime;
      // Step 4 is the last one, and once it is observed the model's next answer is the report that
      // would end the run.
      const isLast = run?.currentStep?.index === 4 && run.currentStep.isObserved;
      if (name === 'model' && isLast && !hasWritten) {
        hasWritten = true;
        await runner.runtime.sendMessage(runner.store.session, runner.plan, 'Mind the price');
      }
    },
  });
  // Declared after the hook that uses it, which works because the hook is first called by `run()`
  // below.
  let hasWritten = false;
  // The final report is scripted twice: the first must not end the run while a message is unread,
  // so the model is asked once more.
  runner.script([...HONEST_RUN, HONEST_RUN.at(-1)!]);
  expect((await runner.run()).status).toBe('passed');
  expect(JSON.stringify(runner.requests.at(-1)!.prompt)).toContain('Mind the price');
});

test('what the user writes during a run reaches the model once', async () => {
  const runner = newHonestRunner({
    atMoment: name => {
      if (name === 'click_at' && runner.runtime.run?.currentStep?.index === 1) {
        void runner.runtime.sendMessage(runner.store.session, runner.plan, 'Mind the price');
      }
    },
  });
  await runner.run();
  // The last prompt carries the conversation so far, so a message that was added twice would show
  // up twice in it.
  const said = runner.requests
    .at(-1)!
    .prompt.filter(message => JSON.stringify(message).includes('Mind the price'));
  expect(said).toHaveLength(1);
  const stored = runner.store.messages.filter(({ text }) => text === 'Mind the price');
  expect(stored).toMatchObject([{ role: 'user', runId: runner.completed.at(-1)?.id }]);
});
