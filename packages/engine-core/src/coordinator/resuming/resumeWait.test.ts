// What waits for the user outlives the application: after the answer the same task goes on, with all that was found.
import type { AttachmentMeta, TestingEmailPolicy } from '@zorvanta/shared-types';
import { beforeEach, expect, test, vi } from 'vitest';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';
import type { IEmailService, InboxEmail } from '../../contracts/services.ts';
import { fakeBrowser } from '../../runtime/runtime.fixture.ts';
import {
  type CoordinatorOptions,
  callTool,
  newCoordinator,
  reportIssue,
  say,
} from '../coordinator.fixture.ts';
import { findingsIn } from '../findings/card.fixture.ts';

/**
 * Plays whole conversations with scripted models and a fake browser. `begin` makes a chat or
 * restarts an earlier one with new answers, `send` runs a turn in it, and the checks then read
 * what the user was told, what agents were told, who was sent out and what the findings card
 * holds. The stored messages carry over a restart, while the scripted answers do not, so the
 * agents before and after it can behave differently. Tests about timing leave a turn unawaited and
 * hold agents at a promise, which makes the order of `send`, poll and release matter.
 */
type Answers = ReturnType<NonNullable<CoordinatorOptions['explorer']>>;

// One millisecond per retry lets the waits for a mail or a result pass at once. Vitest runs the
// returned function after each test, so a test may set another value without harm to the next.
beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  vi.stubEnv('EMAIL_WAIT_RETRY_MS', '1');
  return () => vi.unstubAllEnvs();
});

// ---- What agents do

const open = (path: string) =>
  callTool('navigate', { url: `https://shop.test/${path}`, intent: `Open ${path}`, screen: 'Home' });
/**
 * `more` carries what only some questions have, such as `waiting_for` or `options`.
 */
const ask = (question: string, more = {}) => callTool('ask_user', { question, ...more });
/**
 * A complete run of an agent, one entry for each answer of its model. The report comes last
 * because it ends the run; a test that needs another ending takes the first entries only and adds
 * its own.
 */
const finish: Answers = [
  callTool('log_observation', {
    decision: 'capture',
    page: 'Result',
    observations: [{ fact: 'Two rows came in', purpose: 'context_only' }],
  }),
  open('result'),
  callTool('click_at', { ref: 'e1', intent: 'Import the file', screen: 'Result' }),
  callTool('assistant_v2_report', {
    status: 'ok',
    summary: 'It works.',
    coverage: [{ area: 'Import', tested: ['A file'] }],
    draftTestCase: {
      title: 'Import',
      steps: [
        { type: 'action', text: 'Upload the file' },
        { type: 'verify', text: 'Two rows are shown', criteria: [{ check: 'Two rows', strict: true }] },
      ],
    },
  }),
];
/**
 * Has no `background`, unlike the calls that tests write out in full to have agents work side by
 * side.
 */
const spawn = (label: string) =>
  callTool('spawn_agent', { type: 'explorer', label, prompt: `Test ${label}` });

const file = {
  id: 'a',
  originalName: 'rows.csv',
  mimeType: 'text/csv',
  sizeBytes: 3,
  category: 'text',
} as AttachmentMeta;

// ---- Before and after

interface Part extends CoordinatorOptions {
  /** What the model takes the message for. */
  label?: string;
  /**
   * Answers of the lead agent's model, in order. `begin` queues them after the start or restart.
   */
  script?: Answers;
}

/**
 * `before` runs with the message "Test it all"; then comes a restart, and `reply` is sent to the
 * new runtime.
 */
interface Case {
  before: Part;
  reply: string;
  files?: AttachmentMeta[];
  /**
   * Replaces the answers of `before` and is not merged with them: without an `explorer` of its
   * own, agents simply go through `finish`.
   */
  after?: Part;
  /** What agents are told after the restart. */
  told: string[];
}

const testingEmailPolicy: TestingEmailPolicy = {
  enabled: true,
  canCheckInbox: true,
  canonicalEmail: 'qa+1@zorvanta.test',
  inboxEmail: 'qa@zorvanta.test',
  source: 'environment',
};
/**
 * Each check takes one batch, and an empty list follows when none are left. `inbox()` thus never
 * has mail, while `inbox([], [mail])` has it on the second check, which is why a case expects
 * "attempt 2 of 3".
 */
