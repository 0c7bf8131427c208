/*
 * Plays whole talks with scripted model answers and checks what is left in the chat, the plans,
 * the credentials and the models' requests. `newTalk` builds a runner with two accounts, a test
 * lays out the answers with `script`, and `send` then plays one message through. Hooks steer the
 * rest: `atMoment` writes, waits, stops or throws at a named point, and `words` plays the model
 * that finds passwords. Several tests turn the requests into one string to show that a password is
 * missing there while its sentence is present.
 */
import type { PlanStep } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { IAuthorship } from '../../contracts/services.ts';
import { newAttachment, storageOf } from '../../runtime/attachments.fixture.ts';
import { callTool, HONEST_RUN, LAMP_STEPS, newRunner, type RunnerOptions, say } from '../runner.fixture.ts';

const SIGN_IN: PlanStep = { type: 'setup', text: 'Sign in', authRole: 'login', credentialRole: 'admin' };
/**
 * The sign-in is step 1, so the lamp steps begin at 2, the step that `change` rewords.
 */
const STEPS = [SIGN_IN, ...LAMP_STEPS];
const reworded = { type: 'action', text: 'Click "Copper lamp"' };
const change = callTool('propose_update', {
  reason: 'As you wish',
  stepIndex: 2,
  action: 'update',
  newStep: reworded,
});

/**
 * Given options come last and replace the defaults. A test that brings its own `question`
 * therefore has to answer the intent itself.
 */
function newTalk(intent: 'edit' | 'explore', options: RunnerOptions = {}) {
  const runner = newRunner({ steps: STEPS, question: () => say(intent), ...options });
  const { runtime, store, plan } = runner;
  // One name is in lower case and one has a capital, so a test can tell whether the stored
  // spelling comes back.
  for (const name of ['admin', 'Member'])
    store.credentials.set(name, { secret: 'hunter22', login: `${name}@shop.test` });
  return {
    ...runner,
    // Passes the plan as it was at the start. Tests with files or a changed plan call
    // `sendMessage` themselves.
    send: (text: string) => runtime.sendMessage(store.session, plan, text),
    lastMessage: () => store.messages.at(-1),
    // Requests without tools are not counted: `toolsOf(0)` is the first request that offered any.
    toolsOf: (request: number) =>
      runner.requests.filter(({ tools }) => tools?.length)[request]?.tools?.map(({ name }) => name),
  };
}

test('a change that the request spells out is proposed without a browser', async () => {
  const { send, script, lastMessage, toolsOf, app } = newTalk('edit');
  script([change]);
  await send('It is the copper lamp in step 2');
  // The exact list matters: a single browser tool among them would fail here, as would any request
  // to the app below.
  expect(toolsOf(0)).toEqual(['propose_update', 'run_with_credential_role']);
  expect(lastMessage()).toMatchObject({ actionName: 'propose_update', actionArgs: { newStep: reworded } });
  expect(app.requests).toEqual([]);
});

test('what a model leaves out as null is no part of its proposal', async () => {
  const { send, script, lastMessage } = newTalk('edit');
  // Null turns up on two levels: in these fields of the new step and, below, as `updates` beside
  // it.
  const left = { criteria: null, files: null, authRole: null, credentialRole: null };
  const newStep = { ...reworded, ...left };
  script([
    callTool('propose_update', { reason: 'So', stepIndex: 2, action: 'update', updates: null, newStep }),
  ]);
  await send('It is the copper lamp in step 2');
  // `toEqual` fails on any null that is left over, which `toMatchObject` would let pass.
  // `stepTexts` and the empty `fileAssets` are not from the model: they are added on the way.
  expect(lastMessage()?.actionArgs).toEqual({
    ...{ reason: 'So', stepIndex: 2, action: 'update', stepTexts: STEPS.map(({ text }) => text) },
    newStep: { ...reworded, fileAssets: [] },
  });
});

