/*
 * Runs messages through noting down, delivery, resumption and recall, with a fake agent in place
 * of a real one. Each test looks at where the text ends up: with the agent, still under way, back
 * in the message box or stored in the chat. The store and the chat records are the real modules
 * and outlive a single test, so every test starts with a session of its own, and tests that change
 * the web client or the account state put them back when they finish.
 */
import { TypedEmitter } from '@zorvanta/engine-core';
import { type AttachmentMeta, type ChatMessage, type ChatSession, newId } from '@zorvanta/shared-types';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { setWebClient } from '../../bridge/webClient.ts';
import { llmAccessService, wasManagedAtom } from '../../llm/llmAccess.ts';
import { DEFAULT_SESSION_CONFIG } from '../../projects/chatSessionConfig.ts';
import { FakeWebService, json } from '../../records/cloud/webService.fixture.ts';
import { chatRepo } from '../../records/index.ts';
import { authStateAtom, llmAccessAtom } from '../../state/account.ts';
import { appStore } from '../../state/appStore.ts';
import { toastsAtom } from '../../state/toasts.ts';
import type { ChatAgent, ChatAgentEvents } from '../turns/chatAgent.ts';
import { type AgentOrchestrator, setAgentOrchestrator } from '../turns/chatAgents.ts';
import { chatDraftOfSessionAtom } from './chatDrafts.ts';
import {
  addOutgoingMessage,
  deliverMessage,
  outgoingOfSessionAtom,
  recallOutgoingMessages,
  resumeOutgoingMessages,
} from './outgoingMessages.ts';

let session: ChatSession;
/** What the agent was given, in this order. */
let received: string[];
let receivedFiles: AttachmentMeta[];

beforeEach(async () => {
  session = await chatRepo.createSession('p1', DEFAULT_SESSION_CONFIG);
  received = [];
  // With `initialized` set, delivery goes ahead at once instead of waiting up to five seconds for
  // the key to be known.
  appStore.set(llmAccessAtom, access => ({ ...access, initialized: true, hasKey: true }));
  agentThat({ takesMessages: true });
});

const agentThat = (behaviour: { takesMessages: boolean }) => useAgent(async () => recordingAgent(behaviour));

/**
 * Imitates the one habit of an agent that delivery relies on: it stores the user's message and
 * announces it with `message:added`. That event is what takes the message off the outgoing list.
 */
function recordingAgent({ takesMessages }: { takesMessages: boolean }): ChatAgent {
  const emitter = new TypedEmitter<ChatAgentEvents>();
  return Object.assign(emitter, {
    isRunning: false,
    async sendMessage({ id: sessionId }: ChatSession, text: string, files: AttachmentMeta[] = []) {
      received.push(text);
      receivedFiles = files;
      // The text is recorded by now, but no copy is stored or announced, so delivery finds the
      // message still outgoing and returns it to the draft.
      if (!takesMessages) return;
      // Role, text and a time no earlier than the sending are what delivery compares. The id is a
      // new one and plays no part.
      const message: ChatMessage = { id: newId('msg'), sessionId, role: 'user', text, timestamp: Date.now() };
      await chatRepo.addMessage(message);
      emitter.emit('message:added', { sessionId, message });
    },
    stop: async () => {},
    truncateBeforeResubmit: async () => {},
  });
}

/**
 * Leaves `areElsewhere` out, so the search for obstacles is skipped unless a test sets an
 * orchestrator of its own.
 */
function useAgent(getOrCreateAgent: AgentOrchestrator['getOrCreateAgent']): void {
  setAgentOrchestrator({ getOrCreateAgent, getExistingAgent: () => null, removeAgent: () => {} });
}

/**
 * Only notes the message down. Without a delivery after it, the store looks as it does when the
 * page went away in between.
 */
const write = (text: string) => addOutgoingMessage(session.id, { text, attachments: [] });
const outgoing = () =>
  appStore
    .get(outgoingOfSessionAtom)(session.id)
    .map(message => message.text);
const draft = () => appStore.get(chatDraftOfSessionAtom)(session.id).text;

test('a message that the agent has taken is no longer under way', async () => {
  await deliverMessage(session, write('run'));
  expect({ received, outgoing: outgoing(), draft: draft() }).toEqual({
    received: ['run'],
    outgoing: [],
    draft: '',
  });
});