const inbox = (...emails: InboxEmail[][]): IEmailService => ({
  fetchRecentEmails: async () => emails.shift() ?? [],
});
/** The app's server is gone once agents have asked their model so often. */
function downAfter(steps: number) {
  // Counts over all agents together, not for each one, and only when a model is asked. Visits fail
  // from the given count on; other moments go through.
  let count = 0;
  return (moment: string) => {
    if (moment === 'explorer') count += 1;
    const isVisit = moment === 'screenshot' || moment === 'navigate';
    if (isVisit && count >= steps) throw new Error('net::ERR_NAME_NOT_RESOLVED at https://shop.test/');
  };
}
/**
 * The tests with several areas copy this with their own names and switch `requires_auth` off, so
 * that no credentials come into play.
 */
const orders = {
  name: 'Orders',
  url: 'https://shop.test/orders',
  risk: 'high',
  reason: '',
  requires_auth: true,
};

/**
 * The keys are the names of the tests. Each case reports its issue in `before` only, as agents
 * after the restart have just `finish`; the card at the end can therefore show it only if it
 * outlived the restart.
 */
const CASES: Record<string, Case> = {
  "the lead agent's own question": {
    before: {
      label: 'QA_RECORDS',
      script: [spawn('Cart'), ask('Which environment?')],
      // This agent finishes, and the lead agent itself asks afterwards. No agent stands still, so
      // the reply leads to a new task, and only "Test Checkout" is looked for.
      explorer: () => [open('cart'), reportIssue, ...finish],
    },
    reply: 'staging',
    after: { script: [spawn('Checkout')] },
    told: ['Test Checkout'],
  },
  'a file that an agent needs': {
    before: {
      // Two places are opened before the question, so that the successor's prompt can be checked
      // for the later one, "- Open import/new".
      explorer: () => [open('import'), open('import/new'), reportIssue, ask('Which file shall I import?')],
    },
    reply: 'here it is',
    files: [file],
    told: [
      'Test it all',
      'Which file shall I import?',
      'here it is',
      '- Open import/new',
      '- The total is wrong',
    ],
  },
  'a verification mail': {
    before: {
      config: { testingEmailPolicy },
      deps: { emailService: inbox() },
      // The question itself does not mention a mail. That the inbox is polled after the reply has
      // to follow from something other than its words.
      explorer: () => [
        open('signup'),
        reportIssue,
        callTool('type_text_at', {
          ref: 'e1',
          text: 'qa+1@zorvanta.test',
          intent: 'Sign up',
          screen: 'Home',
        }),
        callTool('check_email', {}),
        ask('Nothing has come.'),
      ],
    },
    reply: 'Wait another 3 minutes and check again',
    after: { deps: { emailService: inbox([], [{ links: ['https://shop.test/confirm?c=1'] }]) } },
    told: ['Test it all', 'attempt 2 of 3', 'https://shop.test/confirm?c=1'],
  },
  'a result that takes its time': {
    before: {
      // `waiting_for` returns word for word in the news for the next agent, "The task has waited
      // for the export". A reply labelled WAIT sends an agent on here, whereas it leaves one alone
      // that has asked for a decision.
      explorer: () => [open('export'), reportIssue, ask('Not ready.', { waiting_for: 'the export' })],
    },
    reply: 'подожди',
    after: { label: 'WAIT' },
    told: ['Test it all', 'The task has waited for the export'],
  },
  'credentials for the scope': {
    before: {
      label: 'QA_TASK_BROAD',
      script: [
        callTool('present_checkpoint', {
          type: 'scope',
          title: 'Scope',
          data: {
            areas: [orders],
            needs: [{ type: 'credentials', description: 'An account' }],
            initial_plans: [{ area: 'Orders', url: orders.url, focus: [] }],
          },
        }),
      ],
      // The issue has to be on record before the credentials arrive, since the agents after the
      // restart report none.
      explorer: () => [reportIssue, ...finish],
    },
    reply: 'login: anna@shop.test password: s3cret-9',
    after: { label: 'GO_AHEAD' },
    told: ['https://shop.test/orders'],
  },
  'an address that cannot be reached': {
    before: {
      label: 'QA_RECORDS',
      script: [spawn('Cart'), spawn('Orders')],
      // Five answers lie ahead of an agent here, the issue and the four of `finish`. With a limit
      // of 4 the app goes away after the issue is reported and before the agent's own report.
      explorer: () => [reportIssue, ...finish],
      atMoment: downAfter(4),
    },
    reply: 'https://new.shop.test/',
    after: { label: 'QA_TASK_SPECIFIC' },
    told: ['Test it all'],
  },
};

type Chat = ReturnType<typeof newCoordinator>;

/**
 * `more` is spread last, so a part's own `question` or `explorer` replaces the default. With its
 * own `question`, the label has no effect.
 */
