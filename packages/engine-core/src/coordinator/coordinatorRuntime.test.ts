// The life of a turn, whatever its work is: one at a time, stopped at any moment, and never without an end.
import type { ChatSession, TestingEmailPolicy, TraceEntry } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { READING } from '../accounts/plainReader.fixture.ts';
import type { SessionModels } from '../contracts/coordinator.ts';
import { pause } from '../ground/abort.ts';
import { fakeModel, modelAnswer } from '../llm/fakeModel.fixture.ts';
import type { ModelCallOptions } from '../llm/modelClient.ts';
import { textOf } from '../runtime/runtime.fixture.ts';
import { cardsOf } from './chat/cards.ts';
import { stripPriorTurnActionDetailFromTrace } from './conversation/earlierTurns.ts';
import { runModelLoop } from './conversation/modelLoop.ts';
import { addUserEntry } from './conversation/openConversation.ts';
import {
  type CoordinatorOptions,
  callTool,
  newCoordinator,
  reportIssue,
  say,
  TESTED,
} from './coordinator.fixture.ts';
import type { CoordinatorRuntime } from './coordinatorRuntime.ts';

beforeEach(() => {
  // Silences the console during the tests, and the spy on `console.log` also keeps its calls,
  // which the last test searches for the password.
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});
afterEach(() => void vi.useRealTimers());

/** A turn as the routes make them: the message gets into the conversation, and the model works on it. */
function ask(runtime: CoordinatorRuntime, session: ChatSession, text: string): Promise<void> {
  // Goes straight to `inLine` and not through `sendMessage`, so no guardrail and no answer beside
  // the work comes between: a message that gets stored counts as taken and stops the turn at work.
  return runtime.inLine(session, {
    message: runtime.postUserMessage(text),
    async work(_turn, stored) {
      await stripPriorTurnActionDetailFromTrace(runtime, stored);
      await addUserEntry(runtime, stored, text);
      await runModelLoop(runtime, stored, text);
    },
  });
}

/**
 * Leaves out the first entry of the conversation and all parts without text, so that expected
 * lists can begin with the user's own words. Without a trace the list is empty.
 */
const textsOf = (trace: TraceEntry[] = []) =>
  trace.slice(1).flatMap(({ parts }) => parts.flatMap(part => ('text' in part ? part.text : [])));

function newChat(options?: CoordinatorOptions) {
  const chat = newCoordinator(options);
  const statuses: string[] = [];
  // An idle status is noted by how the turn ended, so a turn that went well reads as `running`,
  // `completed` and one that was stopped as `running`, `user_stopped`.
  chat.runtime.on('session:status-changed', event =>
    statuses.push(event.status === 'idle' ? event.endKind : event.status),
  );
  // Bound to this chat and its session, so that tests can hand it to `map` as it is; the index
  // that `map` passes along is ignored.
  return { ...chat, statuses, ask: (text: string) => ask(chat.runtime, chat.store.session, text) };
}

/** The lead agent sends out one Explorer. */
function start(atMoment?: CoordinatorOptions['atMoment'], explorer?: CoordinatorOptions['explorer']) {
  // Answers only the prompt that begins with `Classify`; for other side questions it returns
  // undefined.
  const question = (prompt: string) => (prompt.startsWith('Classify') ? say('QA_RECORDS') : undefined);
  const chat = newChat({ atMoment, question, explorer });
  const spawn = { type: 'explorer', label: 'Cart', prompt: 'Test the cart on https://shop.test/cart' };
  // Two answers for the lead in this order: the first sends out the Explorer, the second ends the
  // turn.
  chat.script(callTool('spawn_agent', spawn), say('Done.'));
  return chat;
}

/** It finds its way around the shop, and sends out four Explorers at once. */
function startFourAtOnce(atMoment?: CoordinatorOptions['atMoment']) {
  const question = (prompt: string) =>
    prompt.includes('exactly one token') ? say('QA_TASK_BROAD') : undefined;
  const chat = newChat({ atMoment, question, config: { parallelChildren: true } });
  const areas = ['Cart', 'Search', 'Help', 'Contact'].map(name => {
    const url = `https://shop.test/${name.toLowerCase()}`;
    return { name, url, risk: 'high', reason: '', requires_auth: false };
  });
  const initial_plans = areas.map(({ name, url }) => ({ area: name, url, focus: [] }));
  const data = { areas, needs: [], initial_plans };
  chat.script(callTool('present_checkpoint', { type: 'scope', title: 'Scope', data }), say('Done.'));
  return chat;
}