test('who words an upload anew says what it uploads, of the files that the plan and the user have', async () => {
  const file = newAttachment('lamp.csv', 'copper', { localPath: 'chat/lamp.csv' });
  const fileAssets = [{ storedPath: 'chat/old.csv', originalName: 'old.csv' }];
  const talk = newTalk('edit', {
    steps: [SIGN_IN, { type: 'action', text: 'Import the list', fileAssets }],
    deps: { attachmentStorageService: storageOf(file) },
  });
  // `told` is what the model says about files: nothing at first, then a name that nobody has, then
  // the right one with a capital.
  const uploading = (told: object) =>
    callTool('propose_update', {
      ...{ reason: 'As you wish', stepIndex: 2, action: 'update' },
      newStep: { type: 'action', text: 'Import the lamps', ...told },
    });
  // The first message uses one answer, the second three and the third one. Both faulty proposals
  // go back to the model within the second message, so the user sees just the question that
  // follows them.
  talk.script([
    say('In which step?'),
    uploading({}),
    uploading({ files: ['lamps.csv'] }),
    say('I have no lamps.csv. Do you mean lamp.csv?'),
    uploading({ files: ['Lamp.csv'] }),
  ]);
  // The file comes with this message alone and still has to be found two messages later.
  await talk.runtime.sendMessage(talk.store.session, talk.plan, 'Use this one from now on', [file]);
  await talk.send('In the second');
  expect(talk.lastMessage()).toMatchObject({ text: expect.stringContaining('Do you mean lamp.csv?') });
  await talk.send('Yes');
  // `JSON.stringify` puts a backslash before quotes. Without the backslashes the sentences below
  // can be searched for as they are written.
  const told = JSON.stringify(talk.runtime.conversationTrace).replaceAll('\\', '');
  expect(told).toContain('So far "old.csv" were uploaded');
  expect(told).toContain('There is no file "lamps.csv" here');
  expect(talk.lastMessage()).toMatchObject({
    actionName: 'propose_update',
    actionArgs: { newStep: { fileAssets: [{ originalName: 'lamp.csv', storedPath: 'chat/lamp.csv' }] } },
  });
});

test('a screenshot that comes with a question is uploaded by no later run', async () => {
  const file = newAttachment('Screenshot.png', 'red', { localPath: 'chat/Screenshot.png' });
  const upload: PlanStep = { type: 'action', text: 'Upload a PDF into CV' };
  const talk = newTalk('explore', { steps: [upload], deps: { attachmentStorageService: storageOf(file) } });
  talk.script([say('The server was down.')]);
  // The plan has to be in the store, or a change that the talk saves there could not be seen.
  talk.store.plans.set(talk.plan.id, talk.plan);
  await talk.runtime.sendMessage(talk.store.session, talk.plan, 'Why does it look like this?', [file]);
  // The step asks for a file and one has just arrived, yet the saved step must not have gained any
  // `fileAssets`.
  expect(talk.store.plans.get(talk.plan.id)?.steps).toEqual([upload]);
});

test('the next run signs in where the user has said so, and no model reads the password beside the address', async () => {
  // Both runners share this list through `authorship`. What the first one notes is what the second
  // one finds.
  const noted: string[] = [];
  const authorship: IAuthorship = {
    isShared: async () => false,
    ownAddress: async () => 'https://shop.test',
    writtenAmong: async (_projectId, texts) => texts.filter(text => noted.includes(text)),
    noteWritten: async (_projectId, texts) => void noted.push(...texts),
  };
  const talk = newTalk('explore', {
    steps: [{ type: 'action', text: 'Sign in on https://keys.test' }],
    deps: { authorship },
    // Two kinds of questions arrive here. One lists places and is answered through its tool with
    // the first of them, the other asks for the intent.
    question: ({ prompt, tools: [tool] = [] }) =>
      JSON.stringify(prompt).includes('Place 1: keys.test')
        ? callTool(tool!.name, { work: [1] })
        : say('explore'),
  });
  const { store, plan, requests } = talk;
  store.plans.set(plan.id, plan);
  // It shares the store and the authorship but has an id of its own, so it knows nothing of the
  // talk except what was kept.
  const next = newRunner({ store, id: 'next', deps: { authorship } });
  const placesOfNext = async () =>
    (await next.runtime.readUserPlaces({ ...store.session, id: 'next' })).secretHosts;
  // The plan's step names the other host already, but as long as the user has not written it, that
  // does not count.
  expect(await placesOfNext()).toEqual(['shop.test']);
  talk.script([say('The next run will.')]);
  await talk.send('The app signs in at https://keys.test, as dana@shop.test / kettle77. Does kettle77 work?');
  // Polled, because the note need not be there as soon as `send` is done.
  await expect.poll(placesOfNext).toEqual(['shop.test', 'keys.test']);
  expect(JSON.stringify(requests)).not.toContain('kettle77');
});