function begin({ label = 'QA_TASK_SPECIFIC', script = [], ...more }: Part, earlier?: Chat): Chat {
  const options: CoordinatorOptions = {
    // Only the prompt that sorts a message asks for exactly one token. The label must not answer
    // other prompts, hence undefined for those.
    question: prompt => (prompt.includes('exactly one token') ? say(label) : undefined),
    explorer: () => finish,
    ...more,
  };
  // A restart goes on with what the earlier chat has stored; without one the conversation starts
  // empty.
  const chat = earlier ? earlier.restart(options) : newCoordinator(options);
  chat.script(...script);
  return chat;
}
/**
 * The promise settles with the turn. Tests that speak while agents work keep it and await it only
 * after they have let the agents go.
 */
const send = ({ runtime, session }: Chat, text: string, files?: AttachmentMeta[]) =>
  runtime.sendMessage(session, text, files);
/** What the agents that one runtime sent out have read, their usual instructions aside. */
const readBy = ({ requests }: Chat): string => {
  // Agents are known by their report tool, which sets their requests apart from those of the lead
  // agent.
  const isAgent = ({ tools }: Chat['requests'][number]) =>
    tools?.some(({ name }) => name === 'assistant_v2_report');
  // The result is JSON, so a line break in a prompt appears as a backslash and an n, and quotes
  // are escaped: a text to look for has to be written that way.
  return JSON.stringify(requests.filter(isAgent).map(({ prompt }) => prompt.slice(1)));
};
/**
 * Messages of agents are left out, so the last entry is what the lead agent told the user last.
 */
const said = ({ store }: Chat) =>
  store.messages.flatMap(({ role, childAgent, text }) => (role === 'model' && !childAgent ? [text] : []));
/**
 * Counts over restarts too: an agent sent out before one is still in the list after it.
 */
const sentOut = ({ store }: Chat) => store.messages.filter(({ actionName }) => actionName === 'spawn_agent');

// Agents before the restart and after it share no memory, only what was stored, so each expected
// text must have come through the store or the reply.
test.each(Object.entries(CASES))('%s', async (_name, { before, reply, files, after = {}, told }) => {
  const first = begin(before);
  await send(first, 'Test it all');
  const next = begin(after, first);
  await send(next, reply, files);

  // Collects the texts that are missing, so a failure names them instead of printing whole
  // prompts.
  expect(told.filter(text => !readBy(next).includes(text))).toEqual([]);
  // The list has to match in length as well: the issue must be neither lost nor reported twice.
  expect(findingsIn(next).at(-1)?.data.reported_issues).toMatchObject([{ title: 'The total is wrong' }]);
  // An empty list matches only an empty one, so no agent may be left over as unfinished.
  expect(next.session.unfinishedWork).toMatchObject({ children: [] });
  expect(next.runtime.chat.wait).toBeUndefined();
});

// ---- Replies

const QUESTION = 'What shall I click on the order?';
/**
 * Brings a conversation to the point where its only agent has opened two places and stands still
 * with a question. The places serve later checks of what a successor is told.
 */
const waiting = async (question = QUESTION, more = {}): Promise<Chat> => {
  const chat = begin({ explorer: () => [open('orders'), open('orders/1'), ask(question, more)] });
  await send(chat, 'Test the orders');
  return chat;
};

const STOPPED =
  'Stopped at your request. The task was not completed because the required input was not provided.';
const ANSWER = 'The lead agent answers.';
/** Nobody takes the word of a model alone for that. */
const NO_RESULT = 'You have asked for "Test the orders", and there is no result of that yet.';

// `agents` includes the one that asked, so 2 means that the task went on and 1 that nobody was
// sent out. With an empty label the model gives no help, and the stop words must be understood
// without it. An unreadable label such as "no token" counts as an answer to the question. Only a
// stop, an answer or a change of subject ends the wait; a question back or a plea for time keeps
// it.
test.each<[reply: string, label: string, { last: string; agents: number; waits: boolean }]>([
  ['Stop!', '', { last: STOPPED, agents: 1, waits: false }],
  ['отмена', '', { last: STOPPED, agents: 1, waits: false }],
  ['Cancel my order', 'ANSWER', { last: 'Findings', agents: 2, waits: false }],
  ['das zweite', 'no token', { last: 'Findings', agents: 2, waits: false }],
  ['warte', 'WAIT', { last: `Take your time. ${QUESTION}`, agents: 1, waits: true }],
  ['Which order?', 'QUESTION', { last: ANSWER, agents: 1, waits: true }],
  ['Can we ship?', 'VERDICT', { last: NO_RESULT, agents: 1, waits: true }],
  ['Never mind, what about the cart?', 'OTHER', { last: ANSWER, agents: 1, waits: false }],
])('the reply "%s" is understood', async (reply, label, { last, agents, waits }) => {
  // The scripted sentence shows up only where the lead agent gets to speak, which tells those
  // replies from the ones that the code settles itself.
  const chat = begin({ label, script: [say(ANSWER)] }, await waiting());
  await send(chat, reply);
  expect(said(chat).at(-1)).toBe(last);
  expect(sentOut(chat)).toHaveLength(agents);
  expect(chat.runtime.chat.wait !== undefined).toBe(waits);
});

