/*
 * Runs whole turns of a lead agent against scripted models, and checks what becomes of a password
 * that the user types, attaches or notes: it is kept as an account of the project, while what
 * agents read has the account's name in its place. Most tests send messages through `openChat`,
 * tell it what the reading model makes of the words, and compare the accounts afterwards. They
 * then search the requests, logs, events and records for the secret. A restart on the same store
 * shows what survives without the memory of the first runtime.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { IMobileMcpService } from '../../contracts/mobileService.ts';
import { newAttachment, storageOf } from '../../runtime/attachments.fixture.ts';
import { tellWords, textOf } from '../../runtime/runtime.fixture.ts';
import { ChatState } from '../chatState.ts';
import { type CoordinatorOptions, callTool, newCoordinator, say, TESTED } from '../coordinator.fixture.ts';
import { cardsOf } from './cards.ts';
import { rememberTypedSecrets, withoutTypedSecrets } from './typedCredentials.ts';

// The spies do more than keep the output quiet: `elsewhere` reads the calls of `log` and `warn`,
// since a log is one of the places where a password might show up.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

// The same three passwords are remembered for each row. "admin" is a login and an ordinary word as
// well, so it gives way only behind "password:". "123456" stays within 1234567, where a further
// digit follows, but is replaced behind a written-out "\n" and between underscores, which do not
// count as part of it.
test.each([
  [
    'user: admin, password: admin, then test the admin page',
    'user: admin, password: [stored password], then test the admin page',
  ],
  [
    'Log in with hunter2!x and change hunter2!x',
    'Log in with [stored password] and change [stored password]',
  ],
  ['Nothing to hide', 'Nothing to hide'],
  ['Order 1234567: "\\n123456", _123456_', 'Order 1234567: "\\n[stored password]", _[stored password]_'],
])('a typed password gives way to its name: %s', (text, hidden) => {
  // Neither function needs more of a runtime than its `chat`, so no coordinator is started here.
  const runtime = { chat: new ChatState() };
  rememberTypedSecrets(runtime, 'password: hunter2!x');
  // What is remembered adds up over the calls: the second row needs the first password, the fourth
  // row this one, and the first row the one that comes last.
  rememberTypedSecrets(runtime, 'password: 123456');
  rememberTypedSecrets(runtime, 'user: admin, password: admin');
  expect(withoutTypedSecrets(runtime, text)).toBe(hidden);
});

/** "password dana = kettle", and "password dana" for the first gap. "none" when nothing is a secret. */
const told = (senses: readonly string[]) => ({
  secrets: senses.flatMap((sense, index) => {
    // The position of a sense is the number of its gap: "password dana" as the second one speaks
    // of ⟨2⟩. A "none" before it counts, too. With " = " the words themselves stand in place of
    // the gap, so "password dana = kettle" names "kettle".
    const [account = '', secret = `⟨${index + 1}⟩`] = sense.split(' = ');
    // "password = otto" has no owner, and `whose` stays undefined. An owner ends at the first
    // blank, so these notes can name none of two words.
    const [is, whose] = account.split(' ');
    // A lone "none" gives an answer with an empty list. That is not the same as passing no sense
    // at all, where `tellWords` answers instead.
    return is === 'none' ? [] : { secret, is, whose };
  }),
});

/** A lead agent that sends out an Explorer for each message. */
function openChat(options: CoordinatorOptions = {}) {
  // Shared by `send`, which sets it, and `words`, which reads it when the model is asked. If a
  // second message is sent while the first is still being read, the senses of the second hold for
  // both.
  let senses: readonly string[] = [];
  // Three kinds of answer: "what?" anywhere among the senses gives a sentence without a tool call,
  // so nothing is told; other senses become the arguments of the tool; without any, `tellWords`
  // reads the prompt itself.
  const words = (prompt: string, tool: string) => {
    if (senses.includes('what?')) return say('I cannot tell.');
    return senses.length > 0 ? callTool(tool, told(senses)) : tellWords(prompt, tool);
  };
  const question = (prompt: string) => (prompt.startsWith('Classify') ? say('QA_RECORDS') : undefined);
  // `options` are spread last, so a test's own `question` or `words` replaces the one above
  // altogether. With `words` of its own, the senses given to `send` have no effect.
  const chat = newCoordinator({ question, words, ...options });
  // Gathers from the first turn on, so a check after several messages also covers what the earlier
  // ones have sent out.
  const events: unknown[] = [];
  for (const event of ['message:added', 'action:progress'] as const)
    chat.runtime.on(event, told => void events.push(told));
  /** `secrets` are those that the model tells. Without them it understands the plainest sentences. */
  const send = async (text: string, ...secrets: string[]) => {
    // Has to be set before the message goes out, since the model is asked while `sendMessage`
    // runs. Whatever the last call has set is gone: a message without senses is read by
    // `tellWords` again.
    senses = secrets;
    const spawn = { type: 'explorer', label: 'Cart', prompt: 'Test the cart on https://shop.test/cart' };
    // The answers of the lead agent for this turn: it sends out one Explorer, and then closes with
    // a sentence. They are queued before the message, which uses them up.
    chat.script(callTool('spawn_agent', spawn), say('Done.'));
    await chat.runtime.sendMessage(chat.store.session, text);
  };
  /** All but the user's own messages. */
  const elsewhere = () => {
    // The two places where a password belongs are taken out by name, and everything else in the
    // store counts as `records`. A new kind of record is thereby searched without a change here.
    // What the reading model was asked, `chat.readings`, is not among the parts, because that
    // model may have to see the words.
    const { messages, credentials: _, siteSignIn: __, ...records } = chat.store;
    const told = vi.mocked(console.log).mock.calls.concat(vi.mocked(console.warn).mock.calls);
    const sessions = [...chat.store.sessions.values()];
    const others = messages.filter(({ role }) => role !== 'user');
    const { requests, sinkEvents } = chat;
    // Events have no common shape here, so the user's own messages are told by their serialized
    // role. An event that has this role anywhere in it is left out as a whole.
    const shown = events.filter(event => !JSON.stringify(event).includes('"role":"user"'));
    // Pairs of a name and a part. The tests hand the name to `expect` as its message, so a failure
    // says in which place the secret has turned up.
    return Object.entries({ requests, sinkEvents, shown, told, others, sessions, records });
  };
  // Keeps the order of the store, which the tests compare as well: a replaced password has to stay
  // in the place of the old one. A separate `login` is left out, and tests that depend on it look
  // at the store itself.
  const accounts = () => [...chat.store.credentials].map(([name, { secret }]) => [name, secret]);
  return { ...chat, send, elsewhere, accounts };
}

// No senses are given, so these are sentences that `tellWords` understands. The accounts show
// where a password ends: the one made up by a program keeps its comma, colon and bracket but not
// the comma before "then", "lune bleue" loses its quotation marks but not its blank, and
// backticks, asterisks and zero-width spaces belong to none.
test.each<[text: string, ...accounts: [name: string, secret: string][]]>([
  ['Sign in as dana with password kettle, and test the cart', ['dana', 'kettle']],
  [
    'Admin: ann@shop.test / Geheim#1\nKunde: bob@shop.test / Geheim#2\nTeste den Warenkorb',
    ['ann@shop.test', 'Geheim#1'],
    ['bob@shop.test', 'Geheim#2'],
  ],
  ['Teste le panier. Identifiant : dana, mot de passe : « lune bleue »', ['dana', 'lune bleue']],
  ['Entra como marta con la contraseña luna y prueba el carrito', ['marta', 'luna']],
  ['Use the API key 9f8e7d6c5b4a for the orders', ['API key', '9f8e7d6c5b4a']],
  // Made up by a program
  ["Sign in as dana with password gT'5%k,9X:p(2|zL, then test the cart", ['dana', "gT'5%k,9X:p(2|zL"]],
  // As they are copied from chats and pages
  ['*User*: `dana`\n*Password*: `Kettle1!`\nTest the cart', ['dana', 'Kettle1!']],
  ['User: dana\u200b\nPassword: Kettle1!\u200b\nTest the cart', ['dana', 'Kettle1!']],
])('in a whole turn, a password is with the accounts and nowhere else: %s', async (text, ...accounts) => {
  const chat = openChat();
  await chat.send(text);
  // A second turn carries the first message along as history, which is one more way for the
  // password to come back.
  await chat.send('And now the search');
  expect(chat.accounts()).toEqual(accounts);
  // The user's own message stays as it was typed. This is why `elsewhere` leaves messages of the
  // user out.
  expect(chat.store.messages[0]?.text).toBe(text);
  // Without this, the search below would also pass if hardly any model had been asked.
  expect(chat.requests.length).toBeGreaterThan(4);
  for (const [name, told] of chat.elsewhere())
    for (const [, secret] of accounts) expect(JSON.stringify(told), name).not.toContain(secret);
});

// The second message arrives in a gap of the first turn, between the look for passwords and the
// work. It must get a look of its own, or its password would enter the work unread.
test('a password in the next message is one, also when that comes while the first is taken up', async () => {
  let next: Promise<void> | undefined;
  const chat = openChat({
    // `next` also guards against a loop: the second message passes the same moment, and would
    // otherwise send a third one.
    async atMoment(name) {
      // The first message has been read for its passwords, and nobody has begun to work on it.
      if (name !== 'secrets.findProjectSecrets' || next) return;
      // Only the arrival of the message is awaited here. Waiting for its whole turn would hold up
      // the first turn, in the middle of which this hook runs; the test awaits `next` after that.
      next = chat.send('lena@shop.test / Sommer-77x');
      await vi.waitFor(() => expect(chat.store.messages).toHaveLength(2));
    },
  });
  await chat.send('Test the cart');
  await next;
  expect(chat.accounts()).toEqual([['lena@shop.test', 'Sommer-77x']]);
  for (const [name, told] of chat.elsewhere()) expect(JSON.stringify(told), name).not.toContain('Sommer-77x');
});