test.each([
  { problem: 'the agent does not take it', arrange: () => agentThat({ takesMessages: false }) },
  { problem: 'there is no agent', arrange: () => useAgent(() => Promise.reject(new Error('no model'))) },
])('a message goes back to the message box when $problem', async ({ arrange }) => {
  arrange();
  // Resolves even when the agent cannot be had: the rejection is caught on the way, and the
  // message is returned afterwards.
  await deliverMessage(session, write('test the cart'));
  expect({ outgoing: outgoing(), draft: draft() }).toEqual({ outgoing: [], draft: 'test the cart' });
});

test('of two equal messages each is sent once', async () => {
  // The two have different ids and hence different locks, so neither delivery shuts the other out.
  await Promise.all([deliverMessage(session, write('again')), deliverMessage(session, write('again'))]);
  expect(received).toEqual(['again', 'again']);
  expect({ outgoing: outgoing(), draft: draft() }).toEqual({ outgoing: [], draft: '' });
});

test('a message that was under way when the page went away is sent once, however often the chat is opened', async () => {
  write('look around');
  // Both calls see the same message, but its lock goes to one of them; the other does not wait for
  // it and leaves the message alone. The third call comes after the message has been dropped.
  await Promise.all([resumeOutgoingMessages(session), resumeOutgoingMessages(session)]);
  await resumeOutgoingMessages(session);
  expect(received).toEqual(['look around']);
});

test('messages that were under way when the page went away are sent in their order', async () => {
  const slow = Promise.withResolvers<ChatAgent>();
  // The first request for an agent gets the slow one and the second gets one that is ready, so the
  // later message could overtake the earlier if it did not wait its turn.
  const agents = [slow.promise, Promise.resolve(recordingAgent({ takesMessages: true }))];
  useAgent(() => agents.shift()!);
  write('test the cart');
  write('only as a guest');
  const resuming = resumeOutgoingMessages(session);
  // Gives the second message time to arrive too early, which the final order would show.
  await new Promise(resolve => setTimeout(resolve, 100));
  slow.resolve(recordingAgent({ takesMessages: true }));
  await resuming;
  expect(received).toEqual(['test the cart', 'only as a guest']);
});

test('a message that the agent had already stored is not sent again', async () => {
  const { text, timestamp } = write('look around');
  // An equal timestamp is enough, since a copy counts from the moment of sending onwards. The id
  // differs on purpose: the match goes by role, text and time.
  await chatRepo.addMessage({ id: 'stored', sessionId: session.id, role: 'user', text, timestamp });
  await resumeOutgoingMessages(session);
  expect({ received, outgoing: outgoing(), draft: draft() }).toEqual({
    received: [],
    outgoing: [],
    draft: '',
  });
});

test('stopping before the agent is there keeps the message from ever being sent', async () => {
  const { promise, resolve: start } = Promise.withResolvers<ChatAgent>();
  const getOrCreateAgent = vi.fn(() => promise);
  useAgent(getOrCreateAgent);
  const delivery = deliverMessage(session, write('delete all orders'));
  // Delivery must already be waiting for the agent, otherwise the recall would come before the
  // moment this test is about.
  await expect.poll(() => getOrCreateAgent).toHaveBeenCalled();
  recallOutgoingMessages(session.id);
  // The agent arrives after the recall. Delivery checks again whether the message is outgoing and
  // ends without sending; the draft holds the text once, because a message that is no longer
  // outgoing is not returned again.
  start(recordingAgent({ takesMessages: true }));
  await delivery;
  expect({ received, draft: draft() }).toEqual({ received: [], draft: 'delete all orders' });
});

// The last two show the edges of the pattern: in `localhost.example.com` a dot follows where only
// a port, a slash, a space or the end may, and in `root@localhost` the `@` before the name rules
// it out.
test.each([
  ['Test http://localhost:3000/cart', true],
  ['Does 127.0.0.1 answer', true],
  ['Test localhost.example.com', false],
  ['Write to root@localhost', false],
])('agents elsewhere are not asked for the user’s own machine: "%s"', async (text, isRefused) => {
  // `areElsewhere` is what makes delivery look for obstacles at all.
  const agents = { getExistingAgent: () => null, removeAgent: () => {}, areElsewhere: true };
  const getOrCreateAgent = async () => recordingAgent({ takesMessages: true });
  setAgentOrchestrator({ ...agents, getOrCreateAgent });
  await deliverMessage(session, write(text));
  expect({ received, outgoing: outgoing(), draft: draft() }).toEqual({
    received: isRefused ? [] : [text],
    outgoing: [],
    draft: '',
  });
  // A refused message is stored with the note below it and does not return to the box. One that
  // goes through is stored by the agent alone, so it appears once.
  const said = (await chatRepo.listMessages(session.id)).map(message => message.text);
  expect(said).toEqual([text, ...(isRefused ? ['Localhost testing requires the desktop app.'] : [])]);
});