// Here "cancel" is also one of the choices. "Cancel it" repeats an option and is labelled as an
// answer, so the task goes on. The bare "cancel", labelled OTHER, stops it, and "Stop!" does so
// even when the model calls it an answer.
test.each([
  ['Cancel it', 'ANSWER', 'Findings'],
  ['cancel', 'OTHER', STOPPED],
  ['Stop!', 'ANSWER', STOPPED],
])('"Shall I keep the order, or cancel it?" "%s", which is an %s', async (reply, label, last) => {
  const options = ['Keep it', 'Cancel it'];
  const chat = begin({ label }, await waiting('Shall I keep the order, or cancel it?', { options }));
  await send(chat, reply);
  expect(said(chat).at(-1)).toBe(last);
});

// A link in a reply is not yet a move: the first one is passed to the agent, and the app's address
// stays. Only the label with ELSEWHERE and TEST_AT_1 moves the tests to the new host, which the
// reply names without a scheme.
test.each([
  ['https://mail.test/confirm', 'ANSWER', 'https://shop.test'],
  ['sorry, its on staging.new.test', 'ELSEWHERE QA_TASK_CONTINUATION TEST_AT_1', 'https://staging.new.test'],
])('after the reply "%s" tests go on where the app is', async (reply, label, address) => {
  const chat = begin({ label, script: [say('All right.'), spawn('Orders')] }, await waiting());
  await send(chat, reply);
  expect(readBy(chat)).toContain(reply);
  const { config, unfinishedWork } = chat.session;
  // Compares origins only, so a path in the stored address does not matter.
  expect(new URL(config.initialUrl!).origin).toBe(address);
  expect(unfinishedWork).not.toHaveProperty('places');
});

test('what comes in place of an answer is understood like any other message', async () => {
  const chat = begin(
    {
      script: [spawn('Cart')],
      // The message is sorted twice. Held against the waiting question it is OTHER, and only then
      // is it read as a new request, where PHONE_SIZE comes in. A single label could not play both
      // parts.
      question(prompt) {
        if (!prompt.includes('exactly one token')) return undefined;
        return say(prompt.includes('It stands still') ? 'OTHER' : 'QA_TASK_SPECIFIC PHONE_SIZE');
      },
    },
    await waiting(),
  );
  await send(chat, 'Never mind, test the cart on a phone');
  // The token has to reach the browser itself: the last action runs at the width of a phone.
  expect(chat.browserActions.at(-1)?.config.screenWidth).toBe(390);
});

test('the reply to what the lead agent has asked in between is not for the agent that waits', async () => {
  // The label QUESTION keeps the agent waiting while the lead agent puts a question of its own, so
  // two questions are open when "staging" arrives.
  const chat = begin({ label: 'QUESTION', script: [ask('Staging or production?')] }, await waiting());
  await send(chat, 'How does it stand?');
  chat.script(say(ANSWER));
  await send(chat, 'staging');
  // Takes the last request that had no tools. Its prompt must hold both the agent's question and
  // the later one, as nothing else tells which of them "staging" answers.
  const read = JSON.stringify(chat.requests.filter(({ tools }) => !tools?.length).at(-1)?.prompt);
  expect(read).toContain(`Its question: ${QUESTION}`);
  expect(read).toContain('What the user has read since: Staging or production?');
  // Still just the agent that asked first: "staging" did not send its task on.
  expect(sentOut(chat)).toHaveLength(1);
});

test('an obstacle that is gone is no answer for an agent that waits for something else', async () => {
  // The hook reads this anew at each screenshot, so one runtime can lose the app and find it again
  // without a restart.
  let isDown = false;
  const asks = await waiting();
  const chat = begin(
    {
      label: 'QUESTION',
      script: [spawn('Search')],
      atMoment(name) {
        if (isDown && name === 'screenshot')
          throw new Error('net::ERR_CONNECTION_REFUSED at https://shop.test/');
      },
    },
    asks,
  );
  // Set only now, after the first agent has asked, so that the obstacle meets the search alone.
  isDown = true;
  await send(chat, 'How does it stand? Test the search, too');
  expect(said(chat).at(-1)).toContain('Is the app running?');
  isDown = false;
  chat.script(spawn('Search'));
  await send(chat, "it's running again");
  // The first entry is the agent that waits. Search appears twice, before the obstacle and after
  // it, and no entry shows the waiting task being taken up.
  expect(sentOut(chat).map(({ text }) => text)).toEqual([
    expect.any(String),
    'Spawning explorer: Search',
    'Spawning explorer: Search',
  ]);
  expect(chat.runtime.chat.wait).toMatchObject({ question: QUESTION });
});