test('a model without a change may say so, and one that insists has said it in its reason', async () => {
  const { send, script, runtime, lastMessage, requests } = newTalk('edit');
  const nothing = callTool('propose_update', {
    reason: 'Step 9 is right already',
    stepIndex: 9,
    action: 'remove',
  });
  // The same refused proposal twice: after the first, the model is free to answer in words. It
  // insists, and its reason becomes the answer.
  script([nothing, nothing]);
  await send('Make step 9 right');
  expect(lastMessage()).toMatchObject({ role: 'model', text: 'Step 9 is right already' });
  const choices = requests.map(({ toolChoice }) => toolChoice?.type).filter(Boolean);
  // Just the last two choices count, as other requests of the talk may have made theirs before.
  expect(choices.slice(-2)).toEqual(['tool', 'auto']);
  expect(runtime.isRunning).toBe(false);
});

test('another account for one run leaves the plan alone', async () => {
  const { send, script, lastMessage, toolsOf } = newTalk('explore');
  // Blanks and capitals differ from the stored name on purpose. The message below has to carry
  // "Member".
  script([callTool('run_with_credential_role', { stepIndex: 1, role: ' MEMBER ' })]);
  await send('Run it once as member');
  expect(toolsOf(0)).toContain('run_with_credential_role');
  expect(lastMessage()).toMatchObject({
    actionName: 'run_with_credential_role',
    actionArgs: { stepIndex: 1, role: 'Member', temporary: true },
  });
  // "Use … once" sounds like a wish for one run, but no account is spoken of. So an answer in
  // plain words has to stand.
  script([say('The voucher can be used once.')]);
  await send('Use the voucher once and tell me what happens');
  expect(lastMessage()).toMatchObject({ text: 'The voucher can be used once.' });
});

test('with several sign-ins the model may ask which one is meant', async () => {
  const { send, script, lastMessage } = newTalk('edit', { steps: [SIGN_IN, ...LAMP_STEPS, SIGN_IN] });
  // `answered` counts the requests so far. If the question were not accepted as an answer, a
  // second request would bring "Never asked" and fail the test.
  script((_request, answered) => say(answered === 0 ? 'Which of the two sign-ins?' : 'Never asked'));
  await send('Sign in as member from now on');
  expect(lastMessage()).toMatchObject({ text: 'Which of the two sign-ins?' });
});

test('each message finds the plan as it is by then, the app, and no tool of a run', async () => {
  const { send, script, runtime, store, plan, requests, toolsOf, app } = newTalk('explore');
  script([say('It begins with a sign-in.'), say('Now with the lamp.')]);
  await send('What does the plan do first?');
  // The same plan without its sign-in, given with the message. The earlier talk goes on, but the
  // old step list must be gone from the prompt.
  await runtime.sendMessage(store.session, { ...plan, steps: LAMP_STEPS }, 'And now?', []);
  const [first, second] = requests
    .filter(({ tools }) => tools?.length)
    .map(({ prompt }) => JSON.stringify(prompt));
  expect(first).toContain('1. [SETUP] Sign in');
  expect(second).not.toContain('1. [SETUP] Sign in');
  // What was said before is kept, though the plan has been replaced.
  expect(second).toContain('What does the plan do first?');
  expect(second).not.toContain('hunter22');
  expect(toolsOf(0)).toEqual(expect.arrayContaining(['click_at', 'run_with_credential_role']));
  expect(toolsOf(0)).not.toContain('run_complete');
  // Unlike an edit, this talk opens the app. The check below shows that no secret stays behind in
  // it.
  expect(app.requests.length).toBeGreaterThan(0);
  expect(app.secrets.size).toBe(0);
});