// No pattern could find these passwords, as they are everyday words in several languages. The
// second column is what the model says of them, with the words themselves instead of a gap.
test.each<[text: string, told: string, login: string, secret: string]>([
  ['Take kbauer and marmalade', 'password kbauer = marmalade', 'kbauer', 'marmalade'],
  [
    'otto gets in by orange juice 7, test the cart',
    'password otto = orange juice 7',
    'otto',
    'orange juice 7',
  ],
  ['Nimm anna und Wolke sieben', 'password anna = Wolke sieben', 'anna', 'Wolke sieben'],
  ['Le sésame de luc est abricot', 'password luc = abricot', 'luc', 'abricot'],
  ['Entra como marta con mariposa', 'password marta = mariposa', 'marta', 'mariposa'],
])('a password of plain words is read once, and by nobody else: %s', async (text, told, login, secret) => {
  const chat = openChat();
  await chat.send(text, told);
  await chat.send('And now the search', 'none');
  expect(chat.accounts()).toEqual([[login, secret]]);
  // The model has to see the words once to tell what they are. By the next message they are known,
  // and the reading must carry them no more.
  expect(JSON.stringify(chat.readings[0])).toContain(secret);
  expect(JSON.stringify(chat.readings[1])).not.toContain(secret);
  for (const [name, part] of chat.elsewhere()) expect(JSON.stringify(part), name).not.toContain(secret);
});

// Here the password is an ordinary word. It gives way where the user has named it as the password,
// as the second "guest" of the first row does, while the login before it and all later uses of the
// word stay readable.
test.each([
  [
    'The credentials are guest and guest. Test the cart',
    'guest',
    'guest and [project credential "guest"]. Test',
  ],
  [
    'Log in with admin and test, then test the cart',
    'test',
    'and [project credential "admin"], then test the',
  ],
])(
  'a password that everybody uses is kept, and the word stays one elsewhere: %s',
  async (text, word, read) => {
    const chat = openChat();
    // In the first row the login is the password itself, in the second it is "admin".
    const login = word === 'test' ? 'admin' : word;
    await chat.send(text, `password ${login} = ${word}`);
    expect(chat.accounts()).toEqual([[login, word]]);
    // Uses the word twice more, as a verb and as the name of a page. Replacing either would change
    // what is to be tested.
    await chat.send(`Now open the shop and ${word} the cart, and then the ${word} page`);
    const requests = JSON.stringify(chat.requests);
    // The requests are compared as JSON, in which quotes are escaped. The expected text is
    // therefore escaped in the same way, and `slice(1, -1)` takes off the quotes that
    // `JSON.stringify` puts around it. Other tests here do the same.
    expect(requests).toContain(JSON.stringify(read).slice(1, -1));
    expect(requests).toContain(`open the shop and ${word} the cart, and then the ${word} page`);
    expect(withoutTypedSecrets(chat.runtime, word)).toBe(word);
  },
);

test('no model reads the sign-in within an address, whatever signs are in it', async () => {
  const chat = openChat();
  await chat.send('Open https://admin:P@kettle-9@shop.test/cart and order a lantern', 'none');
  await chat.send('And now the search');
  const signIn = { origin: 'https://shop.test', username: 'admin', password: 'P@kettle-9' };
  expect(chat.store.siteSignIn).toEqual(signIn);
  expect(JSON.stringify(chat.requests)).toContain('Open https://shop.test/cart and order a');
  // Looks for "kettle" rather than the whole password: if the address were cut at the first "@",
  // the rest of the password would stay behind, and a search for the whole would miss it.
  for (const [name, told] of chat.elsewhere()) expect(JSON.stringify(told), name).not.toContain('kettle');
});

/** "marisol@shop.test,⟨1: a word⟩": of everything else it says nothing. */
const tellPasswords: CoordinatorOptions['words'] = (prompt, tool) => {
  // Matches an address at shop.test that has a numbered gap right behind it, after a comma or "
  // gets in by ". The answer can thus name only what was already taken out of the text, and the
  // order of the gaps does not matter.
  const told = prompt.matchAll(/(\w+@shop\.test)(?:,| gets in by )(⟨\d+⟩)/g);
  const secrets = Array.from(told, ([, whose, secret]) => ({ secret, is: 'password', whose }));
  return callTool(tool, { secrets });
};

/**
 * A line of 35 characters, a hundred times: 3,500 characters of plain text before the one account,
 * which mention accounts without naming any.
 */
const DATA = 'Whoever has an account may log in.\n'.repeat(100);

// The same account once as a row under a heading, and once in a sentence at the very end of a long
// text.
test.each([
  ['a list', 'login,password\nmarisol@shop.test,Kettle-77\nhugo@shop.test,Maple-8'],
  ['a long document', `${DATA}marisol@shop.test gets in by Kettle-77`],
])('accounts in an attached file are kept as typed ones are: %s', async (_kind, content) => {
  const secret = 'Kettle-77';
  const file = newAttachment('testers.txt', content);
  const type = (text: string) => callTool('type_text_at', { label: 'Field', text, intent: 'Sign in' });
  // The secret is put into everything that an agent may write: the steps and description of an
  // issue, its report and a test plan. Each of these is a record that would outlive the chat.
  const reproSteps = [`Sign in as marisol@shop.test with ${secret}`];
  const issue = {
    title: 'The total is wrong',
    description: `${secret} works.`,
    severity: 'high',
    reproSteps,
  };
  const chat = openChat({
    // As the bridge to the host is
    deps: { attachmentStorageService: Object.freeze(storageOf(file)) },
    words: tellPasswords,
    // The Explorer reads the document, types the login, and then the password as plain text. The
    // order matters for the tests of typed passwords here: the login comes first, and the secret
    // follows it.
    explorer: () => [
      ...[TESTED[0]!, callTool('read_source_document', { documentName: file.originalName })],
      ...[type('marisol@shop.test'), type(secret)],
      callTool('report_issue', { ...issue, category: 'logical', confidence: 0.9 }),
      callTool('assistant_v2_report', { status: 'ok', summary: `Signed in with ${secret}.`, coverage: [] }),
    ],
  });
  // Already stored with another password than the "Maple-8" of the list. What the project has must
  // not be replaced by what a file says.
  chat.store.credentials.set('hugo@shop.test', { secret: 'other-1' });
  const steps = [{ type: 'action', text: `Log in as marisol@shop.test with ${secret}` }];
  chat.script(
    callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Sign in as the file says' }),
    callTool('save_test_plan', { title: 'Cart', steps }),
  );
  await chat.runtime.sendMessage(chat.store.session, 'Test the cart, and save it as a plan', [file]);
  // Two entries are compared, the stored one first and the one from the file behind it. It stays
  // open whether the other password of hugo is kept as a further account.
  expect(chat.accounts().slice(0, 2)).toEqual([
    ['hugo@shop.test', 'other-1'],
    ['marisol@shop.test', secret],
  ]);
  const { plans, issues, messages, session } = chat.store;
  // Shows that the plan was saved at all. Otherwise the search for the secret below would pass
  // over nothing.
  expect(plans.size).toBe(1);
  expect(JSON.stringify([...issues.values()])).toContain('Sign in as marisol@shop.test with [project');
  // Here the user's messages are searched, too: the password was in the file, and never in what
  // was typed.
  expect(JSON.stringify([[...plans.values()], [...issues.values()], messages, session])).not.toContain(
    secret,
  );
  await chat.send('And now the search');
  expect(JSON.stringify(chat.requests)).not.toContain(secret);
});

// The rows run from u0 to u399, each with a password of its own. Storing all of them would fill
// the project with accounts that nobody uses, so one is kept when an agent first signs in with it.
test('of a long list no model reads a password, and the project keeps the one that an agent signs in with', async () => {
  const rows = Array.from({ length: 400 }, (_, row) => `Ann,u${row}@shop.test,Maple-${row},York`);
  const file = newAttachment('users.csv', `name,login,password,city\n${rows.join('\n')}`);
  const credentialName = 'u300@shop.test';
  // The agent asks for the account by its name. Up to then it is known from the list, but is not
  // among the stored ones.
  const signIn = { credentialName, projectId: 'p1', label: 'Password', intent: 'Sign in' };
  const questions: string[] = [];
  const chat = openChat({
    deps: { attachmentStorageService: storageOf(file) },
    // Counts the questions on the way to `tellPasswords`. A list that was read row by row or in
    // pieces would show up as more than two.
    words(prompt, tool) {
      questions.push(prompt);
      return tellPasswords(prompt, tool);
    },
    explorer: () => [TESTED[0]!, callTool('type_project_credential_at', signIn), ...TESTED.slice(3)],
  });
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Test as the auditor' }));
  await chat.runtime.sendMessage(chat.store.session, 'Test the cart as the auditor of the list', [file]);
  // Of 400 accounts exactly this one is stored, with the password of its own row.
  expect(chat.accounts()).toEqual([[credentialName, 'Maple-300']]);
  // One for the message, and one for the file
  expect(questions).toHaveLength(2);
  const read = JSON.stringify(chat.requests);
  // The last row is named like the others, although its account is not stored. `String.raw` keeps
  // the backslashes, as the quotes are escaped within the JSON of the requests.
  expect(read).toContain(String.raw`Ann,u399@shop.test,[project credential \"u399@shop.test\"],York`);
  expect(read).not.toContain('Maple-');
});