test('nor is it while another agent is still at work', async () => {
  // Counts screenshots, so that the first one succeeds and later ones fail: one of the two agents
  // gets to its model, and the other meets the obstacle.
  let looks = 0;
  let isDown = true;
  const [cart, search] = ['Cart', 'Search'].map(label =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `Test ${label}`, background: true }),
  );
  const chat = begin(
    {
      label: 'ANSWER',
      script: [[...cart!, ...search!]],
      // An agent that reaches its model stays there until the turn is aborted. This keeps one at
      // work while the other reports the obstacle.
      async atMoment(name) {
        if (name === 'screenshot' && ++looks > 1 && isDown)
          throw new Error('net::ERR_CONNECTION_REFUSED at https://shop.test/');
        const { signal } = chat.runtime.turn;
        if (name === 'explorer') await new Promise(resolve => signal.addEventListener('abort', resolve));
      },
    },
    await waiting(),
  );
  // Not awaited, because the agent that hangs keeps the turn open; the obstacle is polled for
  // instead.
  const first = send(chat, '[retest:i1] Test the cart and the search');
  await expect.poll(() => said(chat).at(-1)).toContain('Is the app running?');
  isDown = false;
  chat.script(say('On my way.'));
  await send(chat, "it's running again");
  await first;
  expect(said(chat).at(-1)).toBe('On my way.');
  // The news about the app went to the lead agent alone, and the waiting agent's question below is
  // still open.
  expect(readBy(chat)).not.toContain('running again');
  expect(chat.runtime.chat.wait).toMatchObject({ question: QUESTION });
});

test('agents that work side by side ask one after the other, and each goes on where it stood still', async () => {
  const actions: BrowserActionRequest[] = [];
  const closed: string[] = [];
  const computerUseService = {
    ...fakeBrowser(actions, async () => {}),
    // Records which browser sessions are closed, so the test can tell a kept page from a new one.
    async cleanupSession(id: string) {
      closed.push(id);
    },
  };
  const scope = {
    areas: ['Cart', 'Import', 'Orders'].map(name => ({ ...orders, name, requires_auth: false })),
    needs: [],
    initial_plans: ['Cart', 'Import', 'Orders'].map(name => ({
      area: name,
      url: `https://shop.test/${name}`,
      focus: [],
    })),
  };
  // Cart is missing here and therefore runs through without a question.
  const questions = { Import: 'Please attach the CSV file', Orders: 'Which order may I cancel?' };
  const chat = begin({
    label: 'ANSWER',
    config: { parallelChildren: true },
    deps: { computerUseService },
    script: [callTool('present_checkpoint', { type: 'scope', title: 'Scope', data: scope })],
    // One function plays all agents and decides by the task text. An agent asks until its prompt
    // contains `asked: "…"` with its own question, the form in which a reply is handed on, and
    // finishes from then on.
    explorer(task) {
      const [area, question] = Object.entries(questions).find(([name]) => task.includes(`/${name} `)) ?? [];
      return question && !task.includes(`asked: "${question}"`) ? [open(area!), ask(question)] : finish;
    },
  });
  await send(chat, 'Test cart, import and orders');
  // Import and Orders run side by side, so either may ask first. The test takes what came and
  // derives the other from it.
  const first = said(chat).at(-1);
  expect(Object.values(questions)).toContain(first);
  // No card may appear while questions are open, or it would tell of areas that are still being
  // tested.
  expect(findingsIn(chat)).toEqual([]);
  const { childId } = chat.runtime.chat.wait!;
  // The browser of the agent that waits has to stay open, since its successor goes on with the
  // same page.
  expect(closed).not.toContain(`chat:${childId}`);

  await send(chat, 'here it is', [file]);
  // The last action after the answer used the waiting agent's own session, and that session is
  // closed once the task is done.
  expect(actions.at(-1)?.sessionId).toBe(`chat:${childId}`);
  expect(closed).toContain(`chat:${childId}`);
  expect(said(chat).at(-1)).toBe(Object.values(questions).find(question => question !== first));

  await send(chat, 'the second one');
  // After both answers a single card covers the areas, including Cart, which was finished long
  // before.
  const { tested_areas, verdict } = findingsIn(chat).at(-1)!.data;
  expect(tested_areas.map(({ status }) => status)).toEqual(['clean', 'clean', 'clean']);
  expect(verdict.not_tested).toEqual([]);
});