// The first run goes through undisturbed and writes down each moment at which the fixture calls
// back. Then a new chat is begun for the moments from index 1 on, stopped exactly there, and given
// one more turn. A new step that reports a moment is thereby covered without a change here.
test.each([
  ['one agent works', start],
  ['four agents work', startFourAtOnce],
])(
  'a stop at any moment ends the turn within 5 seconds while %s, and what hangs never comes back',
  async (_, begin) => {
    const task = 'Test the cart';
    const moments: string[] = [];
    let mostAtWork = 0;
    // The callback reads `whole`, so it may run only after `begin` has returned; the moments come
    // once the message is sent.
    const whole = begin(name => {
      const { childStates } = whole.runtime.turn;
      const atWork = [...childStates.values()].filter(({ status }) => status === 'running').length;
      mostAtWork = Math.max(mostAtWork, atWork);
      // The label holds the number of running agents too, for instance `explorer beside 3`. With
      // four agents, a label that occurred before is skipped below, while the same step beside
      // another number of agents is tried again.
      moments.push(`${name} beside ${atWork}`);
    });
    await whole.runtime.sendMessage(whole.store.session, task);
    expect(mostAtWork).toBe(begin === start ? 1 : 4);

    // Only now, because the recording run above goes by the real clock.
    vi.useFakeTimers();
    // At the first moment the message is still on its way into the chat.
    for (let index = 1; index < moments.length; index++) {
      // Agents that do the same side by side need one try.
      if (begin !== start && moments.indexOf(moments[index]!) < index) continue;
      const when = `stopped at ${index} (${moments[index]})`;
      // Stands for work that ignores the stop. It stays open until the lead is asked in the next
      // turn, so its result arrives when another turn is under way.
      const hanging = Promise.withResolvers<void>();
      const seen: string[] = [];
      let stopped: Promise<void> | undefined;
      let question: ModelCallOptions | undefined;
      const chat = begin(name => {
        // In the middle of the next turn, the answer comes after all.
        if (stopped && name === 'lead') hanging.resolve();
        // `push` returns the new length, so the moment at index 3 is the one for which it returns
        // 4. All others go on undisturbed.
        if (seen.push(name) !== index + 1) return undefined;
        // If the moment is a model call, its request is the latest one. It is kept to see whether
        // its signal gets aborted.
        if (/^(?:lead|explorer|question)$/.test(name)) question = chat.requests.at(-1);
        // Not awaited here, since this very moment goes on hanging: the stop has to come to its
        // end without it.
        stopped = chat.runtime.stop('user_stopped');
        return hanging.promise;
      });
      const first = chat.runtime.sendMessage(chat.store.session, task);
      // One millisecond beyond the 5 seconds that a stop may take. The clock has to move before
      // the promises are awaited, or the time limits would never run out.
      await vi.advanceTimersByTimeAsync(5001);
      await Promise.all([first, stopped]);
      // A stop can come before any status was sent. Then there is no last status, and the fallback
      // lets that pass.
      expect([chat.runtime.isRunning, chat.statuses.at(-1) ?? 'user_stopped'], when).toEqual([
        false,
        'user_stopped',
      ]);
      // Where no model was being asked, both sides are undefined. Otherwise the signal must be
      // aborted.
      expect(question?.abortSignal?.aborted, when).toBe(question && true);
      const atTheEnd = seen.length;
      // Ten more minutes show that the turn left nothing behind: no timer is still set, and no
      // further moment was reached.
      await vi.advanceTimersByTimeAsync(600_000);
      expect([vi.getTimerCount(), seen.slice(atTheEnd)], when).toEqual([0, []]);

      // During this turn the hanging work gets its result after all. The last two texts must still
      // be the new question and its answer.
      chat.script(say('The cart is empty.'));
      await chat.ask('And in the cart?');
      expect(chat.statuses.at(-1), when).toBe('completed');
      expect(textsOf(chat.store.session.conversationTrace).slice(-2), when).toEqual([
        'And in the cart?',
        'The cart is empty.',
      ]);
    }
  },
);