test('agents elsewhere are not asked for a project on the user’s own machine, whatever the message says', async () => {
  const agents = { getExistingAgent: () => null, removeAgent: () => {}, areElsewhere: true };
  setAgentOrchestrator({ ...agents, getOrCreateAgent: async () => recordingAgent({ takesMessages: true }) });
  const config = { ...DEFAULT_SESSION_CONFIG, initialUrl: 'http://127.0.0.1:3000/shop' };
  // Replaces the session from the setup, because the address has to be in the chat's configuration
  // while the text names none.
  session = await chatRepo.createSession('p1', config);
  await deliverMessage(session, write('Test the search'));
  expect({ received, outgoing: outgoing() }).toEqual({ received: [], outgoing: [] });
  expect(await chatRepo.listMessages(session.id)).toMatchObject([
    { text: 'Test the search' },
    { actionName: 'localhost_blocked' },
  ]);
});

test('agents elsewhere get nothing while nobody can say whether the web service still pays for them', async () => {
  const agents = { getExistingAgent: () => null, removeAgent: () => {}, areElsewhere: true };
  setAgentOrchestrator({ ...agents, getOrCreateAgent: async () => recordingAgent({ takesMessages: true }) });
  const service = new FakeWebService();
  setWebClient(service);
  appStore.set(authStateAtom, { status: 'authenticated', user: null, expiresAt: null, error: null });
  // The client and the account state are shared by the whole module, so later tests would inherit
  // them.
  onTestFinished(async () => {
    await llmAccessService.clear();
    setWebClient(undefined);
    appStore.set(authStateAtom, { status: 'unauthenticated', user: null, expiresAt: null, error: null });
  });
  // The page before this one has heard so.
  appStore.set(wasManagedAtom, 1);
  service.answer = () => json({}, 403);
  await deliverMessage(session, write('Look at the cart'));
  const said = await chatRepo.listMessages(session.id);
  expect(said.map(({ actionName, text }) => actionName ?? text)).toEqual([
    'Look at the cart',
    'web_llm_connection_issue',
  ]);
  // Once the service gives an answer again, the same chat gets its next message through. The
  // refused one is not sent along, since it was dropped when it was answered.
  service.answer = () => json({ mode: 'byok' });
  await deliverMessage(session, write('Look once more'));
  expect(received).toEqual(['Look once more']);
});

test('files of the project that a message names go with it, and an unknown one keeps it here', async () => {
  // Both stubs hand the name on, so the stored copy's `originalName` shows which project file was
  // fetched.
  const storeFromPath = vi.fn(async (_session: string, path: string) => ({ id: path, originalName: path }));
  const attachments = { fetchRemoteCopy: async (_url: string, name: string) => name, storeFromPath };
  vi.stubGlobal('desktopAPI', { attachments });
  const service = new FakeWebService();
  service.answer = () => json({ files: [{ id: 'pf_1', name: 'menu.pdf', r2Url: '/menu', version: 1 }] });
  // Without a web client, names in braces are not looked up and no copies are made.
  setWebClient(service);
  onTestFinished(() => {
    setWebClient(undefined);
    vi.unstubAllGlobals();
  });
  // Written with a capital although the project lists `menu.pdf`: the tag is resolved all the
  // same, and the text reaches the agent unchanged.
  await deliverMessage(session, write('Compare {{Menu.pdf}}'));
  expect({ received, files: receivedFiles }).toEqual({
    received: ['Compare {{Menu.pdf}}'],
    files: [expect.objectContaining({ originalName: 'menu.pdf' })],
  });
  // The unknown name makes the copying fail before the agent is called, so the count stays at 1
  // and the text returns to the box.
  await deliverMessage(session, write('Compare {{gone.pdf}}'));
  expect({ received: received.length, draft: draft() }).toEqual({
    received: 1,
    draft: 'Compare {{gone.pdf}}',
  });
  // The latest toast is the one to check, as the list may hold earlier ones.
  expect(appStore.get(toastsAtom).at(-1)?.message).toBe('Unknown file {{gone.pdf}} — check Project Files');
});
