// What a child's end asks of the user, and how its work goes on after the answer.
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test, vi } from 'vitest';
import type { IComputerUseService } from '../../contracts/browserService.ts';
import {
  type CoordinatorOptions,
  callTool,
  newCoordinator,
  StoredWorld,
  say,
} from '../coordinator.fixture.ts';
import { spawn } from './spawn.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'warn').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

const cart = { type: 'explorer', label: 'Cart', prompt: 'Test the cart' } as const;
const report = callTool('assistant_v2_report', { status: 'ok', summary: 'Done.' });

const questions = (messages: readonly ChatMessage[]) =>
  messages.filter(({ role, childAgent }) => role === 'model' && !childAgent);

/** The page's address leads nowhere. */
const failingBrowser = (error: string): IComputerUseService => ({
  invoke: () => Promise.reject(new Error(`page.goto: net::${error} at http://localhost:3000/`)),
  cleanupSession: async () => {},
});

async function failWith(error: string, options: Partial<CoordinatorOptions> = {}) {
  const deps = { computerUseService: failingBrowser(error), ...options.deps };
  const chat = newCoordinator({ ...options, deps });
  const end = await chat.beginTurn();
  chat.runtime.turn.goal = 'Test the cart';
  const outcomes = [];
  for (const label of ['Cart', 'Orders']) {
    outcomes.push(await spawn(chat.runtime, { session: chat.session, args: { ...cart, label } }));
  }
  await end();
  return { ...chat, asked: questions(chat.store.messages), outcomes };
}

test.for([
  ['ERR_NAME_NOT_RESOLVED', "I couldn't reach localhost:3000 — DNS didn't resolve. Which URL should I use?"],
  ['ERR_CONNECTION_REFUSED', "I couldn't connect to localhost:3000. Is the app running?"],
  ['ERR_UNSAFE_PORT', 'no browser opens anything at this port'],
  [
    'ERR_INVALID_AUTH_CREDENTIALS',
    'localhost:3000 asks for a user name and a password before it shows any page.',
  ],
] as const)('%s: the user is asked once, and the task waits for the answer', async ([error, question]) => {
  const { asked, outcomes, store } = await failWith(error);
  expect(asked).toMatchObject([
    { text: expect.stringContaining(question), actionName: 'pause_for_url_correction' },
  ]);
  expect(outcomes).toMatchObject([{ halted: true }, { halted: false }]);
  expect(store.session.pauseState).toMatchObject({
    reason: 'awaiting_url_correction',
    originalUserText: 'Test the cart',
  });
});

test('a child in the background ends the loop with its question', async () => {
  const deps = { computerUseService: failingBrowser('ERR_CONNECTION_REFUSED') };
  const chat = newCoordinator({ deps });
  chat.script(callTool('spawn_agent', { ...cart, background: true }), say('I go on regardless.'));
  await chat.runtime.inLine(chat.session, {
    async work(_turn, session) {
      await chat.runtime.runLoop({ session, maxIterations: 5, isMobile: false, snapshotOnly: false });
    },
  });
  expect(questions(chat.store.messages).map(({ actionName }) => actionName)).toEqual([
    'pause_for_url_correction',
  ]);
});

test('another machine is offered only where there is one', async () => {
  const config = { initialUrl: 'https://shop.internal/' };
  const { asked } = await failWith('ERR_CONNECTION_REFUSED', { store: new StoredWorld(config) });
  expect(asked.map(({ actionName }) => actionName)).toEqual(['pause_for_url_correction']);
  const remote = await failWith('ERR_CONNECTION_REFUSED', {
    store: new StoredWorld(config),
    deps: {
      computerUseService: failingBrowser('ERR_CONNECTION_REFUSED'),
      engineUrl: 'https://engine.test',
    },
  });
  expect(remote.asked.map(({ actionName }) => actionName)).toEqual(['assistant_v2_fallback_offered']);
});