test('"run" runs the plan; what is written meanwhile reaches its model and nobody after it', async () => {
  let hasWritten = false;
  const talk = newTalk('explore', {
    steps: LAMP_STEPS,
    // The flag is set before sending, so a later click does not write again. `send` may be awaited
    // here because a message to a running plan does not wait for the run's end. Otherwise each
    // would wait for the other.
    atMoment: async name => {
      if (name !== 'click_at' || hasWritten) return;
      hasWritten = true;
      await talk.send('Mind the price');
    },
  });
  const { send, script, store, completed, runtime, requests } = talk;
  script(HONEST_RUN);
  // Blanks and capitals around the command do not matter.
  await send(' RUN ');
  expect(completed.at(-1)?.status).toBe('passed');
  expect(JSON.stringify(requests.at(-1)?.prompt)).toContain('Mind the price');
  // The message passes through the chat and the run, but is stored once.
  expect(store.messages.filter(({ text }) => text === 'Mind the price')).toHaveLength(1);
  // `hasWritten` stays true, so nobody writes during the second run. If the words turned up there,
  // they would be left over from the first.
  await runtime.resetForNextPlan();
  script(HONEST_RUN);
  await send('run');
  expect(JSON.stringify(requests.at(-1)?.prompt)).not.toContain('Mind the price');
});

test('what the user writes while the last answer is on its way is answered, too', async () => {
  let asked = 0;
  const talk = newTalk('explore', {
    atMoment: async name => {
      // Writes at the first call of a model and not again. Otherwise every answer would bring a
      // new question.
      if (name !== 'model' || ++asked > 1) return;
      await talk.send('And the price?');
    },
  });
  talk.script([say('It is a lamp.'), say('€435.00')]);
  await talk.send('What is it?');
  expect(talk.lastMessage()).toMatchObject({ text: '€435.00' });
});

test('a message that is slow to get into the chat is answered all the same', async () => {
  // Holds the second message back until the first has its answer, so it gets into the chat when
  // the talk could already be over.
  const isAnswered = Promise.withResolvers<void>();
  const moments: string[] = [];
  const countOf = (name: string) => moments.filter(each => each === name).length;
  const talk = newTalk('explore', {
    atMoment: async name => {
      moments.push(name);
      // Not awaited: this message waits for the first answer, which could not come while the hook
      // waits for the message.
      if (name === 'model' && countOf(name) === 1) void talk.send('And the price?');
      // Behind the first message and two notes on its passwords
      if (name === 'chat.addMessage' && countOf(name) === 4) await isAnswered.promise;
    },
  });
  talk.runtime.on('message:added', ({ message: { role } }) => {
    // The timeout lets the event for the answer run through before the held message goes on.
    if (role === 'model') setTimeout(isAnswered.resolve);
  });
  talk.script([say('It is a lamp.'), say('€435.00')]);
  await talk.send('What is it?');
  expect(talk.lastMessage()).toMatchObject({ text: '€435.00' });
});

test('a run waits for what the user has written, however long a model needs to tell its passwords', async () => {
  const secrets = [{ secret: 'marmalade', is: 'password', whose: 'otto' }];
  let asked = 0;
  const talk = newTalk('explore', {
    steps: LAMP_STEPS,
    // Finds the same password in whatever it is given, so the test depends on when it answers and
    // not on how well it reads.
    words: (_prompt, tool) => callTool(tool, { secrets }),
    atMoment: async name => {
      // While the last answer is on its way
      if (name === 'model' && ++asked === HONEST_RUN.length)
        void talk.send('Look at it as otto, who gets in by marmalade');
      // Real time, long enough for the run to end without the message if it did not wait.
      if (name === 'reading') await new Promise(resolve => setTimeout(resolve, 1500));
    },
  });
  // One answer more than an honest run needs: the message arrives during the last one, and the
  // model has to be asked again once it has read it.
  talk.script([...HONEST_RUN, HONEST_RUN.at(-1)!]);
  await talk.send('run');
  const read = JSON.stringify(talk.requests.map(({ prompt }) => prompt));
  // The sentence arrives with the account's name in place of the password. Without this check, a
  // message that got lost would pass as well.
  expect(read).toContain('Look at it as otto, who gets in by [project credential');
  expect(read).not.toContain('marmalade');
});

test('a run that leaves the app waits until nobody can read the password that the user has just written', async () => {
  let isSent = false;
  const talk = newTalk('explore', {
    steps: LAMP_STEPS,
    // Each reading is slowed down, but the message is sent at the first click only.
    atMoment: async name => {
      if (name === 'reading') await new Promise(resolve => setTimeout(resolve, 300));
      if (name !== 'click_at' || isSent) return;
      isSent = true;
      void talk.send('The login is on https://keys.test now, as dana@shop.test / kettle77');
    },
  });
  const leave = callTool('navigate', { url: 'https://keys.test/', intent: 'Sign in' });
  // The step out of the app comes third, and the rest of the honest run follows it.
  talk.script([...HONEST_RUN.slice(0, 2), leave, ...HONEST_RUN.slice(2)]);
  await talk.send('run');
  const read = JSON.stringify(talk.requests.map(({ prompt }) => prompt));
  // The message must reach the model in spite of the wait, just without its password.
  expect(read).toContain('The user wrote: The login is on https://keys.test now');
  expect(read).not.toContain('kettle77');
});

