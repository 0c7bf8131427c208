/*
 * Plays a plan's runs and the user's messages after them against one store, and checks what a
 * later run gets to know. A run blocks with a question, the user answers in its chat, and a new
 * runner with its own chat starts the plan again. Answers should reach the later prompts, while
 * passwords turn into project accounts of which models read the names alone. What is compared are
 * prompts, chat messages, run records and diagnostics, since a password could show in each of
 * them.
 */
import { expect, test } from 'vitest';
import { callTool, HONEST_RUN, newRunner, type RunnerOptions, StoredWorld, say } from '../runner.fixture.ts';

/**
 * Scripted as the model's only turn, this ends the run as blocked and leaves `question` open for
 * the user's next message.
 */
const ask = (question: string) =>
  callTool('exploration_blocked', {
    stepIndex: 1,
    attempted: 'Sign in',
    obstacle: 'The app wants a code.',
    question,
  });

/** Each run of a plan has a session of its own, as the screens make it. */
function newPlanPage(options: RunnerOptions = {}) {
  // Shared by all chats of the page, while each `open()` makes a runner of its own. What a later
  // run knows of an earlier one has thus come through the store.
  const store = new StoredWorld();
  let chats = 0;
  const open = () => {
    const id = `chat-${++chats}`;
    const session = { ...store.session, id };
    const runner = newRunner({
      store,
      id,
      // Requests that offer no tools are answered with "edit". The options are spread after it, so
      // a test can put its own `question` in its place.
      question: ({ tools }) => (tools?.length ? undefined : say('edit')),
      ...options,
    });
    const messages = () => store.messages.filter(({ sessionId }) => sessionId === id);
    return {
      ...runner,
      messages,
      // Read from the store at each call and for this chat alone, so it also shows messages that a
      // run copied into it.
      words: () => messages().map(({ text }) => text),
      run: () => runner.runtime.startRun(session, runner.plan),
      send: (text: string) => runner.runtime.sendMessage(session, runner.plan, text),
      // The last request only. It has to be read before the runner makes another one.
      told: () => JSON.stringify(runner.requests.at(-1)?.prompt),
    };
  };
  return { open, store };
}

test('what the user answers to a blocked run is known to every later one, and stands in its chat', async () => {
  const { open } = newPlanPage();
  const first = open();
  first.script([ask('Which code came by SMS?')]);
  await first.run();
  expect(first.completed.at(-1)?.status).toBe('blocked');
  first.script([say('The next run will know it.')]);
  await first.send('It is 839201');
  expect(first.told()).toContain('Which code came by SMS?');
  // The user has answered, so the model must be free to reply in words and not be held to one
  // tool.
  expect(first.requests.at(-1)?.toolChoice?.type).not.toBe('tool');

  // Two later runs, to show that the first one does not use the answer up.
  for (const later of [open(), open()]) {
    later.script(HONEST_RUN);
    await later.run();
    expect(later.told()).toMatch(/Which code came by SMS\?.*It is 839201/);
    // Question and answer stand before the opening message because the start takes earlier answers
    // along before it posts that one.
    expect(later.words().slice(0, 3)).toEqual(['Which code came by SMS?', 'It is 839201', 'Run test plan']);
    const [record] = later.completed.slice(-1);
    expect(record?.status).toBe('passed');
    // The model may know the code, but neither the run's record nor the diagnostics may repeat it.
    expect(JSON.stringify([record, later.sinkEvents])).not.toContain('839201');
  }
  expect(JSON.stringify(first.sinkEvents)).not.toContain('839201');
});

test('whose login it is that a phone shows is asked by one run, and known to every later one', async () => {
  const login = 'the login behind "Get started" in com.shop';
  const { open, store } = newPlanPage({
    // Only the request that lists the login as place 1 gets a tool call, which assigns that place
    // to `work`. Any other gets "edit", as by default.
    question: ({ prompt, tools: [tool] = [] }) =>
      JSON.stringify(prompt).includes('Place 1: the login')
        ? callTool(tool!.name, { work: [1] })
        : say('edit'),
  });
  const first = open();
  first.script([ask(`Is ${login} the app's own?`)]);
  await first.run();
  first.script([say('The next run will know it.')]);
  await first.send('Yes');
  const next = open();
  next.script(HONEST_RUN);
  await next.run();
  // The second `open()` of this page, so its chat is "chat-2". The id has to match the chat of
  // `next`, as the answer is looked up from there.
  const { secretHosts } = await next.runtime.readUserPlaces({ ...store.session, id: 'chat-2' });
  expect(secretHosts).toContain(login);
});

test('a password goes to the accounts of the project, and the next run reads its name', async () => {
  const { open, store } = newPlanPage();
  const first = open();
  first.script([ask('Which account may I use?')]);
  await first.run();
  first.script([say('Good.')]);
  await first.send('Take anna@shop.test / hunter22');
  // Stored under the name that was written beside it, in the clear, since a run has to type it.
  expect(store.credentials.get('anna@shop.test')?.secret).toBe('hunter22');
  expect(first.told()).not.toContain('hunter22');
  const next = open();
  next.script(HONEST_RUN);
  await next.run();
  expect(next.told()).toContain('Take anna@shop.test / [project credential');
  // The chat of `next` is checked too, because the answer is copied into it and must arrive there
  // without its password.
  expect(JSON.stringify([next.requests, next.completed, next.messages()])).not.toContain('hunter22');
});