test('a dead link that a child came across stops nobody', async () => {
  const chat = newCoordinator({
    explorer: () => [callTool('navigate', { url: 'https://dead.test/', intent: 'Open the link' }), report],
    atMoment: name => {
      if (name === 'navigate') throw new Error('page.goto: net::ERR_NAME_NOT_RESOLVED at https://dead.test/');
    },
  });
  const end = await chat.beginTurn();
  expect(await chat.answerTo('spawn_agent', cart)).toMatchObject({ status: 'completed' });
  await end();
  expect(questions(chat.store.messages)).toEqual([]);
});

// ---- Questions of a child

const upload = [
  callTool('navigate', { url: 'https://shop.test/upload', intent: 'Open the form' }),
  callTool('ask_user', { question: 'Which file should I upload?' }),
];

test('who takes over in the same browser finds the page as it was left', async () => {
  const chat = newCoordinator({ explorer: task => (task.includes('attached') ? [report] : upload) });
  const end = await chat.beginTurn();
  await chat.answerTo('spawn_agent', cart);
  await end();
  const endNext = await chat.beginTurn();
  const resumes = chat.runtime.turn.childStates.get('child-1');
  const before = chat.browserActions.length;
  const args = { ...cart, prompt: 'Test https://shop.test/form on: the file is attached' };
  await spawn(chat.runtime, { session: chat.session, args, resumes });
  expect(chat.browserActions.slice(before).map(({ action }) => action)).not.toContain('navigate');
  await endNext();
});

test('a child that waits for the user is taken up again after a restart, in a new browser', async () => {
  const chat = newCoordinator({ explorer: () => upload });
  const end = await chat.beginTurn();
  chat.runtime.turn.goal = 'Sell this file';
  const response = await chat.answerTo('spawn_agent', cart);
  expect(response).toMatchObject({ status: 'blocked', halted: true });
  expect(questions(chat.store.messages)).toMatchObject([
    { text: 'Which file should I upload?', actionName: 'ask_user' },
  ]);
  expect(chat.runtime.chat.wait).toMatchObject({
    kind: 'input_wait',
    childId: 'child-1',
    task: 'Sell this file',
    needsSuppliedInput: true,
  });
  await end();

  const startUrls: unknown[] = [];
  const computerUseService: IComputerUseService = {
    async invoke({ config }) {
      startUrls.push(config.initialUrl);
      return { screenshot: 'UE5H', url: 'https://shop.test/upload', aiSnapshot: '- heading "Upload"' };
    },
    cleanupSession: async () => {},
    getStorageState: () => Promise.reject(new Error('Session not found')),
  };
  const next = chat.restart({ explorer: () => [report], deps: { computerUseService } });
  const endNext = await next.beginTurn();
  const resumes = next.runtime.turn.childStates.get('child-1');
  const args = { ...cart, prompt: 'Go on: the file is attached' };
  expect(await spawn(next.runtime, { session: next.session, args, resumes })).toMatchObject({
    child: { id: 'child-2', label: 'Cart', status: 'completed' },
  });
  expect(startUrls[0]).toBe('https://shop.test/upload');
  const task = JSON.stringify(next.requests.at(-1)?.prompt);
  expect(task.includes('The last page was https://shop.test/upload')).toBe(true);
  await endNext();
});

test('an app that goes down is no tested one, whatever its agent reports', async () => {
  const url = 'https://shop.test/cart';
  const failedRequests = [{ method: 'GET', url, error: 'net::ERR_CONNECTION_REFUSED' }];
  const chat = newCoordinator({
    deps: {
      computerUseService: {
        invoke: async ({ action }) =>
          action === 'click_at'
            ? {
                screenshot: 'UE5H',
                url: 'chrome-error://chromewebdata/',
                metadata: { events: { failedRequests } },
              }
            : { screenshot: 'UE5H', url: 'https://shop.test/', aiSnapshot: '- heading "Shop"' },
        cleanupSession: async () => {},
      },
    },
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_SPECIFIC') : undefined),
  });
  await chat.runtime.sendMessage(chat.session, 'Test the cart');
  expect(questions(chat.store.messages).at(-1)?.text).toContain("I couldn't connect to shop.test");
  expect([...chat.runtime.turn.childStates.values()]).toMatchObject([{ status: 'failed' }]);
});