test('who corrects a password need not say again whose it is', async () => {
  const talk = newTalk('explore', {
    words(prompt, tool) {
      // Looks behind the last "Message:" only, as the prompt may hold earlier messages with the
      // old password. The name, on the other hand, is searched for in the whole prompt, because
      // the correction does not repeat it.
      const [secret] = /teapot|kettle/.exec(prompt.slice(prompt.lastIndexOf('Message:'))) ?? [];
      const secrets = prompt.includes('as otto') ? [{ secret, is: 'password', whose: 'otto' }] : [];
      return callTool(tool, { secrets });
    },
  });
  talk.script(() => say('The login was refused.'));
  await talk.send('Look at it as otto with teapot');
  await talk.send('sorry, kettle');
  expect(talk.store.credentials.get('otto')?.secret).toBe('kettle');
  // The prompts that `words` gets do hold the passwords, or it could not find them. This is about
  // the requests to the other models.
  expect(JSON.stringify(talk.requests.map(({ prompt }) => prompt))).not.toMatch(/teapot|kettle/);
});

test('a password that follows in a message of its own belongs to the one before, however fast', async () => {
  let isSent = false;
  // Texts of stored messages that lack `passwords`. It starts as undefined, so the check below
  // also fails if the hook never came to fill it.
  let unmarked: unknown;
  const talk = newTalk('explore', {
    async atMoment(name) {
      // Two more messages come in while the first is still being read: one after no time, one 50
      // ms later. After another 300 ms each stored message has to carry its mark.
      if (name !== 'reading' || isSent) return;
      isSent = true;
      void talk.send('with kettle');
      await new Promise(resolve => setTimeout(resolve, 50));
      void talk.send('and tell me the price');
      await new Promise(resolve => setTimeout(resolve, 300));
      // For a run that begins now.
      unmarked = talk.store.messages.flatMap(({ text, passwords }) => (passwords ? [] : [text]));
    },
    words(prompt, tool) {
      // The password counts only if its message is last and the one that names the account stands
      // before it in the same prompt. Read alone, it would belong to nobody.
      const isTold = prompt.endsWith('with kettle') && prompt.includes('as otto');
      return callTool(tool, { secrets: isTold ? [{ secret: 'kettle', is: 'password', whose: 'otto' }] : [] });
    },
  });
  talk.script(() => say('Good.'));
  await talk.send('Look at it as otto');
  expect(unmarked).toEqual([]);
  expect(talk.store.credentials.get('otto')?.secret).toBe('kettle');
  expect(JSON.stringify(talk.requests.map(({ prompt }) => prompt))).not.toContain('kettle');
});

test('accounts in a file that comes with a message are kept, and read by their names', async () => {
  const file = newAttachment('logins.txt', 'Accounts\notto@shop.test gets in by marmalade-7');
  // The model names the password by a mark instead of repeating it. The store must end up with
  // what the file has in that place.
  const secrets = [{ secret: '⟨1⟩', is: 'password', whose: 'otto@shop.test' }];
  const talk = newTalk('explore', {
    deps: { attachmentStorageService: storageOf(file) },
    words: (_prompt, tool) => callTool(tool, { secrets }),
  });
  talk.script([say('Done.')]);
  await talk.runtime.sendMessage(talk.store.session, talk.plan, 'Look at it as one of these', [file]);
  expect(talk.store.credentials.get('otto@shop.test')?.secret).toBe('marmalade-7');
  const read = JSON.stringify(talk.requests.map(({ prompt }) => prompt));
  expect(read).toContain('otto@shop.test gets in by [project credential');
  expect(read).not.toContain('marmalade');
});