test('a question back is answered while one agent waits and another works, and neither is stopped', async () => {
  const release = Promise.withResolvers<void>();
  const [importing, cart] = ['Import', 'Cart'].map(label =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `Test ${label}`, background: true }),
  );
  const chat = begin({
    // Three kinds of prompt are told apart: one that does not sort at all, one that holds a reply
    // against the waiting question, and one that sorts a message by itself. The middle kind gives
    // QUESTION for "How far are you?" and ANSWER for the file.
    question(prompt) {
      if (!prompt.includes('exactly one token')) return undefined;
      if (prompt.includes('It stands still'))
        return say(prompt.includes('reply: How') ? 'QUESTION' : 'ANSWER');
      return say(prompt.includes('How far') ? 'CONVERSATION' : 'QA_RECORDS');
    },
    script: [[...importing!, ...cart!]],
    explorer: task => {
      if (task.includes('Test Import') && !task.includes('here it is'))
        return [open('import'), ask(WHICH_FILE)];
      return finish;
    },
    // Agents are held as soon as the question is out, which keeps Cart at work until the test lets
    // it go.
    async atMoment(name) {
      if (name === 'explorer' && said(chat).includes(WHICH_FILE)) await release.promise;
    },
  });
  const turn = send(chat, 'Test import and cart');
  await expect.poll(() => said(chat)).toContain(WHICH_FILE);
  chat.script(say('The cart is being tested.'));
  // The answer to this must arrive before `release`, which shows that the lead agent speaks while
  // one agent waits and another works.
  const aside = send(chat, 'How far are you?');
  await expect.poll(() => said(chat)).toContain('The cart is being tested.');
  const answered = send(chat, 'here it is');
  release.resolve();
  await Promise.all([turn, aside, answered]);
  expect(
    findingsIn(chat)
      .at(-1)
      ?.data.tested_areas.map(({ status }) => status),
  ).toEqual(['clean', 'clean']);
  // Import, Cart and the successor of Import: the question in between has started nobody again.
  expect(sentOut(chat)).toHaveLength(3);
});

test('a password for a waiting agent is read by no model, also while another agent works', async () => {
  const release = Promise.withResolvers<void>();
  const [importing, cart] = ['Import', 'Cart'].map(label =>
    callTool('spawn_agent', { type: 'explorer', label, prompt: `Test ${label}`, background: true }),
  );
  const question = 'What is the password for dana?';
  const chat = begin({
    label: 'ANSWER',
    script: [[...importing!, ...cart!]],
    // The agent asks until its task contains "[project", the start of what takes the password's
    // place. It would ask forever if the reply did not arrive in that form.
    explorer: task => (task.includes('Test Import') && !task.includes('[project') ? [ask(question)] : finish),
    async atMoment(name) {
      if (name === 'explorer' && said(chat).includes(question)) await release.promise;
    },
  });
  const turn = send(chat, 'Test import and cart');
  await expect.poll(() => said(chat)).toContain(question);
  // This aside holds a password as well, "builder", so both a question back and an answer are
  // covered.
  const aside = send(chat, 'How far are you, and does bob@shop.test / builder work?');
  const answered = send(chat, 'kettle');
  release.resolve();
  await Promise.all([turn, aside, answered]);
  // Proves that a replacement did reach a model; otherwise the next check could pass merely
  // because nothing was handed on.
  expect(JSON.stringify(chat.requests)).toContain('project credential');
  // Looks through the requests and the emitted events. The 60 characters before a hit are part of
  // the match, so a failure shows where the word got in.
  expect(
    JSON.stringify([chat.requests, chat.sinkEvents]).match(/.{60}(?:kettle|builder)/)?.[0],
  ).toBeUndefined();
});

test('whoever was answered goes on at once, also while another agent has the shared browser', async () => {
  const release = Promise.withResolvers<void>();
  const actions: BrowserActionRequest[] = [];
  // Holds the browser while the latest action belongs to the shared session, so that the agent
  // using it cannot finish before `release`.
  const computerUseService = fakeBrowser(actions, async () => {
    if (actions.at(-1)?.sessionId === 'chat:child-browser') await release.promise;
  });
  const importing = { type: 'explorer', label: 'Import', prompt: 'Test Import', background: true };
  const chat = begin({
    label: 'ANSWER',
    deps: { computerUseService },
    script: [[...callTool('spawn_agent', importing), ...spawn('Sign-up')]],
    explorer: task =>
      task.includes('Test Import') && !task.includes('here it is')
        ? [open('import'), ask(WHICH_FILE)]
        : finish,
  });
  const turn = send(chat, 'Test import and sign-up');
  await expect.poll(() => said(chat)).toContain(WHICH_FILE);
  const answered = send(chat, 'here it is', [file]);
  // Polled before `release`: the successor has read the reply although the shared browser is still
  // taken. If it had to queue for that, this would never come true.
  await expect.poll(() => readBy(chat)).toContain('here it is');
  release.resolve();
  await Promise.all([turn, answered]);
  expect(
    findingsIn(chat)
      .at(-1)
      ?.data.tested_areas.map(({ status }) => status),
  ).toEqual(['clean', 'clean']);
  expect(sentOut(chat)).toHaveLength(3);
});