// The list is attached in the first turn, the user stores another password for u3 after it, and an
// agent signs in during the second. The account from the list comes into play only at that
// sign-in, when the store already has a newer one.
test('an account that the user stores is not replaced by that of an attached list', async () => {
  const rows = Array.from({ length: 30 }, (_, row) => `u${row}@shop.test,Maple-${row}`);
  const file = newAttachment('users.csv', `login,password\n${rows.join('\n')}`);
  const signIn = { credentialName: 'u3@shop.test', projectId: 'p1', label: 'Password', intent: 'Sign in' };
  const chat = openChat({
    deps: { attachmentStorageService: storageOf(file) },
    words: tellPasswords,
    explorer: () => [TESTED[0]!, callTool('type_project_credential_at', signIn), ...TESTED.slice(3)],
  });
  // The first turn sends out no Explorer, so nobody signs in before the user has changed the
  // password.
  chat.script(say('Done.'));
  await chat.runtime.sendMessage(chat.store.session, 'Test the cart with these accounts', [file]);
  chat.store.credentials.set('u3@shop.test', { secret: 'Changed-3' });
  await chat.send('Now test it as u3@shop.test');
  expect(chat.accounts()).toEqual([['u3@shop.test', 'Changed-3']]);
});

// The text describes a login that has to fail. The agent types login and password one after the
// other, just as in a real sign-in, so what the model has said of the word, "refused", must
// outweigh the typing.
test('what a long document wants refused becomes nobody’s password when an agent types it', async () => {
  const text = `${DATA}Log in as marisol@shop.test / Kettle-77: error`;
  const type = (typed: string) =>
    callTool('type_text_at', { label: 'Field', text: typed, intent: 'Sign in' });
  const file = newAttachment('cases.txt', text);
  const chat = openChat({
    deps: { attachmentStorageService: storageOf(file) },
    words: (_prompt, tool) => callTool(tool, told(['refused'])),
    explorer: () => [TESTED[0]!, type('marisol@shop.test'), type('Kettle-77'), ...TESTED.slice(3)],
  });
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Login', prompt: 'Test the login' }));
  await chat.runtime.sendMessage(chat.store.session, 'Go through these cases', [file]);
  expect(chat.accounts().map(([name]) => name)).not.toContain('marisol@shop.test');
});

// The message is the bare word "kettle", so whose password it is follows from the question before
// it. The answer must stay hidden even when a new runtime reads the chat from the store.
test('an answer that is nothing but the password belongs to whom the question was about, also after a restart', async () => {
  const options: CoordinatorOptions = { question: () => say('QA_TASK') };
  const chat = openChat(options);
  chat.script(callTool('ask_user', { question: 'What is the password for dana?' }));
  await chat.runtime.sendMessage(chat.store.session, 'Test the orders');
  await chat.send('kettle', 'password dana = kettle');
  expect(chat.accounts()).toEqual([['dana', 'kettle']]);
  const later = chat.restart(options);
  await later.runtime.sendMessage(chat.store.session, 'And now the search');
  // A model sums up long chats, as they are stored.
  const messages = await later.runtime.baseDeps.chatRepo.listMessages('chat');
  // Called directly, as the chat is too short here to be summed up by itself. The messages come
  // from the repository, which makes this a path of its own for the password.
  await later.runtime.summaryState.summarizeContext(chat.store.session, messages);
  // Proves that the request contains the conversation. Only then does it mean something that the
  // answer is missing from it.
  expect(JSON.stringify(later.requests.at(-1))).toContain('What is the password for dana?');
  // `elsewhere` knows the requests of the first runtime, so those after the restart are added.
  const told = [...chat.elsewhere(), ['later requests', later.requests] as const];
  for (const [name, part] of told) expect(JSON.stringify(part), name).not.toContain('kettle');
});

// In the second message the model answers without the tool. Both words in question are then kept
// from everybody, and the stored account stays as it was: not knowing is no reason to replace a
// password, nor to show one.
test('nobody reads a word that looks like a password while the model does not tell what it is', async () => {
  const chat = openChat();
  await chat.send('Connecte-toi : marie@shop.test / fourchette', 'password marie@shop.test = fourchette');
  await chat.send("en fait c'est cuillère7 et pas fourchette8", 'what?');
  expect(JSON.stringify(chat.requests)).not.toMatch(/cuillère|fourchette/);
  expect(chat.accounts()).toEqual([['marie@shop.test', 'fourchette']]);
});

// The model says that nothing here is a secret, but the word stands behind "TEST_PASSWORD=". What
// is named so clearly is hidden, whatever the model says.
test('what stands behind the word for it stays hidden, even if a model takes it for a login', async () => {
  const chat = openChat();
  await chat.send('TEST_USER=dana\nTEST_PASSWORD=Kettle-77\nLOG=debug', 'none');
  expect(JSON.stringify(chat.requests)).not.toContain('Kettle-77');
});

// A question about a password does not turn its answer into one. "skip" makes no account, and it
// stays readable, as the agent has to know that the user declined.
test('whoever is asked for a password may say something else', async () => {
  const chat = openChat({ question: () => say('QA_TASK') });
  chat.script(callTool('ask_user', { question: 'What is the password for dana?' }));
  await chat.runtime.sendMessage(chat.store.session, 'Test the orders');
  await chat.send('skip', 'none');
  expect(chat.accounts()).toEqual([]);
  expect(JSON.stringify(chat.runtime.conversationTrace)).toContain('skip');
});

// Both answers are the word "no". If what a message answers were remembered by its text, the
// second question would take the place of the first.
test('an answer stays what it was while the same word is read as the answer to something else', async () => {
  const chat = openChat({ question: () => say('QA_TASK') });
  for (const question of ['May I place real orders?', 'Shall I test the blog, too?']) {
    chat.script(callTool('ask_user', { question }));
    // The length makes the two requests differ: "Test the shop. 24" and "Test the shop. 27". Thus
    // the answers alone are the same.
    await chat.runtime.sendMessage(chat.store.session, `Test the shop. ${question.length}`);
    await chat.send('no', 'none');
  }
  // The last such prompt is taken because it comes after both answers, and has to show each behind
  // its own question.
  const told = chat.requests.map(({ prompt }) => textOf(prompt)).findLast(text => text.includes('OWN WORDS'));
  expect(told).toContain('(asked: "May I place real orders?") no\n');
  expect(told).toContain('(asked: "Shall I test the blog, too?") no\n');
});

// The second answer corrects the first. The account keeps its name and gets kettle-8, while
// kettle-7 moves to "dana (2)", where a test can still type it to see it refused. Neither the
// third message nor a restart may swap them back.
test('a corrected answer is known after a restart, and the wrong one never comes back', async () => {
  const options: CoordinatorOptions = { question: () => say('QA_TASK') };
  const chat = openChat(options);
  chat.script(callTool('ask_user', { question: 'What is the password for dana?' }));
  await chat.runtime.sendMessage(chat.store.session, 'Test the orders');
  await chat.send('kettle-7', 'password dana');
  await chat.send('sorry, kettle-8', 'password dana');
  await chat.send('Check that kettle-7 is refused', 'refused');
  const accounts = [
    ['dana', 'kettle-8'],
    ['dana (2)', 'kettle-7'],
  ];
  expect(chat.accounts()).toEqual(accounts);
  const later = chat.restart(options);
  await later.runtime.sendMessage(chat.store.session, 'And now the search');
  expect(chat.accounts()).toEqual(accounts);
  expect(JSON.stringify([chat.requests, later.requests])).not.toMatch(/kettle-\d/);
});

// A password without a login must not be given to somebody by guess. The name "password" is taken,
// so it becomes "password (2)", even though dana was mentioned just before. Saying the same again
// adds no third one.
test('a password without a login leaves the accounts of others as they are', async () => {
  const chat = openChat();
  chat.store.credentials.set('password', { secret: 'other-1' });
  chat.store.credentials.set('dana', { secret: 'other-2' });
  await chat.send('Sign in as dana and test the cart', 'none');
  await chat.send('The password is hunter2!x');
  await chat.send('I said that the password is hunter2!x');
  expect(chat.accounts()).toEqual([
    ['password', 'other-1'],
    ['dana', 'other-2'],
    ['password (2)', 'hunter2!x'],
  ]);
  // Now the model says whose password it is. The login comes from the message before, and the
  // account gets that name instead of "password".
  chat.store.credentials.clear();
  await chat.send('Sign in as bob and test the cart', 'none');
  await chat.send('The password is hunter3!x', 'password bob');
  expect(chat.accounts()).toEqual([['bob', 'hunter3!x']]);
});