test('whatever fails, the user reads of it or the turn goes on without it, and the next one works', async () => {
  const moments: string[] = [];
  const whole = start(name => moments.push(name));
  await whole.runtime.sendMessage(whole.store.session, 'Test the cart');

  vi.useFakeTimers();
  // Begins at 1 as well, because at moment 0 the message is not in the chat yet.
  for (let index = 1; index < moments.length; index++) {
    const when = `failed at ${index} (${moments[index]})`;
    let count = 0;
    const { runtime, store, statuses, script, ask } = start(() => {
      // Fails just once, at the moment with this index; a second try of the same step gets
      // through.
      if (count++ === index) throw new Error('The disk is full');
    });
    const turn = runtime.sendMessage(store.session, 'Test the cart');
    // Lets ten minutes pass before the turn is awaited, so that waiting between tries, if there is
    // any, is over by then.
    await vi.advanceTimersByTimeAsync(600_000);
    await turn;
    const words = [store.messages.at(-1)?.text, store.messages.at(-1)?.actionName];
    const [end] = statuses.slice(-1);
    // There are two good ends. Either the turn got over the failure and its last message is a
    // checkpoint card, or that message tells of the error and how to go on.
    expect(words, when).toContain(
      end === 'completed'
        ? 'present_checkpoint'
        : 'An error occurred: The disk is full. Reply "continue" to retry.',
    );

    script(say('The cart is empty.'));
    await ask('And in the cart?');
    expect([statuses.at(-1), store.messages.at(-1)?.text], when).toEqual(['completed', 'The cart is empty.']);
  }
});

test('three messages at once all stand in chat and conversation, and the last one is carried out', async () => {
  let isFirst = true;
  const { runtime, store, statuses, requests, ask } = newChat({
    atMoment(name) {
      // The store may be done with the others before it.
      const isLate = name === 'chat.addMessage' && isFirst;
      // Only the first message is held up, by 20 ms, so the two after it can be stored before it.
      if (isLate) isFirst = false;
      return isLate ? pause(20) : undefined;
    },
  });
  const interrupted: string[] = [];
  runtime.on('session:interrupt-requested', ({ reason }) => interrupted.push(reason));
  await Promise.all(['Test the cart', 'as a guest', 'with two products'].map(ask));
  const texts = ['Test the cart', 'as a guest', 'with two products'];
  const sent = store.messages.filter(({ role }) => role === 'user');
  // The order of storing may differ, so the messages are sorted by time. `postUserMessage` gives
  // each a time of its own: three within the same millisecond t get t, t + 1 and t + 2.
  expect(sent.toSorted((one, other) => one.timestamp - other.timestamp).map(({ text }) => text)).toEqual(
    texts,
  );
  expect(textsOf(store.session.conversationTrace)).toEqual([...texts, 'Nothing more to do.']);
  // One run and one model request for all three. Nobody was interrupted, because no turn was
  // running yet when the later ones came.
  expect([statuses, requests.length, interrupted]).toEqual([['running', 'completed'], 1, []]);
});

test('a message that does not get into the chat takes no turn from the one before it', async () => {
  let later: Promise<unknown> | undefined;
  let posted = 0;
  const { store, ask } = newChat({
    atMoment(name) {
      // The third message to be stored is `please`, after `Test the cart` and `No, the search`.
      if (name === 'chat.addMessage' && ++posted === 3) throw new Error('The disk is full');
      if (name !== 'lead' || later) return undefined;
      later = Promise.all(['No, the search', 'please'].map(ask));
      // The first turn never ends by itself, so `ask` below returns only because `No, the search`
      // stops it. `later` is set by then, and the next call of the lead goes through.
      return new Promise(() => {});
    },
  });
  await ask('Test the cart');
  await later;
  // `No, the search` is answered although `please` came after it: a lost message neither stops a
  // turn nor enters the conversation.
  expect(textsOf(store.session.conversationTrace)).toEqual([
    expect.stringContaining('Test the cart'),
    'No, the search',
    'Nothing more to do.',
  ]);
});