test('a page that asks for a code is a finding, and no question to the user', async () => {
  // The words sound like a request to the user but quote the page. With status "ok" they must not
  // start a wait.
  const summary = 'The page says "Please paste the verification code", as it should.';
  const report = callTool('assistant_v2_report', { status: 'ok', summary });
  // Keeps the observation and the visit from `finish` and leaves out the click and the draft test
  // case.
  const chat = begin({ explorer: () => [...finish.slice(0, 2), report] });
  await send(chat, 'Test the second factor');
  expect(findingsIn(chat)).toHaveLength(1);
});

/**
 * Tests further up use this too, which works because their bodies run only after the whole module
 * is loaded.
 */
const WHICH_FILE = 'Which file shall I import?';
const obstacle = { attempted: 'Everything', obstacle: 'There is no file', question: 'Where is it?' };

test.each([
  ['asks again', ask(WHICH_FILE), WHICH_FILE],
  ['comes back without a question', callTool('exploration_blocked', obstacle), 'I still need the file'],
])('an agent that %s does so twice, and the file may still come', async (_how, answer, question) => {
  const first = begin({ explorer: () => [open('import'), ask(WHICH_FILE)] });
  await send(first, 'Test the import');
  const second = begin({ label: 'ANSWER', explorer: () => [answer] }, first);
  await send(second, 'here it is');
  expect(said(second).at(-1)).toContain(question);
  await send(second, 'I sent it');
  expect(said(second).at(-1)).toContain("I couldn't proceed without the required file");
  const third = begin({}, second);
  await send(third, '', [file]);
  expect(said(third).at(-1)).toBe('Findings');
  expect(readBy(third)).toContain('I sent it');
});

// With `autoApprove` nobody is asked, so the open question has to end up as the reason in
// `not_tested`, and a card appears in the first turn.
test('where nobody is there to answer, the findings say what was missing', async () => {
  const chat = begin({ config: { autoApprove: true }, explorer: () => [open('import'), ask('Which file?')] });
  await send(chat, 'Test the import');
  const reason = 'It waited for an answer: Which file?';
  expect(findingsIn(chat).at(-1)?.data.verdict.not_tested).toMatchObject([{ reason }]);
});

// ---- In the middle

const fail = (when: string, message: string) => (moment: string) => {
  if (moment === when) throw new Error(message);
};
/**
 * Never settles once an agent asks its model, so the turn stays open; other moments pass with
 * false.
 */
const hang = (moment: string) => moment === 'explorer' && new Promise(() => {});

// The third entry says how a turn that hangs is interrupted. For the killed application it does
// nothing but still has to be there, since its presence keeps the test from awaiting a turn that
// never ends.
test.each<[string, Part, ((chat: Chat) => unknown)?]>([
  ['the application is killed', { atMoment: hang }, () => {}],
  ['the user stops it', { atMoment: hang }, ({ runtime }) => runtime.stop('user_stopped')],
  ['the model fails', { atMoment: fail('explorer', 'No credit left') }],
  [
    'the app is not running',
    { atMoment: fail('screenshot', 'net::ERR_CONNECTION_REFUSED at https://shop.test/') },
  ],
])('%s after the answer: "continue" is enough', async (_name, middle, interrupt) => {
  const second = begin({ label: 'ANSWER', ...middle }, await waiting());
  const turn = send(second, 'The blue button');
  // Two agents sent out means that the answer was accepted and the successor is under way, which
  // is the moment to interrupt. Without an interruption the turn ends by itself.
  await (interrupt ? expect.poll(() => sentOut(second)).toHaveLength(2) : turn);
  await interrupt?.(second);

  const third = begin({ label: 'ANSWER' }, second);
  await send(third, 'continue');
  // The third agent needs the original task, the answer given before the failure and the places of
  // the first agent, though the user has only said "continue".
  const told = ['Test the orders', 'The blue button', '- Open orders/1'];
  expect(told.filter(text => !readBy(third).includes(text))).toEqual([]);
  expect(said(third).at(-1)).toBe('Findings');
});