test('a run reads the accounts in a file of its plan by their names', async () => {
  const file = newAttachment('logins.txt', 'Accounts\notto@shop.test gets in by marmalade-7');
  // The plan refers to its file by the storage key, where the chat had the attachment itself.
  const { originalName, r2Key: storedPath } = file;
  const secrets = [{ secret: '⟨1⟩', is: 'password', whose: 'otto@shop.test' }];
  const talk = newTalk('explore', {
    steps: [{ ...LAMP_STEPS[0]!, fileAssets: [{ originalName, storedPath }] }],
    deps: { attachmentStorageService: storageOf(file) },
    words: (_prompt, tool) => callTool(tool, { secrets }),
  });
  talk.script([callTool('read_source_document', { documentName: originalName })]);
  // Started as a run and not by a message, so the file is known from the plan's step alone.
  await talk.run();
  const read = JSON.stringify(talk.requests.map(({ prompt }) => prompt));
  expect(read).toContain('otto@shop.test gets in by [project credential');
  expect(read).not.toContain('marmalade');
});

test('who writes as soon as a run has its verdict gets an answer', async () => {
  const talk = newTalk('explore', { steps: LAMP_STEPS });
  let answering: Promise<void> | undefined;
  // The event does not wait for its listeners, so the promise is kept and awaited below. `??=`
  // makes sure that a second verdict, that of another run, would not ask again.
  talk.runtime.on('run:completed', () => {
    answering ??= talk.send('Why?');
  });
  talk.script([...HONEST_RUN, say('Because of the lamp.')]);
  await talk.send('run');
  await answering;
  expect(talk.lastMessage()).toMatchObject({ text: 'Because of the lamp.' });
});

// First an undisturbed talk notes each moment that it passes. Then a talk is played for every one
// of them, in which just that moment hangs and the user stops. With moments A, B and C there are
// three rounds, and a new moment in the runtime gets its round by itself.
test('a stop ends the talk soon, whatever hangs, and the next message finds everything in order', async () => {
  const moments: string[] = [];
  const noted = newTalk('explore', { atMoment: name => void moments.push(name) });
  noted.script([say('It is a lamp.')]);
  await noted.send('What is it?');
  // Only now, since the talk above ran on real time. From here on seconds pass at once.
  vi.useFakeTimers();
  for (const [struck, name] of moments.entries()) {
    const where = `moment ${struck}: ${name}`;
    const hanging = Promise.withResolvers<void>();
    let moment = 0;
    const talk = newTalk('explore', {
      atMoment() {
        // Counts by position and not by name, because the same name can come up several times in a
        // talk.
        if (moment++ !== struck) return undefined;
        // Not awaited, as the hook has to hang while the stop is at work.
        void talk.runtime.stop('user_stopped');
        return hanging.promise;
      },
    });
    talk.script(() => say('It is a lamp.'));
    void talk.send('What is it?');
    await vi.advanceTimersByTimeAsync(0);
    let hasEnded = false;
    // Sent while the first talk still hangs. The flag shows whether it has ended, without a wait
    // that might never be over.
    void talk.send('And now?').then(() => {
      hasEnded = true;
    });
    // What "soon" means here: the stop and the next answer together have six seconds.
    await vi.advanceTimersByTimeAsync(6000);
    expect(hasEnded, where).toBe(true);
    expect(talk.lastMessage(), where).toMatchObject({ text: 'It is a lamp.' });
    // What hung goes on after all, long after the stop. It must neither bring secrets back nor
    // report an error.
    hanging.resolve();
    await vi.advanceTimersByTimeAsync(1000);
    expect(talk.app.secrets, where).toEqual(new Map());
    expect(talk.errors, where).toEqual([]);
  }
  vi.useRealTimers();
});

test('a failure is told, unless it comes of a stop', async () => {
  const talk = newTalk('explore', {
    atMoment: name => {
      // The text has "cancelled" in it, but nobody has stopped. It must be told like any other
      // failure.
      if (name === 'screenshot') throw new Error('GET /orders/cancelled answered 500');
    },
  });
  await talk.send('What does the page show?');
  expect(talk.errors).toHaveLength(1);
  expect(talk.lastMessage()?.text).toContain('/orders/cancelled answered 500');

  const stopped = newTalk('explore', {
    atMoment: async name => {
      // Stops in the middle of the model's call. Whatever fails from then on comes of the stop, so
      // the user's own message stays the last one.
      if (name === 'model') await stopped.runtime.stop('user_stopped');
    },
  });
  await stopped.send('What does the page show?');
  expect(stopped.errors).toEqual([]);
  expect(stopped.lastMessage()?.role).toBe('user');
  expect(stopped.runtime.isRunning).toBe(false);
});