test('a message stops the turn at work, and a stop also drops the one that waits', async () => {
  let isStopWanted = false;
  const { runtime, store, statuses, ask } = newChat({
    async atMoment(name) {
      // Only the lead of the first turn hangs, while `running` is the one status so far. In the
      // turn after it there are three, and the call goes through.
      if (name !== 'lead' || statuses.length > 1) return;
      second = ask('No, the checkout');
      if (isStopWanted) void runtime.stop('user_stopped');
      await new Promise(() => {});
    },
  });
  let second: Promise<void> | undefined;
  // The chat notes how a turn ended, unless the user had written on by then.
  const order: unknown[] = [];
  runtime.on('message:added', ({ message }) => order.push(message.text));
  runtime.on('session:interrupt-requested', ({ reason }) => order.push(reason));
  runtime.on('session:status-changed', ({ status }) => order.push(status));
  await ask('Test the cart');
  await second;
  expect(statuses).toEqual(['running', 'user_stopped', 'running', 'completed']);
  // The first two entries are the first message and the start of its turn. Then the new message is
  // in the chat before the interruption is told, and no note about the stopped turn comes between.
  expect(order.slice(2, 6)).toEqual(['No, the checkout', 'user-followup', 'idle', 'running']);

  // Emptied and not replaced, since the listener in `newChat` goes on writing to this same array.
  statuses.length = 0;
  isStopWanted = true;
  await ask('Test the login');
  await second;
  // No second `running`: the stop came while `No, the checkout` was waiting, so it got no turn. It
  // still stands in the chat.
  expect(statuses).toEqual(['running', 'user_stopped']);
  expect(store.messages.at(-1)?.text).toBe('No, the checkout');
});

test('a failure is told in words, and the next turn finds the task as it was', async () => {
  const task = 'Test the cart with two products, but never place an order';
  const { store, statuses, ask, script, requests } = newChat({
    atMoment(name) {
      // Fails as long as the first turn lasts, also if the model is asked again. By the second
      // turn there are three statuses.
      if (name === 'lead' && statuses.length < 2) throw new Error('Incorrect API key provided: sk-x');
    },
  });
  await ask(task);
  expect(statuses).toEqual(['running', 'error']);
  expect(store.messages.at(-1)?.text).toBe(
    'An error occurred: Test does not accept the API key. Please enter another one in Settings. Reply "continue" to retry.',
  );

  script(say('Done.'));
  await ask('continue');
  expect(JSON.stringify(requests.at(-1)?.prompt)).toContain(task);
  await ask('Now the login');
  // Looks for a text that is exactly the task. After `continue` it was still in the prompt; a
  // message with a new task no longer finds it there as its own text.
  expect(textsOf(store.session.conversationTrace)).not.toContain(task);
});

test('after a crash, the next turn knows the task, what was under way and what was found', async () => {
  const reached = Promise.withResolvers<void>();
  const chat = start(
    name => {
      // Hangs at the first call of the Explorer after an issue was stored, so the crash comes with
      // a finding saved and the agent still at work.
      if (name !== 'explorer' || chat.store.issues.size === 0) return undefined;
      reached.resolve();
      return new Promise(() => {});
    },
    () => [TESTED[0]!, reportIssue],
  );
  // Never awaited, because this turn does not end.
  void chat.runtime.sendMessage(chat.store.session, 'Test the cart with two teas');
  await reached.promise;

  const next = chat.restart({ question: () => say('QA_TASK_CONTINUATION') });
  next.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Go on' }), say('Done.'));
  await next.runtime.sendMessage(next.session, 'continue');
  // Only the lead is offered `spawn_agent`, which tells its requests from the side questions.
  const [first] = next.requests.filter(({ tools }) => tools?.some(({ name }) => name === 'spawn_agent'));
  // In JSON a line break is written as an escape, so `.*` reaches across the whole prompt. The
  // task has to come before the finding.
  expect(JSON.stringify(first?.prompt)).toMatch(/Test the cart with two teas.*The total is wrong/);
  expect(cardsOf(next.store.messages, 'findings')).toMatchObject([
    {
      data: {
        verdict: { recommendation: 'do_not_ship' },
        reported_issues: [{ title: 'The total is wrong' }],
      },
    },
  ]);
  // The agent from before the crash is still known, and the new one gets the next number and not
  // the same one.
  expect([...next.runtime.turn.childStates.keys()]).toEqual(['child-1', 'child-2']);
});