test('what was done after the answer stays done when that agent fails as well', async () => {
  let calls = 0;
  // The first two answers, both visits, go through, and the third request to the model fails. The
  // successor thus leaves work of its own behind.
  const failLater = (moment: string) => {
    if (moment !== 'explorer') return;
    calls += 1;
    if (calls > 2) throw new Error('No credit left');
  };
  const explorer = () => [open('orders/1/blue'), open('orders/1/sent'), ...finish];
  const second = begin({ label: 'ANSWER', explorer, atMoment: failLater }, await waiting());
  await send(second, 'The blue button');

  const third = begin({ label: 'ANSWER' }, second);
  await send(third, 'continue');
  // The escaped line break after "orders/1" matters: without it, "orders/1/blue" would match as
  // well, and the loss of the first agent's step would go unseen.
  const told = ['The blue button', '- Open orders/1\\n', '- Open orders/1/blue', '- Open orders/1/sent'];
  expect(told.filter(text => !readBy(third).includes(text))).toEqual([]);
});

test('a stop ends the wait for a mail at once, and nobody is sent out after it', async () => {
  const { config, explorer } = CASES['a verification mail']!.before;
  const chat = begin({ config, explorer, deps: { emailService: inbox() } });
  await send(chat, 'Test the sign-up');
  // Set only after the agent has asked. The interval is read anew when the wait is resumed, so
  // this turn pauses for a full minute unless the stop cuts it short.
  vi.stubEnv('EMAIL_WAIT_RETRY_MS', '60000');
  const turn = send(chat, 'Wait another 3 minutes and check again');
  await expect.poll(() => said(chat).at(-1)).toContain('Waiting 1 minute for the verification email');
  await chat.runtime.stop('user_stopped');
  // Settles well before the minute is over only if the pause listens to the abort signal.
  await turn;
  // Nobody had to be left behind.
  expect(JSON.stringify(chat.sinkEvents)).not.toContain('stop_timeout');
  expect(sentOut(chat)).toHaveLength(1);
  // The stop ends the turn, not the wait: a later message can still take the task up.
  expect(chat.runtime.chat.wait).toBeDefined();
});

// ---- One of several areas

test('a stop before anybody has tested anything leaves no area out of the card', async () => {
  const areas = ['Orders', 'Search'].map(name => ({ ...orders, name, requires_auth: false }));
  const initial_plans = areas.map(({ name }) => ({ area: name, url: orders.url, focus: [] }));
  const data = { areas, needs: [], initial_plans };
  const chat = begin({
    label: 'QA_RECORDS',
    script: [callTool('present_checkpoint', { type: 'scope', title: 'Scope', data })],
    // The issue is on record, but the agent asks before it reports, so no area counts as tested
    // when the stop comes.
    explorer: () => [reportIssue, ask('Which order?')],
  });
  await send(chat, 'Test orders and search');
  await send(chat, 'stop');
  const notTested = findingsIn(chat).at(-1)?.data.verdict.not_tested;
  // The order is checked too: Search comes before Orders, whose agent had asked.
  expect(notTested?.map(({ area }) => area)).toEqual(['Search', 'Orders']);
});

// The list of areas left untested also steers the other checks: when it is empty, the three areas
// must be clean and the verdict must be to ship.
test.each([
  ['the second one', []],
  ['stop', ['Search: Stopped by user', 'Orders: It waited for an answer: Which order?']],
])('after the reply "%s" one card tells of all areas', async (reply, notTested) => {
  const areas = ['Cart', 'Orders', 'Search'].map(name => ({ ...orders, name, requires_auth: false }));
  const initial_plans = areas.map(({ name }) => ({
    area: name,
    url: `https://shop.test/${name}`,
    focus: [],
  }));
  const data = { areas, needs: [], initial_plans };
  const first = begin({
    label: 'QA_TASK_BROAD',
    script: [callTool('present_checkpoint', { type: 'scope', title: 'Scope', data })],
    // Only the task for Orders contains "/Orders". Cart goes through `finish`, so one area is done
    // before the restart and has to appear on the card that comes after it.
    explorer: task => (task.includes('/Orders') ? [open('orders'), ask('Which order?')] : finish),
  });
  await send(first, 'Test it all');
  const next = begin({ label: 'ANSWER' }, first);
  await send(next, reply);

  const { tested_areas, verdict } = findingsIn(next).at(-1)!.data;
  const clean = tested_areas.filter(({ status }) => status === 'clean').map(({ name }) => name);
  // The order of the areas is left open here, whereas the reasons below have to come in exactly
  // the order given.
  expect(clean).toEqual(
    expect.arrayContaining(notTested.length > 0 ? ['Cart'] : ['Cart', 'Orders', 'Search']),
  );
  expect(verdict.not_tested.map(({ area, reason }) => `${area}: ${reason}`)).toEqual(notTested);
  expect(verdict.recommendation === 'ship').toBe(notTested.length === 0);
});