// In the first row the answer is a bare password, and only the question says that it is anna's. In
// the second, one message holds two accounts, each with its own name.
test.each([
  ['What is the password for anna?', 'kettle', ['anna']],
  [
    'Which accounts may I use?',
    'anna / kettle, and for the admin: chief@shop.test / kessel',
    ['anna', 'chief@shop.test'],
  ],
])('%s %s: every password goes to the accounts, and no model reads one', async (question, answer, names) => {
  const { open, store } = newPlanPage();
  const first = open();
  first.script([ask(question)]);
  await first.run();
  // One reply for each of the two messages below.
  first.script([say('Good.'), say('Yes.')]);
  await first.send(answer);
  await first.send('Is bob@shop.test / bagger right, too?');
  // A map keeps the order of insertion, so bob, told in the second message, comes last.
  expect([...store.credentials.keys()]).toEqual([...names, 'bob@shop.test']);
  const next = open();
  next.script(HONEST_RUN);
  await next.run();
  const told = JSON.stringify([first.requests, next.requests, next.completed, first.sinkEvents]);
  // Shows that the accounts were told at all; without it, the next check would also pass on
  // prompts that left the answer out.
  expect(told).toContain('[project credential');
  expect(told).not.toMatch(/kettle|kessel|bagger/);
});

test('whoever starts the next run before a model has read the answer has told the password to no other one', async () => {
  // Assigned later, because the runner it stops does not exist yet when the options are written.
  let stop: (() => Promise<void>) | undefined;
  const { open, store } = newPlanPage({ atMoment: name => name === 'reading' && stop?.() });
  const first = open();
  first.script([ask('What is the password for anna?')]);
  await first.run();
  // Set only after the first run, so that the stop falls into the reading of "kettle" and not into
  // anything before it.
  stop = () => first.runtime.stop('user_stopped');
  await first.send('kettle');
  // The reading was cut off, so nothing has been kept as an account yet.
  expect(store.credentials.size).toBe(0);
  // The later runners share the same `atMoment`, and their readings have to get through.
  stop = undefined;
  for (const next of [open(), open()]) {
    next.script(HONEST_RUN);
    await next.run();
    expect(next.told()).toContain('[project credential');
    expect(JSON.stringify([next.requests, next.completed, next.messages(), next.sinkEvents])).not.toContain(
      'kettle',
    );
  }
  // The next run made up for the reading and found the owner in the question. Two runs later there
  // is still just one account.
  expect([...store.credentials]).toEqual([['anna', { secret: 'kettle' }]]);
});

test('an answer that no model can read keeps no other one from the next run', async () => {
  let isAway = false;
  // All runners of the page share this, so the model is still away when the next run tries to read
  // the answer.
  const { open } = newPlanPage({
    atMoment: name => {
      if (name === 'reading' && isAway) throw new Error('Overloaded');
    },
  });
  const first = open();
  first.script([ask('Which lamp is meant, and who buys it?')]);
  await first.run();
  first.script([say('Good.')]);
  await first.send('The brass one');
  isAway = true;
  await first.send('anna / kettle buys it');
  const next = open();
  next.script(HONEST_RUN);
  await next.run();
  // The first answer was read in time and gets through, though the one after it could not be.
  expect(next.told()).toContain('The brass one');
  expect(next.told()).not.toContain('kettle');
});

test('a password that only the sense of the sentence tells is one for the next run, too', async () => {
  // The reader names the owner by a mark instead of a name; the stored account below shows that it
  // is resolved to "kasse3" from the message.
  const secrets = [{ secret: 'Gartenzaun', is: 'password', whose: '⟨1⟩' }];
  const { open, store } = newPlanPage({ words: (_prompt, tool) => callTool(tool, { secrets }) });
  const first = open();
  first.script([ask('How do I get in?')]);
  await first.run();
  first.script([say('Good.')]);
  await first.send('Zugang: kasse3, Geheimnis ist Gartenzaun');
  expect([...store.credentials]).toEqual([['kasse3', { secret: 'Gartenzaun' }]]);
  const next = open();
  next.script(HONEST_RUN);
  await next.run();
  expect(next.told()).toContain('Geheimnis ist [project credential');
  const told = [first.requests, first.sinkEvents, next.requests, next.completed, next.messages()];
  expect(JSON.stringify(told)).not.toContain('Gartenzaun');
});

// The reader finds no secret here, so the quoted word must not be taken for one, however often the
// answer is carried on.
test('words that only look like a password reach every later run', async () => {
  const { open } = newPlanPage({ words: (_prompt, tool) => callTool(tool, { secrets: [] }) });
  const first = open();
  first.script([ask('What if nobody knows it?')]);
  await first.run();
  first.script([say('Good.')]);
  await first.send('Click the password "forgotten" link');
  for (const next of [open(), open(), open()]) {
    next.script(HONEST_RUN);
    await next.run();
    // Index 0 is the question and index 2 the opening message. The answer between them has to be
    // word for word what the user wrote.
    expect(next.words()[1]).toBe('Click the password "forgotten" link');
  }
});

// The run passes without a question, so the message has nothing to answer and is not carried into
// the next chat. Its password becomes an account all the same.
test('what is said about a run that asked nothing is no answer, and its password an account', async () => {
  const { open, store } = newPlanPage();
  const first = open();
  first.script(HONEST_RUN);
  await first.run();
  await first.send('The lamp is nice. Type anna@shop.test / hunter22 in step 1');
  expect(first.told()).toContain('[project credential');
  expect(first.told()).not.toContain('hunter22');
  expect(store.credentials.size).toBe(1);
  const next = open();
  next.script(HONEST_RUN);
  await next.run();
  expect(next.told()).not.toContain('The lamp is nice');
  // Nothing stands before the opening message, unlike after a blocked run.
  expect(next.words()[0]).toBe('Run test plan');
});