test.each([
  ['no, the password is Sommer#20', ['password tom@shop.test'], 'Sommer#20'],
  ["It's Sommer#91 now. Test the search, too.", ['password tom@shop.test'], 'Sommer#91'],
  ["I've changed it to winter", ['password tom@shop.test = winter'], 'winter'],
  ['The password for tom is Sommer#20 now', ['password tom'], 'Sommer#20'],
  ["Tom's password is Sommer#20 now", ['password Tom'], 'Sommer#20'],
  [
    "sorry, it's Sommer#20. Also check that Sommer#21 is refused",
    ['password tom@shop.test', 'other'],
    'Sommer#20',
  ],
  ['then change the password to Winter#20', ['to_set'], 'Sommer#19'],
  ['Check whether tom@shop.test / Winter#20 still works', ['other tom@shop.test'], 'Sommer#19'],
  // The model does not tell.
  ['tom@shop.test / Winter#20', ['what?'], 'Sommer#19'],
])(
  'only a password that is right by now takes the place of a stored one: %s',
  async (text, senses, secret) => {
    const chat = openChat();
    await chat.send('log in with tom@shop.test and Sommer#19, then order two cups');
    await chat.send(text, ...senses);
    // Just the first account is compared, since further passwords may be kept behind it under
    // numbered names.
    expect(chat.accounts()[0]).toEqual(['tom@shop.test', secret]);
    for (const [name, told] of chat.elsewhere())
      expect(JSON.stringify(told), name).not.toMatch(/(?:Sommer|Winter)#\d|winter/i);
    // Applies to the row that has another request behind the password. Taking the password out
    // must not lose the sentence after it.
    if (text.includes('search')) expect(JSON.stringify(chat.requests)).toContain('Test the search, too.');
  },
);

// Words such as "see above" stand where a password would. The model, which sees a gap there, calls
// each of them dana's password; all the same, the stored one stays, and the message is read in
// full.
test.each(['password: see above', 'password: unchanged', 'Passwort: siehe Einstellungen', 'pw: ****'])(
  'whoever says that the password is known changes none: %s',
  async words => {
    const chat = openChat();
    chat.store.credentials.set('dana', { secret: 'kettle-9' });
    // A model reads only that a word stands behind "password".
    await chat.send(`Log in as dana, ${words}. Test the cart`, 'password dana');
    expect(chat.accounts()).toEqual([['dana', 'kettle-9']]);
    expect(JSON.stringify(chat.requests)).toContain(`Log in as dana, ${words}. Test the cart`);
  },
);

// The same request comes twice, and between them the password is changed in the store. The second
// time it says nothing new, so Kettle-9 stays, although the message still has Kettle-7 in it.
test.each([
  ['in the same window', false],
  ['after a restart', true],
])(
  'a request that is sent again takes back no password that was corrected since: %s',
  async (_when, restarts) => {
    const request = 'Log in as dana, her word is Kettle-7. Test the cart';
    // Gives the same answer to whatever it is asked, so the repeated message is called a valid
    // password as much as the first was.
    const words: CoordinatorOptions['words'] = (_prompt, tool) => callTool(tool, told(['password dana']));
    const chat = openChat({ words });
    await chat.send(request);
    expect(chat.accounts()).toEqual([['dana', 'Kettle-7']]);
    chat.store.credentials.set('dana', { secret: 'Kettle-9' });
    const again = restarts ? chat.restart({ words }) : chat;
    await again.runtime.sendMessage(chat.store.session, request);
    expect(chat.accounts()).toEqual([['dana', 'Kettle-9']]);
    // The old password is kept from the agents nonetheless: they read a name in its place.
    expect(JSON.stringify(again.requests)).toContain('her word is [project credential');
  },
);

// An e-mail address in test data is no login. The second part shows that the address is not
// forgotten, either: once a password is told for it, the two become one account.
test('an address without a password is no account that agents could sign in with', async () => {
  const chat = openChat();
  await chat.send('Add a customer. Name: Bob Ray, Email: bob@ray.test, City: York');
  expect(chat.accounts()).toEqual([]);
  // Who tells the rest later has told an account.
  await chat.send('My email: dana@shop.test');
  await chat.send('The password is Kettle-7', 'password dana@shop.test');
  expect(chat.accounts()).toEqual([['dana@shop.test', 'Kettle-7']]);
});

// The password "acme2024" is also part of the host. Replacing it there would leave an address that
// leads nowhere, so only the word behind the login gives way.
test('a tenant that is called like its password is still found', async () => {
  const chat = openChat();
  await chat.send('Test https://acme2024.shop.test/cart. Log in as mira / acme2024', 'password mira');
  expect(JSON.stringify(chat.runtime.conversationTrace)).toContain(
    String.raw`Test https://acme2024.shop.test/cart. Log in as mira / [project credential \"mira\"]`,
  );
});

// Both gaps belong to dana. The first in the text gets the plain name and the second "dana (2)",
// so an agent can tell from the names which password is for staging and which for production.
test('one login may have a password for each of several places', async () => {
  const chat = openChat();
  const text = 'Staging: dana / Kettle-8, production: dana / Kettle-7. Test staging';
  await chat.send(text, 'password dana', 'password dana');
  expect(chat.accounts()).toEqual([
    ['dana', 'Kettle-8'],
    ['dana (2)', 'Kettle-7'],
  ]);
  const read = JSON.stringify(chat.runtime.conversationTrace);
  expect(read).toContain(String.raw`production: dana / [project credential \"dana (2)\"]`);
});

test('a password that another one replaces stays, since it may be right elsewhere', async () => {
  const chat = openChat();
  // The password told last has the plain name, followed by the others. Kettle-7 gives way to
  // Maple-8, and comes back by changing places with it. Naming it again changes nothing. When
  // Tulip-9 arrives, Maple-8 keeps "dana (2)" and Kettle-7 gets the next free name, "dana (3)".
  for (const [text, own, ...others] of [
    ['On staging dana / Kettle-7 gets in', 'Kettle-7'],
    ['On the live shop it is dana / Maple-8', 'Maple-8', 'Kettle-7'],
    ['Back on staging, dana gets in by Kettle-7', 'Kettle-7', 'Maple-8'],
    ['As I said, dana / Kettle-7', 'Kettle-7', 'Maple-8'],
    ['On the test server dana has Tulip-9', 'Tulip-9', 'Maple-8', 'Kettle-7'],
  ] as const) {
    await chat.send(text, 'password dana');
    // The numbers begin at 2, as the account with the plain name counts as the first.
    const further = others.map((secret, index) => [`dana (${index + 2})`, secret]);
    expect(chat.accounts(), text).toEqual([['dana', own], ...further]);
  }
  // "dana (2)" is a name within the project, and no login of the app. Agents have to be told with
  // which login it goes.
  expect(JSON.stringify(chat.requests)).toContain(String.raw`Credential \"dana (2)\": sign in as \"dana\"`);
});

// One message brings the new password and asks about the old one. The old one has to be kept as
// "dana (2)" and named so in the text, or the agent would have nothing to type for the check.
test('whoever has to find out whether the old password is refused can type it', async () => {
  const chat = openChat();
  chat.store.credentials.set('dana', { secret: 'Kettle-7' });
  await chat.send('dana has Maple-8 now. Is her old Kettle-7 refused?', 'password dana', 'refused');
  expect(JSON.stringify(chat.requests)).toContain(String.raw`old [project credential \"dana (2)\"] refused`);
});

// Neither secret is the password of dana's account: one opens a report and has no owner, the other
// is hers but is a PIN. The first gets the name "password", the second a numbered one, and
// kettle-9 stays in both cases.
test.each([
  ['The report asks for a password, which is Tulip-5. Open it', 'password', 'password'],
  ['Sign in as dana, and confirm the order with her PIN Tulip-5', 'other dana', 'dana (2)'],
])('what is no password of an account takes the place of none: %s', async (text, sense, name) => {
  const chat = openChat();
  chat.store.credentials.set('dana', { secret: 'kettle-9' });
  await chat.send(text, sense);
  expect(chat.accounts()).toEqual([
    ['dana', 'kettle-9'],
    [name, 'Tulip-5'],
  ]);
});

// A password that a test will set is not valid yet, so it is stored beside the current one.
// Setting it back to Sommer#19 adds nothing, since that one is known.
test('a password that a test is to set is one more of the same account', async () => {
  const chat = openChat();
  await chat.send('log in with tom@shop.test and Sommer#19, then order two cups');
  await chat.send('Now change the password to Winter#20', 'to_set tom@shop.test');
  await chat.send('And back to Sommer#19', 'to_set tom@shop.test');
  // The next day
  const later = openChat();
  // The new chat has the accounts but none of the conversation. Everything must therefore follow
  // from what is stored, and the same requests must end in the same accounts.
  for (const [name, account] of chat.store.credentials) later.store.credentials.set(name, account);
  await later.send('Change the password of tom@shop.test to Winter#20', 'to_set tom@shop.test');
  await later.send('Then back to Sommer#19', 'to_set tom@shop.test');
  expect(later.accounts()).toEqual(chat.accounts());
  expect(chat.accounts()).toEqual([
    ['tom@shop.test', 'Sommer#19'],
    ['tom@shop.test (2)', 'Winter#20'],
  ]);
  expect(JSON.stringify(chat.requests)).not.toMatch(/(?:Sommer|Winter)#/);
});

// The test goes back to Sommer#19, which is no longer the current password of tom, because
// Herbst#21 was stored since. Going back is a step of the test and no news from the user, so the
// plain name stays with Herbst#21.
test.each<[elsewhere: string, stored: string[][]]>([
  ['that keeps the older one', [['tom (2)', 'Sommer#19']]],
  ['in the settings', []],
])('a test that sets a password back leaves what was told since: %s', async (_elsewhere, others) => {
  const chat = openChat();
  await chat.send('On staging tom gets in by Sommer#19', 'password tom');
  chat.store.credentials.set('tom', { secret: 'Herbst#21' });
  for (const [name, secret] of others as [string, string][]) chat.store.credentials.set(name, { secret });
  await chat.send('Change it to Winter#20 and then back to Sommer#19', 'to_set tom', 'to_set tom');
  expect(chat.accounts()[0]).toEqual(['tom', 'Herbst#21']);
  // Herbst#21, Winter#20 and Sommer#19: there are three in both rows, whether the older one was
  // kept under "tom (2)" or has to be added again.
  expect(chat.accounts()).toHaveLength(3);
});

test('the password of an account with a name of its own stays while a test sets another one', async () => {
  const chat = openChat();
  chat.store.credentials.set('Admin', { secret: 'Sommer#19', login: 'tom@shop.test' });
  await chat.send('Sign in as tom@shop.test and change the password to Winter#20', 'to_set tom@shop.test');
  expect(chat.accounts()).toEqual([
    ['Admin', 'Sommer#19'],
    ['tom@shop.test (2)', 'Winter#20'],
  ]);
  // Nobody is called so in the app.
  await chat.send('And now the search');
  expect(JSON.stringify(chat.requests)).not.toContain('sign in as \\"tom@shop.test (2)');
});

// Two accounts have the login "root". A password that one of them has already leads to that
// account's name. A new one could belong to either, so it becomes an account of its own, and both
// of the others stay.
test('accounts that share a login keep their passwords, whichever of them the user writes', async () => {
  const chat = openChat();
  chat.store.credentials.set('Live admin', { secret: 'Winter#20', login: 'root' });
  chat.store.credentials.set('Staging admin', { secret: 'Sommer#19', login: 'root' });
  // Compares whole entries instead of `accounts()`, since here the `login` of each has to stay,
  // too.
  const stored = [...chat.store.credentials];
  await chat.send('Log in to staging as root / Sommer#19', 'password root');
  expect([...chat.store.credentials]).toEqual(stored);
  expect(JSON.stringify(chat.requests)).toContain(String.raw`root / [project credential \"Staging admin\"]`);
  await chat.send('There it has become Herbst#21 today', 'password root');
  expect([...chat.store.credentials]).toEqual([...stored, ['root (2)', { secret: 'Herbst#21' }]]);
});

// The columns are the message, what the model says of it, the accounts that come of it, and a
// piece of what agents read. "[stored password]" stands for a secret without an account, such as
// the one for basic authentication. Rows without accounts keep their words or that mark, and add
// nothing to the store.
test.each<[text: string, senses: string[], accounts: string[][], read: string]>([
  [
    'Staging has a login: otto, then the word marmalade. Look at the invoices',
    // Also from a hasty model
    ['password = otto', 'password otto = marmalade'],
    [['otto', 'marmalade']],
    'login: otto, then the word [project credential "otto"]',
  ],
  ['Only otto gets in there, look at the bookings', ['password otto = otto'], [], 'Only otto gets in'],
  [
    'Basic auth is annoying. Look at the cart',
    ['basic_auth = annoying'],
    [],
    'auth is [stored password]. Look',
  ],
  [
    'Sign in as root, his password is moonrise and the PIN 8842. Test the ledger',
    ['password root = moonrise', 'password root = 8842'],
    [
      ['root', 'moonrise'],
      ['root (2)', '8842'],
    ],
    'and the PIN [project credential "root (2)"]',
  ],
  // What the model leaves out is no secret, however it looks.
  ['The logo is an otter and Wolke-7', ['none'], [], 'logo is an otter and Wolke-7'],
  [
    'You need these: sam@shop.test + hunter two (with a blank)',
    ['password sam@shop.test = hunter two'],
    [['sam@shop.test', 'hunter two']],
    '+ [project credential "sam@shop.test"] (with a blank)',
  ],
  [
    'The password for sam@shop.test is pie with cream. Look at the sales',
    ['password sam@shop.test = pie with cream'],
    [['sam@shop.test', 'pie with cream']],
    'is [project credential "sam@shop.test"]. Look',
  ],
  [
    "Le mot de passe de Dana a changé, c'est maintenant pantoufle",
    ['password Dana = pantoufle'],
    [['dana', 'pantoufle']],
    'maintenant [project credential "dana"]',
  ],
  [
    'Answers to your questions:\nQ1. What is the password for dana?\n  → kettle\nQ2. Which day?\n  → Monday',
    ['password dana = kettle'],
    [['dana', 'kettle']],
    'Q1. What is the password for dana?\n  → [project credential "dana"]\nQ2.',
  ],
  [
    'Sign up as mira@shop.test with the password 12345678',
    ['to_set mira@shop.test = 12345678'],
    [['mira@shop.test (2)', '12345678']],
    'with the password [project credential "mira@shop.test (2)"]',
  ],
  ['dana@shop.test / order 4711 has to be in the list', ['none'], [], 'dana@shop.test / order 4711'],
  ['Check that eve@shop.test gets an error for Wrong-Pass-1', ['refused'], [], 'an error for Wrong-Pass-1'],
  [
    `curl -d '{"user":"mira","password":"Maple-8"}' https://shop.test/api/login gives 500, test the login page`,
    ['password mira'],
    [['mira', 'Maple-8']],
    '"password":"[project credential "mira"]"}',
  ],
  // As browsers export them
  [
    'name,url,username,password,city\nshop,https://shop.test,mira@shop.test,Maple-8,York\nTest the cart',
    ['password mira@shop.test'],
    [['mira@shop.test', 'Maple-8']],
    'https://shop.test,mira@shop.test,[project credential "mira@shop.test"],York',
  ],
])('the model says what the words are, once and for all: %s', async (text, senses, accounts, read) => {
  const chat = openChat();
  chat.store.credentials.set('dana', { secret: 'kettle-1' });
  await chat.send(text, ...senses);
  // A `Map` keeps a key in its first place when it is set again. A new password for dana thus
  // stays in front, and accounts with other names follow her.
  const kept = [...new Map([['dana', 'kettle-1'], ...accounts] as [string, string][])];
  // If the row has replaced dana's password, the old one is expected right behind it: "pantoufle"
  // for "dana", then "kettle-1" for "dana (2)".
  if (kept[0]![1] !== 'kettle-1') kept.splice(1, 0, ['dana (2)', 'kettle-1']);
  expect(chat.accounts()).toEqual(kept);
  // The restarted runtime is given no senses, so it has to know from the store what the earlier
  // message has told.
  const later = chat.restart({ question: () => say('QA_TASK') });
  await later.runtime.sendMessage(chat.store.session, 'And now the search');
  expect(chat.accounts()).toEqual(kept);
  for (const { requests } of [chat, later]) {
    const told = requests.map(({ prompt }) => JSON.stringify(prompt));
    // Each of the two runtimes must have read the message, with the name in it. This also makes
    // sure that the search for the secret on the next line has something to search.
    expect(told.some(each => each.includes(JSON.stringify(read).slice(1, -1)))).toBe(true);
    for (const [, secret] of accounts) expect(told.join('\n')).not.toContain(secret);
  }
  // Of the new message alone
  expect(later.readings).toHaveLength(1);
});

// When the model tells nothing, the word behind "password:" and the conspicuous "SUMMER-24x" are
// both hidden, but neither becomes an account. The user then writes the invoice number again, the
// model says that it is no secret, and the new message is readable.
test('what no model can tell stays hidden in its place, and comes back with words that are understood', async () => {
  const chat = openChat();
  await chat.send('Log in as dana, password: kettle, and open the invoice SUMMER-24x', 'what?');
  const read = 'password: [stored password], and open the invoice [stored password]';
  expect(JSON.stringify(chat.requests)).toContain(JSON.stringify(read).slice(1, -1));
  for (const [name, told] of chat.elsewhere())
    expect(JSON.stringify(told), name).not.toMatch(/SUMMER|kettle/);
  expect(chat.accounts()).toEqual([]);
  await chat.send('I mean the invoice SUMMER-24x', 'none', 'none');
  expect(JSON.stringify(chat.requests.at(-1))).toContain('I mean the invoice SUMMER-24x');
  const later = chat.restart({ question: () => say('QA_TASK') });
  await later.runtime.sendMessage(chat.store.session, 'And now the search');
  // The clarification holds for the message that was understood. The older one keeps its gap, even
  // after a restart.
  expect(JSON.stringify(later.requests)).toContain('open the invoice [stored password]');
});

// Until the model has told which words are secret, no agent may read the message. A stop must end
// this wait at once, although the model never answers the first time.
test('nobody reads a message before a slow model has told its passwords, and a stop ends the wait', async () => {
  const text = 'Staging has a login: otto, then the word marmalade. Open the invoices 4711';
  // Two promises steer the test: `asked` settles when the reading begins, and `answering` holds it
  // until the test lets go. Both are variables because the second message needs a fresh pair.
  let answering = Promise.withResolvers<void>();
  let asked = Promise.withResolvers<void>();
  const atMoment = (name: string) => {
    if (name !== 'reading') return undefined;
    asked.resolve();
    return answering.promise;
  };
  const chat = openChat({ atMoment });
  const stopped = chat.send(text);
  await asked.promise;
  await chat.runtime.stop('user_stopped');
  await stopped;
  // The message was stopped before any agent could read it.
  expect(chat.requests).toEqual([]);
  // It belongs to what the user wants next.
  [asked, answering] = [Promise.withResolvers(), Promise.withResolvers()];
  // "Go on" has no secret in it. The sense speaks of the message that was stopped, which is still
  // unread and is taken up together with this one.
  const sending = chat.send('Go on', 'password otto = marmalade');
  await asked.promise;
  // Others may list the messages while the model is still thinking. They must not find the
  // password there, either.
  const meanwhile = await chat.runtime.baseDeps.chatRepo.listMessages('chat');
  expect(JSON.stringify(meanwhile)).not.toContain('marmalade');
  expect(chat.requests).toEqual([]);
  answering.resolve();
  await sending;
  expect(chat.accounts()).toEqual([['otto', 'marmalade']]);
  const read = 'the word [project credential "otto"]. Open the invoices 4711';
  // The whole request is there after the wait, with the name in place of the one word.
  expect(JSON.stringify(chat.runtime.conversationTrace)).toContain(JSON.stringify(read).slice(1, -1));
  for (const [name, told] of chat.elsewhere()) expect(JSON.stringify(told), name).not.toContain('marmalade');
});

// The first runtime is left in the middle of its turn, as if the application had been closed. The
// model that knows the answer comes with the restart, and has to be asked about the old message
// then.
test('what nobody could tell before the application was closed is told, and kept, after its next start', async () => {
  const asked = Promise.withResolvers<void>();
  const chat = openChat({ atMoment: name => name === 'reading' && asked.resolve() });
  // Nobody waits for this turn; the test goes on as soon as the reading has begun.
  void chat.send('Test the cart. Otto gets in by marmalade');
  await asked.promise;
  // Written by hand, as the runtime that was cut off could not do it. It is dated one millisecond
  // ahead, so that it sorts behind the message it ends.
  const end = { id: 'end', sessionId: 'chat', timestamp: Date.now() + 1, actionName: 'turn_ended' };
  chat.store.messages.push({ ...end, role: 'system', actionArgs: { endKind: 'cut_off' } });
  const later = chat.restart({
    question: () => say('QA_TASK'),
    words: (_prompt, tool) => callTool(tool, told(['password Otto = marmalade'])),
  });
  // "continue" has to be later than the mark above. Sent within the same millisecond, it could
  // come before the end of the turn that it continues.
  await vi.waitUntil(() => Date.now() > end.timestamp, { interval: 1 });
  await later.runtime.sendMessage(chat.store.session, 'continue');
  expect(chat.accounts()).toEqual([['Otto', 'marmalade']]);
  expect(JSON.stringify(later.requests)).toContain('Otto gets in by [project credential');
  expect(JSON.stringify(later.requests)).not.toContain('marmalade');
});

// No word here looks like a secret by itself, so what the sink may be told depends on the model's
// answer. An ordinary message does reach the sink with its text, as a later test shows.
test('diagnostics hear of no message about an account, also where all of its words are everyday ones', async () => {
  const chat = openChat();
  await chat.send("We reset the admin login, it's summer now. Test the cart", 'password admin = summer');
  expect(chat.accounts()).toEqual([['admin', 'summer']]);
  expect(JSON.stringify(chat.sinkEvents)).not.toContain('summer');
});

// The bare words "dana maple" make sense only behind the reason why the test has stopped. The
// reason is written into the stored card, and must then be part of what the reading model is
// asked.
test('whoever reads an answer for its secrets knows what has stopped the test', async () => {
  const chat = openChat();
  await chat.send('Check the account page');
  const [card] = cardsOf(chat.store.messages, 'findings');
  const { verdict } = card!.data;
  verdict.rationale = 'Not finished: the page asks for a login, and I have none.';
  await chat.send('dana maple', 'password dana = maple');
  expect(JSON.stringify(chat.readings.at(-1))).toContain(verdict.rationale);
});

// The last message before the correction is the card with the result, and no question about a
// password. The correction still finds its account, also when the model writes the login in
// capitals.
test('a refused password is corrected behind the result of its test', async () => {
  const chat = openChat();
  const spawn = { type: 'explorer', label: 'Cart', prompt: 'Test the cart on https://shop.test/cart' };
  chat.script(callTool('spawn_agent', spawn), say('The login was refused.'));
  await chat.runtime.sendMessage(chat.store.session, 'Log in as dana with password kettle, test the bread');
  expect(chat.store.messages.at(-1)).toMatchObject({ actionName: 'present_checkpoint' });
  await chat.send('Sorry, liquorice', 'password DANA = liquorice');
  expect(chat.accounts()[0]).toEqual(['dana', 'liquorice']);
  expect(JSON.stringify(chat.requests)).not.toContain('liquorice');
});

test.each([
  'oops, that was the old one, use liquorice',
  'Wait, that was the one of the old server, not of this one. Please use liquorice and start over',
])('a password is corrected while agents work, before anybody has answered: %s', async text => {
  // `working` settles when the Explorer begins, and `corrected` keeps it busy until the second
  // message is on its way. Without this hold the first turn could be over before the correction is
  // sent.
  const working = Promise.withResolvers<void>();
  const corrected = Promise.withResolvers<void>();
  const atMoment = (name: string) => {
    if (name !== 'explorer') return undefined;
    working.resolve();
    return corrected.promise;
  };
  const chat = openChat({ atMoment });
  const first = chat.send('Log in as dana with password kettle, test the bread');
  await working.promise;
  // Not awaited at once, since the first turn is still held. The Explorer is let go first, and
  // then both turns are awaited together.
  const second = chat.send(text, 'password dana = liquorice');
  corrected.resolve();
  await Promise.all([first, second]);
  expect(chat.accounts()[0]).toEqual(['dana', 'liquorice']);
  for (const [name, told] of chat.elsewhere()) expect(JSON.stringify(told), name).not.toContain('liquorice');
});

// Codes, order numbers, dates, paths and words like "wrong password" look much like secrets. As
// the model says "none", they all have to reach the agents unchanged.
test.each([
  'Test the login with a wrong password',
  'Gutschein WINTER20 von Frau Kern geht nicht',
  'La commande CMD-77 a disparu',
  'GET /api/v2/orders?id=4711 gives 500 in worker-3',
  'Test zoom and pan on the map',
  'Test the gift wrapping and the courier options next, and compare the subtotals with the invoice.',
  'Test the booking from 24.12.2025 until 02.01.2026, the status should be pending. Then look at order 10115.',
])('an ordinary message is read once, and loses no word, also behind talk of a login: %s', async text => {
  const chat = openChat();
  const spawn = { type: 'explorer', label: 'Cart', prompt: 'Test the cart on https://shop.test/cart' };
  // The lead agent talks of the login right before the message, which could make any answer look
  // like a password.
  chat.script(callTool('spawn_agent', spawn), say('The login works. Shall I test the coupons, too?'));
  await chat.runtime.sendMessage(chat.store.session, 'Log in as dana with password kettle, test the bread');
  await chat.send(text, 'none');
  // One reading for each of the two messages: what looks suspicious is not asked about twice.
  expect(chat.readings).toHaveLength(2);
  expect(chat.accounts()).toEqual([['dana', 'kettle']]);
  expect(JSON.stringify(chat.requests.at(-1))).toContain(text);
  expect(chat.sinkEvents).toContainEqual(expect.objectContaining({ kind: 'message', text }));
});

// The same text is sent again, and must not be hidden the second time because it was seen before.
// The first check covers both turns, the second the latest request.
test('a message that comes twice is understood twice', async () => {
  const chat = openChat();
  for (const _time of [1, 2]) await chat.send('Log in as dana and open ORDER-4711', 'none', 'none');
  expect(JSON.stringify(chat.requests)).not.toContain('open [stored');
  expect(JSON.stringify(chat.requests.at(-1))).toContain('open ORDER-4711');
});

// The reading model fails, so the turn ends with its error and the message stays unread.
// "continue" has no password in it, but it has to bring the earlier message back, and have it read
// first.
test.each([
  ['in the same window', false],
  ['after a restart', true],
])(
  'a turn fails without its model, and "continue" takes the message up with its password: %s',
  async (_when, restarts) => {
    // Switched off later in the test. Since the options are shared, the restarted runtime sees the
    // change as well.
    let isAway = true;
    const senses = ['password otto = marmalade'];
    const options: CoordinatorOptions = {
      words(_prompt, tool) {
        if (isAway) throw new Error('Anthropic cannot answer at the moment');
        return callTool(tool, told(senses));
      },
    };
    const chat = openChat(options);
    await chat.send('Staging has a login: otto, then the word marmalade. Open the invoices 4711');
    expect(chat.store.messages.at(-1)?.text).toContain('cannot answer at the moment');
    isAway = false;
    const { runtime, requests } = restarts ? chat.restart(options) : chat;
    await runtime.sendMessage(chat.store.session, 'continue');
    expect(chat.accounts()).toEqual([['otto', 'marmalade']]);
    expect(JSON.stringify(requests)).toContain('Open the invoices 4711');
    // After a restart the requests are those of another runtime, which `elsewhere` of the first
    // does not include.
    const parts = [...chat.elsewhere(), ['later requests', requests] as const];
    for (const [name, part] of parts) expect(JSON.stringify(part), name).not.toContain('marmalade');
  },
);

// The password is the last word, behind 3,300 characters of filler and 60 rows of articles. A
// reading that was cut short would miss it.
test('a long message is understood whole', async () => {
  const rows = Array.from(
    { length: 60 },
    (_, row) => `- Article A-${1000 + row} costs ${row} euros, and is in stock.`,
  );
  const chat = openChat({
    words(prompt, tool) {
      // Looks the gap up in the prompt, since its number depends on what else in the long text was
      // taken for a secret. If the sentence is missing from the prompt, no gap is named.
      const [, secret] = /let otto in by (⟨\d+⟩)/.exec(prompt) ?? [];
      return callTool(tool, { secrets: [{ secret, is: 'password', whose: 'otto' }] });
    },
  });
  await chat.send(
    `Check this list:\n${'It is new. '.repeat(300)}\n${rows.join('\n')}\nThey let otto in by marmalade-9`,
  );
  expect(chat.accounts()).toEqual([['otto', 'marmalade-9']]);
  for (const [name, told] of chat.elsewhere()) expect(JSON.stringify(told), name).not.toContain('marmalade');
  // The last of the rows, from 1000 to 1059, is still there: the list was not shortened for the
  // agents.
  expect(JSON.stringify(chat.requests)).toContain('Article A-1059 costs');
});

// "admin/customer" has the form of a login and its password, but both are accounts of the project,
// so it stays readable. In the second message "kettle" is hidden without replacing other-1, as the
// model has not told what it is.
test('what nobody could tell is no account, and no password when an account is called so', async () => {
  const chat = openChat();
  chat.store.credentials.set('admin', { secret: 'other-1' });
  chat.store.credentials.set('customer', { secret: 'other-2' });
  await chat.send('Log in as admin/customer and compare the menus');
  expect(JSON.stringify(chat.requests)).toContain('Log in as admin/customer');
  await chat.send('Log in as admin, password: kettle, and test the cart', 'what?');
  expect(chat.accounts()).toEqual([
    ['admin', 'other-1'],
    ['customer', 'other-2'],
  ]);
  expect(JSON.stringify(chat.requests)).toContain('Log in as admin, password: [stored password]');
  expect(JSON.stringify(chat.requests)).not.toContain('kettle');
});

// The account is called "admin", and its login is another one. The user writes its name, and that
// name is what stands in place of the password.
test('what agents read is the name of the right account, whatever others are called', async () => {
  const chat = openChat();
  chat.store.credentials.set('admin', { secret: 'other-1', login: 'chief@shop.test' });
  await chat.send('Log in as admin with password kettle');
  expect(JSON.stringify(chat.runtime.conversationTrace)).toContain(
    String.raw`with password [project credential \"admin\"]`,
  );
});

// Both accounts have the same password. Finding the name by the secret alone would give one of
// them twice, and the second sign-in would be done with the wrong account.
test('accounts with one password keep their own names', async () => {
  const chat = openChat();
  await chat.send('Log in as ann@shop.test / test1234 and as bob@shop.test / test1234');
  expect(chat.accounts()).toEqual([
    ['ann@shop.test', 'test1234'],
    ['bob@shop.test', 'test1234'],
  ]);
  // Builds the expected sentence for both, where each login is followed by the credential of the
  // same name.
  const named = ['ann', 'bob'].map(name => `${name}@shop.test / [project credential "${name}@shop.test"]`);
  expect(JSON.stringify(chat.runtime.conversationTrace)).toContain(
    JSON.stringify(`Log in as ${named.join(' and as ')}`).slice(1, -1),
  );
});

// The last column has the header and the body member as they are sent, or undefined where nothing
// may be sent. Allowed are a host under shop.test, where the app is, and desk.test, which the
// user's note mentions. Another site and a local address get nothing, and nor does a member called
// "comment", even at the app.
test.each([
  ['https://api.shop.test/orders', 'password', ['9f8e7d6c5b4a', 'ket"tle']],
  ['https://desk.test/orders', 'password', ['9f8e7d6c5b4a', 'ket"tle']],
  ['https://evil.test/orders', 'password', undefined],
  ['http://127.0.0.1:8787/', 'password', undefined],
  // Others read it there.
  ['https://api.shop.test/comments', 'comment', undefined],
])(
  'an agent sends a typed secret by its name, to the app and places of the user: %s, "%s"',
  async (url, member, sent) => {
    const named = (name: string) => `[project credential "${name}"]`;
    const request = callTool('http_request', {
      url,
      method: 'POST',
      headers: { 'X-API-Key': named('API key') },
      body: JSON.stringify({ [member]: named('dana') }),
      intent: 'Ask for the orders',
    });
    const report = { status: 'ok', summary: 'Done.', coverage: [] };
    const chat = openChat({ explorer: () => [request, callTool('assistant_v2_report', report)] });
    const note = { id: 'n', projectId: 'p1', source: 'user', createdAt: 1, updatedAt: 1 } as const;
    // A note of the user that names this host. It is what makes the second row differ from the
    // third.
    chat.store.memory.push({ ...note, text: 'The orders are on desk.test' });
    await chat.send(
      'Log in as dana with password “ket"tle”, and use the API key 9f8e7d6c5b4a for the orders',
    );
    const [asked] = chat.browserActions.filter(({ action }) => action === 'http_request');
    const { headers, body } = (asked?.args ?? {}) as { headers?: Record<string, string>; body?: string };
    // `asked` is undefined when no request has left, and this is compared with the undefined of
    // the table. The body is parsed, because the password has a quote in it: put in without
    // escaping, it would break the JSON.
    expect(asked && [headers?.['X-API-Key'], JSON.parse(body!)[member]]).toEqual(sent);
    for (const [name, told] of chat.elsewhere())
      expect(JSON.stringify(told), name).not.toMatch(/9f8e7d6c5b4a|tle”/);
  },
);

// The endpoint needs "Bearer" before the key. The complete value is stored as an account of its
// own, and the app map gets that account's name, so the key itself never stands in the map.
test('an endpoint takes the key that the user has typed, in the form that it needs', async () => {
  const chat = openChat();
  chat.store.appMap = { surfaces: [], flows: [], entities: [{ id: 'order', name: 'Order', states: [] }] };
  await chat.send('Orders can be made at https://shop.test/api/orders with the API key 9f8e7d6c5b4a');
  // Begins a turn by hand, so that the tool can be called directly, without a script for the lead
  // agent.
  await chat.beginTurn();
  const endpoint = { name: 'New', method: 'POST', url: 'https://shop.test/api/orders', sets_state: 'new' };
  const auth = 'Bearer [project credential "API key"]';
  await chat.answerTo('update_app_map', {
    set_service_endpoints: [{ entityId: 'order', endpoints: [{ ...endpoint, auth }] }],
  });
  expect(chat.accounts()).toEqual([
    ['API key', '9f8e7d6c5b4a'],
    ['Endpoint order: New', 'Bearer 9f8e7d6c5b4a'],
  ]);
  expect(chat.store.appMap.entities[0]?.service_endpoints?.[0]?.auth).toBe('Endpoint order: New');
});

// The model has said twice "none", so at first the agents read the secret as an ordinary word.
// That ends with the typing: from then on it is an account, and everything written afterwards has
// its name instead.
test('a password that was taken for another word is one of the user’s as soon as an agent types it as one', async () => {
  const secret = 'Kettle-2031!';
  const type = { label: 'Password', text: secret, intent: 'Enter the password', screen: 'Gate' };
  const summary = `Signed in with ${secret}.`;
  const issue = {
    title: 'The total is wrong',
    description: `With ${secret} the cart shows a total of 5 for two products of 3.`,
    severity: 'high',
    category: 'logical',
    confidence: 0.9,
    reproSteps: [`Sign in with ${secret}`],
  };
  const chat = openChat({
    explorer: () => [
      TESTED[0]!,
      callTool('type_text_at', { ...type, text: 'dana@shop.test' }),
      callTool('type_text_at', type),
      // It was signed out, and writes what it reads by now in the place of the password.
      callTool('type_text_at', { ...type, text: '[project credential "dana@shop.test"]' }),
      callTool('report_issue', issue),
      callTool('assistant_v2_report', { status: 'ok', summary, coverage: [] }),
    ],
  });
  await chat.send(`To get past the gate: dana@shop.test, then ${secret}`, 'none', 'none');
  const told = (request: unknown) => JSON.stringify(request).includes(secret);
  // The last request that still has the secret in it. Two answers of the agent stand before it,
  // the first step and the typing of the login, so its own answer is the one that types the
  // password. No later request may have it.
  const typing = chat.requests.findLastIndex(told);
  expect(chat.requests[typing]?.prompt.filter(({ role }) => role === 'assistant')).toHaveLength(2);
  const afterwards = chat.requests.slice(typing + 1);
  expect(JSON.stringify(afterwards)).toContain('Sign in with [project credential');
  // Both the plain password and the name that the agent writes later arrive at the browser as the
  // typing of a credential, with the same arguments.
  const typedByName = chat.browserActions.filter(({ action }) => action === 'type_project_credential_at');
  const args = { credentialName: 'dana@shop.test', projectId: 'p1', label: 'Password' };
  expect(typedByName).toMatchObject([{ args }, { args }]);
  // Else a form or a frame of another site would get it.
  expect(told(chat.browserActions.map(action => action.args))).toBe(false);
  chat.script(say('Nothing to do.'));
  await chat.runtime.sendMessage(chat.store.session, 'What was that?');
  expect(chat.accounts()).toEqual([['dana@shop.test', secret]]);
  const { messages, credentials: _, ...records } = chat.store;
  // The report was kept and can be read. The next line shows that it was kept without the
  // password.
  expect(JSON.stringify(messages.filter(({ role }) => role !== 'user'))).toContain('Signed in with');
  expect(told([messages.filter(({ role }) => role !== 'user'), records])).toBe(false);

  const later = chat.restart();
  later.script(say('Nothing to do.'));
  // The restarted runtime gets the same sentence without a word from a model about it. It knows
  // the secret by the stored account.
  await later.runtime.sendMessage(chat.store.session, `Once more: dana@shop.test, then ${secret}`);
  expect(chat.accounts()).toEqual([['dana@shop.test', secret]]);
  expect(JSON.stringify(later.requests)).toContain('dana@shop.test, then [project credential');
  expect(JSON.stringify(later.requests)).not.toContain(secret);
});

// The model answers "none" for words that no pattern would suspect. What tells them is the
// Explorer, which types the login and then, right after it, something that stands in the user's
// message.
test.each([
  ['Zum Reinkommen brauchst du hans@shop.test und regenbogen. Prüfe die Rechnungen.', 'regenbogen'],
  ['Test the bookings, credentials below\nhans@shop.test\nfalconfalcon', 'falconfalcon'],
  ['Test the bookings. hans@shop.test gets in by the magic word sunflower', 'sunflower'],
  ['Mein Kennwort dort: Regen bogen 7 (hans@shop.test)', 'Regen bogen 7'],
  ['Pour hans@shop.test, le mot de passe de marie-claire tournesol', 'tournesol'],
])('a password of plain words is one once it stands behind its login: %s', async (text, secret) => {
  const type = (text: string) => callTool('type_text_at', { label: 'Field', text, intent: 'Sign in' });
  const report = { status: 'ok', summary: `Signed in with ${secret}.`, coverage: [] };
  const chat = openChat({
    explorer: () => [type('hans@shop.test'), type(secret), callTool('assistant_v2_report', report)],
  });
  // The model has overlooked it.
  await chat.send(text, 'none');
  expect(chat.accounts()).toEqual([['hans@shop.test', secret]]);
  const told = (part: unknown) => JSON.stringify(part).includes(secret);
  // Searches just the parts that last. The requests of this turn had the word before it was typed,
  // when nobody knew what it was, so they cannot be free of it.
  for (const [name, part] of chat.elsewhere())
    if (['others', 'sessions', 'records'].includes(name))
      expect(JSON.stringify(part), name).not.toContain(secret);
  const later = chat.restart({ question: () => say('QA_TASK') });
  later.script(callTool('spawn_agent', { type: 'explorer', label: 'Search', prompt: 'Test the search' }));
  await later.runtime.sendMessage(chat.store.session, 'And now the search');
  // The beginning of the old message shows that it is part of the later requests, and that the
  // password is missing from them for the right reason.
  expect(JSON.stringify(later.requests)).toContain(text.slice(0, 9));
  expect(told(later.requests)).toBe(false);
});

// A screen of a phone has no input type to ask for. A field in focus that is labelled "Password"
// before the typing tells it in the first row, and dots after the typing in the second.
test.each([
  ['by the name of its field', { label: 'Password', focused: true }, {}],
  ['by its dots', {}, { text: '••••••••••••' }],
])('a phone tells a password %s, too', async (_how, before, after) => {
  const secret = 'Kettle-2031!';
  // The first screen is the one after the login was typed, the second the one after the password.
  const screens = [before, after].map(element => JSON.stringify([{ type: 'EditText', ...element }]));
  // Hands out the two screens in turn, one for each call that lists elements, so the test may ask
  // for exactly two. Other tools get an empty text.
  const callTool = vi.fn(async (_session: string, tool: string) => ({
    content: [{ type: 'text' as const, text: tool.includes('list') ? screens.shift()! : '' }],
  }));
  const chat = openChat({ deps: { mobileMcpService: { callTool } as unknown as IMobileMcpService } });
  await chat.send(`To get past the gate: dana@shop.test, then ${secret}`);
  // Taken from the runtime and not from the mock above. The runtime's service stands between the
  // two, and notices what is typed.
  const phone = chat.runtime.baseDeps.mobileMcpService!;
  await phone.callTool('s1', 'mobile_type_keys', { text: 'dana@shop.test' });
  await phone.callTool('s1', 'mobile_list_elements_on_screen', {});
  await phone.callTool('s1', 'mobile_type_keys', { text: secret });
  await phone.callTool('s1', 'mobile_list_elements_on_screen', {});
  expect(chat.accounts()).toEqual([['dana@shop.test', secret]]);
  const text = '[project credential "dana@shop.test"]';
  // The mock never reports an error, so this one comes from the service in between: the name of a
  // credential is not typed into a phone as if it were text.
  expect(await phone.callTool('s1', 'mobile_type_keys', { text })).toMatchObject({ isError: true });
});

// No text has the password in it, so the agent may have read it from the picture or made it up. A
// "yes" to the question of `isShownInFiles` makes it an account, and a "No" leaves it a word that
// the test has invented.
test.each([
  ['yes', [['berta@shop.test', 'Tiger-77']]],
  // Made up, to see it refused
  ['No', []],
])('whether a picture shows the password that an agent types, a model tells: %s', async (told, accounts) => {
  const type = (label: string, text: string) => callTool('type_text_at', { label, text, intent: 'Sign in' });
  const file = newAttachment('logins.png', 'PNG', { category: 'image', mimeType: 'image/png' });
  const summary = 'Signed in with Tiger-77.';
  const chat = openChat({
    deps: { attachmentStorageService: storageOf(file) },
    // Answers that one question. The beginning has to be the same as the sentence that
    // `isShownInFiles` builds, or the model would never be heard.
    question: prompt => (prompt.startsWith('Does this document show "Tiger-77"') ? say(told) : undefined),
    explorer: () => [
      ...[TESTED[0]!, type('E-mail', 'berta@shop.test'), type('Password', 'Tiger-77')],
      callTool('assistant_v2_report', { status: 'ok', summary, coverage: [] }),
    ],
  });
  chat.script(callTool('spawn_agent', { type: 'explorer', label: 'Cart', prompt: 'Sign in with Tiger-77' }));
  await chat.runtime.sendMessage(chat.store.session, 'Test the cart with this login', [file]);
  expect(chat.accounts()).toEqual(accounts);
  // What the project learns of the app comes from the reports of its agents.
  const entities = [{ id: 'none', name: summary, states: [] }];
  // Saves a text with the password through the repository that the runtime uses, not directly into
  // the store, since the password is taken out on that way.
  await chat.runtime.baseDeps.appMapRepo?.save('p1', { surfaces: [], flows: [], entities });
  const { credentials: _, ...records } = chat.store;
  expect(records.appMap?.entities).toHaveLength(1);
  // One check for both rows: with an account the password must be gone from the records, and
  // without one the invented word stays as it is.
  expect(JSON.stringify(records).includes('Tiger-77')).toBe(accounts.length === 0);
});

test('a password in a note is one as soon as an agent types it, and takes the place of none', async () => {
  const type = (text: string) => callTool('type_text_at', { label: 'Field', text, intent: 'Sign in' });
  const chat = openChat({ explorer: () => [type('dana@shop.test'), type('Tiger-77'), ...TESTED] });
  const note = { id: 'n', projectId: 'p1', source: 'user', createdAt: 1, updatedAt: 1 } as const;
  chat.store.memory.push({ ...note, text: 'The gate: dana@shop.test gets in by Tiger-77' });
  chat.store.credentials.set('dana@shop.test', { secret: 'Kettle-9' });
  await chat.send('Test the cart');
  // Marks the border between the turns. Before the password was typed the note could be read as it
  // was, and in the second turn it must not be.
  const asked = chat.requests.length;
  await chat.send('And now the search');
  expect(chat.accounts()).toEqual([
    ['dana@shop.test', 'Kettle-9'],
    ['dana@shop.test (2)', 'Tiger-77'],
  ]);
  expect(JSON.stringify(chat.requests.slice(0, asked))).toContain('gets in by Tiger-77');
  expect(JSON.stringify(chat.requests.slice(asked))).not.toContain('Tiger-77');
});

// "test1235" and "123457" differ from a password in the last sign, and "test123" is the beginning
// of one. A comparison of parts or of similar words would damage all three.
test('numbers and names that are like a password stay what they are', async () => {
  const chat = openChat();
  await chat.send('Log in as dana@shop.test with password test1234 and look at the orders');
  await chat.send(
    'Log in as bob@shop.test with password 123456, add the user test1235 and open order 123457',
    'password bob@shop.test = 123456',
  );
  expect(JSON.stringify(chat.requests)).toContain('add the user test1235 and open order 123457');
  await chat.send('Search for test123', 'none');
  expect(JSON.stringify(chat.requests)).toContain('Search for test123');
  expect(chat.accounts()).toEqual([
    ['dana@shop.test', 'test1234'],
    ['bob@shop.test', '123456'],
  ]);
});

// The login is nowhere else in the message, so the one word has to serve for both. With "both" it
// becomes an account under its own name, and in the text it gives way like any password.
test.each<[text: string, ...senses: string[]]>([
  ['Test the cart. User and password are both qauser1', 'both'],
  ['Login = Passwort = qauser1. Teste den Warenkorb', 'both'],
])('one word may be both login and password: %s', async (text, ...senses) => {
  const chat = openChat();
  await chat.send(text, ...senses);
  expect(chat.accounts()).toEqual([['qauser1', 'qauser1']]);
  const asked = JSON.stringify(chat.runtime.conversationTrace);
  // The part of the message before the word, followed by the name: the text in front is unchanged,
  // and the word itself is replaced.
  expect(asked).toContain(text.split('qauser1')[0] + String.raw`[project credential \"qauser1\"]`);
});

// Here the login and the password are one word. Alone, it means the account and stays readable. In
// "demo-user/demo-user" the first is the login and stays, and the second gives way to the name.
test('an account whose password is its name is still called by it', async () => {
  const chat = openChat();
  chat.store.credentials.set('demo-user', { secret: 'demo-user' });
  await chat.send('Log in as demo-user and test the cart');
  expect(JSON.stringify(chat.requests)).toContain('Log in as demo-user and test the cart');
  const typed = openChat();
  await typed.send('Log in with demo-user/demo-user and test the cart', 'password demo-user = demo-user');
  const asked = JSON.stringify(typed.runtime.conversationTrace);
  expect(asked).toContain('Log in with demo-user/[project credential \\"demo-user\\"] and test the cart');
});

// The body has a name where a password is expected. The real password is put in on the way to the
// browser, and the name must not be stored as if it were a new password of dana.
test('a name that an agent sends is no new password', async () => {
  const body = JSON.stringify({ user: 'dana', password: '[project credential "dana"]' });
  const args = { url: 'https://shop.test/api/login', method: 'POST', body, intent: 'Log in' };
  const chat = openChat({ explorer: () => [callTool('http_request', args), ...TESTED.slice(1)] });
  await chat.send('Log in as dana with password Blue-Kettle7 and test the cart');
  expect(chat.browserActions.map(({ args }) => String(args.body)).join()).toContain('Blue-Kettle7');
  expect(chat.accounts()).toEqual([['dana', 'Blue-Kettle7']]);
});