test('each turn begins with the models that the user has chosen by then', async () => {
  const asked: string[] = [];
  const modelNamed = (name: string) =>
    fakeModel(async ({ prompt }) => {
      // Prompts that begin with `READING` get an empty answer and are not noted, so `asked` holds
      // just the calls of the conversation.
      if (textOf(prompt).startsWith(READING)) return modelAnswer(callTool('return_answer', { secrets: [] }));
      asked.push(name);
      return modelAnswer(say('Hello.'));
    });
  // One choice for each turn. The first names a model of its own for the lead, the second does
  // not, so the lead falls back to `model`. The third turn finds none left and fails.
  const choices: SessionModels[] = [
    { model: modelNamed('small'), coordinatorModel: modelNamed('large') },
    { model: modelNamed('other') },
  ];
  const { ask, store } = newChat({
    deps: {
      async selectSessionModels() {
        const models = choices.shift();
        if (!models) throw new Error('No API key is set');
        return models;
      },
    },
  });
  for (const text of ['Hi', 'Hello', 'Hey']) await ask(text);
  expect(asked).toEqual(['large', 'other']);
  expect(store.messages.at(-1)?.text).toBe(
    'An error occurred: No API key is set. Reply "continue" to retry.',
  );
});

test('an address that the user gives for sign-ups replaces the one of the inbox', async () => {
  const testingEmailPolicy = { enabled: true, canonicalEmail: 'a@in.test' } as TestingEmailPolicy;
  const { runtime, store } = newChat({ config: { testingEmailPolicy } });
  await runtime.setUserProvidedTestEmail('no address');
  expect(store.session.config).toMatchObject({ testingEmailPolicy });
  await runtime.setUserProvidedTestEmail(' Anna@Shop.test ');
  expect(store.session.config).toMatchObject({
    userProvidedTestEmail: 'anna@shop.test',
    testingEmailPolicy: undefined,
  });
});

test('an account that could not be stored is stored later, and used by its name until then', async () => {
  let isFull = true;
  const { runtime, store } = start(name => {
    if (name === 'secrets.upsertProjectCredential' && isFull) throw new Error('The disk is full');
  });
  const typed = 'Test the cart, login anna@shop.test/hunter2!x';
  const told = () => runtime.turn.messages.find(({ role }) => role === 'user')?.text;
  await runtime.sendMessage(store.session, typed);
  // The store still refuses in this second turn, so the account has to outlast the turn in which
  // it was typed.
  await runtime.sendMessage(store.session, 'And the search');
  expect(JSON.stringify([runtime.conversationTrace, runtime.turn.messages])).not.toContain('hunter2');
  // `baseDeps` also knows the accounts that are held in memory, so the password is found although
  // the store does not have it.
  const known = await runtime.baseDeps.secretsService?.getProjectCredentialSecret?.('p1', 'anna@shop.test');
  expect(known).toBe('hunter2!x');
  isFull = false;
  await runtime.sendMessage(store.session, 'And the orders');
  expect(store.credentials.get('anna@shop.test')).toEqual({ secret: 'hunter2!x' });
  // The model reads the name of the account in place of the password, also in a later turn whose
  // own message has no login.
  expect(told()).toContain('[project credential "anna@shop.test"]');
});

test('a password that the user types stands in the chat and among the accounts, and nowhere else', async () => {
  const { runtime, store, sinkEvents, requests } = start();
  const text = 'Test the cart, login anna@shop.test/hunter2!x';
  await runtime.sendMessage(store.session, text);
  expect(store.credentials.get('anna@shop.test')).toEqual({ secret: 'hunter2!x' });
  const [typed, ...messages] = store.messages;
  expect(typed?.text).toBe(text);
  const { journal, session } = store;
  // Makes sure that the journal has an entry at all, or the search in it would prove nothing.
  expect(journal).toHaveLength(1);
  const elsewhere = {
    messages,
    journal,
    session,
    sinkEvents,
    requests,
    log: vi.mocked(console.log).mock.calls,
  };
  // The name of the place goes along, so that a failure tells where the password turned up.
  for (const [name, told] of Object.entries(elsewhere))
    expect(JSON.stringify(told), name).not.toContain('hunter2');
});
