/*
 * Drives the chat page in a real browser with replayed agents. open mounts it over the project
 * that beforeEach has made; the tests then type and click as a user would, and compare what is
 * drawn with what chatRepo has stored. Where order or failure matters, a method of chatRepo or of
 * the agent is replaced by one that waits for a promise or rejects. chatRepo and appStore outlive
 * a single test, so replacements on chatRepo are taken off again and each test gets a project of
 * its own.
 */
import {
  activateChatTabAction,
  addOutgoingMessage,
  appStore,
  changeChatDraftAction,
  chatActivityOf,
  chatDraftOfSessionAtom,
  chatRepo,
  chatTabsAtom,
  chatTabsOfProjectAtom,
  DEFAULT_SESSION_CONFIG,
  getAgentOrchestrator,
  llmAccessAtom,
  outgoingOfSessionAtom,
  type PlatformContextValue,
  PlatformProvider,
  startPlatform,
  upsertProjectAction,
} from '@zorvanta/platform';
import type { AttachmentMeta } from '@zorvanta/shared-types';
import axe from 'axe-core';
import { createStore, Provider as StoreProvider } from 'jotai';
import { StrictMode } from 'react';
import { createMemoryRouter, MemoryRouter, RouterProvider } from 'react-router';
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render, renderHook } from 'vitest-browser-react';
import { installReplayAgents, type ReplayAgent } from '../../../../tests/stand/replay/replayAgent.ts';
import '../../kit/base.css';
import { AssistantSessionController } from '@zorvanta/platform';
import { ClosingChat } from '../../shell/ClosingChat.tsx';
import { ChatTabsHost } from './ChatTabsHost.tsx';
import { beginChat } from './chatStage.fixture.tsx';
import { useTranscriptHost } from './useTranscriptHost.ts';

let platform: PlatformContextValue;
let projectId: string;

beforeAll(async () => {
  platform = await startPlatform();
  installReplayAgents({ stepMs: 30 });
});

// The new id keeps openChats and storedUserTexts from seeing the chats of earlier tests, which
// belong to other projects.
beforeEach(async () => {
  projectId = `p_${crypto.randomUUID()}`;
  appStore.set(chatTabsAtom, {});
  const now = Date.now();
  await appStore.set(upsertProjectAction, {
    id: projectId,
    name: 'Shop',
    defaultUrl: 'https://shop.test',
    createdAt: now,
    updatedAt: now,
  });
});

/**
 * With a message, a chat is begun before the page is mounted. Without one, the page finds what the
 * project already has, which is how tests open it a second time. StrictMode runs effects twice in
 * development, so a message sent from a careless effect would show up as two.
 */
async function open(message?: string) {
  if (message) await beginChat(projectId, message);
  const router = createMemoryRouter([{ path: '/', element: <ChatTabsHost projectId={projectId} /> }]);
  const page = await render(
    <StrictMode>
      <StoreProvider store={appStore}>
        <PlatformProvider {...platform}>
          <div style={{ height: '100vh' }}>
            <RouterProvider router={router} />
            <ClosingChat />
          </div>
        </PlatformProvider>
      </StoreProvider>
    </StrictMode>,
  );
  return { page, box: page.getByRole('textbox', { name: 'Message' }) };
}

const openChats = () => appStore.get(chatTabsOfProjectAtom)(projectId).openSessionIds;

/**
 * Reads from the repository and not from the page, chat by chat in the order of the tabs. Chats
 * that are no longer open are left out.
 */
async function storedUserTexts(): Promise<(string | undefined)[]> {
  const messages = await Promise.all(openChats().map(id => chatRepo.listMessages(id)));
  return messages.flat().flatMap(message => (message.role === 'user' ? [message.text] : []));
}

test('the start page’s message is sent once, in the first chat, and not again when the page is opened anew', async () => {
  const { page } = await open('Look at the search');
  await expect.element(page.getByText('The search works.')).toBeVisible();

  // Opens a second chat, so that the page is later mounted anew with two chats, one of which has
  // had the first message.
  await userEvent.keyboard('{Control>}t{/Control}');
  await expect.element(page.getByText('What are we testing?')).toBeVisible();
  await page.unmount();
  await open();
  expect(await storedUserTexts()).toEqual(['Look at the search']);
  // One chat from the start page and one from the shortcut: opening the page again has added none.
  expect(openChats()).toHaveLength(2);
});

test('what the user writes before the first look around is done in its place', async () => {
  const { id } = await chatRepo.createSession(projectId, DEFAULT_SESSION_CONFIG, {
    kind: 'assistant_v2',
    routingContext: { bootstrapSource: 'welcome_url_form' },
  });
  // Queued before the page is mounted, so the message is already waiting when the chat comes up.
  addOutgoingMessage(id, { text: 'Look at the search', attachments: [] });
  const { page } = await open();
  await expect.element(page.getByText('The search works.')).toBeVisible();
  expect(await storedUserTexts()).toEqual(['Look at the search']);
});

test('a message waits for the one before it, however long that takes', async () => {
  const { page, box } = await open();
  const isStored = Promise.withResolvers<void>();
  // Taken before the spy is set, or the replacement would call itself.
  const { getSession } = chatRepo;
  // Just the first call is held back; later ones reach the real method.
  const store = vi.spyOn(chatRepo, 'getSession').mockImplementationOnce(async id => {
    await isStored.promise;
    return getSession(id);
  });
  onTestFinished(() => store.mockRestore());
  await userEvent.fill(box, 'Look at the search');
  await userEvent.keyboard('{Enter}');
  // The first message has to be on its way, stuck in getSession, before the second is typed.
  // Otherwise the test would not show that one waits for the other.
  await expect.poll(() => store.mock.calls.length).toBeGreaterThan(0);
  await userEvent.fill(box, 'Test the checkout');
  await userEvent.keyboard('{Enter}');
  // Gives the second message time to overtake the first, if it did not wait. The order of the
  // stored texts below would then be reversed.
  await new Promise(resolve => setTimeout(resolve, 300));
  isStored.resolve();
  await expect.element(page.getByRole('heading', { name: 'Checkout' })).toBeVisible();
  expect(await storedUserTexts()).toEqual(['Look at the search', 'Test the checkout']);
});

test('a double click sends one message, which names the chat', async () => {
  const { page, box } = await open();
  await userEvent.fill(box, 'search for green tea and for black tea');
  await userEvent.dblClick(page.getByRole('button', { name: 'Send' }));
  await expect.element(page.getByText('The search works.')).toBeVisible();
  expect(await storedUserTexts()).toEqual(['search for green tea and for black tea']);
  const title = async () => (await chatRepo.getSession(openChats()[0]!))?.title;
  // Six of the eight words are kept and the first letter is raised. The title is polled because it
  // may be stored later than the answer is drawn.
  await expect.poll(title).toBe('Search for green tea and for');
});

test('stopping ends the turn and leaves what stands in the message box', async () => {
  const { page, box } = await open();
  await userEvent.fill(box, 'checkout');
  await userEvent.keyboard('{Enter}');
  // Typed while the turn is running and not sent, so it must outlast the stop and stay out of the
  // stored texts.
  await userEvent.fill(box, 'next thought');
  await expect.element(page.getByText(/New instructions stop the agents/)).toBeVisible();
  await userEvent.click(page.getByRole('button', { name: 'Stop' }));
  await expect.element(page.getByRole('button', { name: 'Stop' })).not.toBeInTheDocument();
  await expect.element(box).toHaveValue('next thought');
  expect(await storedUserTexts()).toEqual(['checkout']);
});

test('an agent that has taken a message and not begun yet can be stopped', async () => {
  const { page, box } = await open();
  await expect.element(box).toBeVisible();
  // The box has to be visible first, since there may be no open chat to take an agent for until
  // then.
  const agent = (await getAgentOrchestrator()!.getOrCreateAgent(openChats()[0]!)) as ReplayAgent;
  const begins = Promise.withResolvers<void>();
  // Reports the user's message as taken, then stays pending until `begins` is resolved. That holds
  // the agent in the gap between the two.
  vi.spyOn(agent, 'sendMessage').mockImplementation(async ({ id: sessionId }, text) => {
    const message = { id: 'taken', sessionId, role: 'user', text, timestamp: Date.now() } as const;
    agent.emit('message:added', { sessionId, message });
    await begins.promise;
  });
  const stop = vi.spyOn(agent, 'stop');
  await userEvent.fill(box, 'checkout');
  await userEvent.keyboard('{Enter}');
  // An empty queue is the sign that the agent has the message. A stop before that would test a
  // message that is still waiting.
  await expect.poll(() => appStore.get(outgoingOfSessionAtom)(openChats()[0]!)).toEqual([]);
  await userEvent.click(page.getByRole('button', { name: 'Stop' }));
  expect(stop).toHaveBeenCalled();
  // Lets the held call return, so that the turn can end and the button can go.
  begins.resolve();
  await expect.element(page.getByRole('button', { name: 'Stop' })).not.toBeInTheDocument();
});

test('each chat keeps its own draft', async () => {
  const { box } = await open();
  await userEvent.fill(box, 'first');
  const [first] = openChats();
  await expect.poll(() => appStore.get(chatDraftOfSessionAtom)(first!).text).toBe('first');
  // A chat with a draft in it is still the unused one, so another has to be made by hand.
  const other = await chatRepo.createSession(projectId, (await chatRepo.getSession(first!))!.config);
  // Puts both chats into the tabs by hand and makes the other one active, which must show an empty
  // box while the first draft is kept.
  appStore.set(chatTabsAtom, {
    [projectId]: { openSessionIds: [first!, other.id], activeSessionId: other.id, draftSessionIds: [] },
  });
  await expect.element(box).toHaveValue('');
  appStore.set(activateChatTabAction, { projectId, sessionId: first! });
  await expect.element(box).toHaveValue('first');
});

test('a changed message keeps its files and takes the place of everything after it', async () => {
  const { page, box } = await open();
  await expect.element(box).toBeVisible();
  // Bound to the open chat by its sessionId, and put straight into the draft below, so no file has
  // to be picked or uploaded.
  const file: AttachmentMeta = {
    id: 'f1',
    sessionId: openChats()[0]!,
    originalName: 'wanted.csv',
    mimeType: 'text/csv',
    sizeBytes: 8,
    category: 'text',
    r2Key: '',
    r2Url: '',
    usedBy: [],
  };
  const draft = { text: 'Look at the search', attachments: [file] };
  appStore.set(changeChatDraftAction, { sessionId: file.sessionId, change: () => draft });
  // `type` adds to what is in the box, where `fill` would replace the draft's text.
  await userEvent.type(box, '{Enter}');
  await expect.element(page.getByText('The search works.')).toBeVisible();
  await userEvent.click(page.getByRole('button', { name: 'Edit message' }));
  // Two text boxes are on the page now, and the editor in the transcript comes before the message
  // box.
  await userEvent.fill(page.getByRole('textbox').first(), 'Test the checkout');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('heading', { name: 'Checkout' })).toBeVisible();
  // The old text must be gone from the repository as well, not just from the page.
  expect(await storedUserTexts()).toEqual(['Test the checkout']);
  await expect.element(page.getByText('The search works.')).not.toBeInTheDocument();
  await expect.element(page.getByTitle('wanted.csv')).toBeVisible();
});

test('a changed message stands in the message box when no agent can be had', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const before = await open('Look at the search');
  await expect.element(before.page.getByText('The search works.')).toBeVisible();
  await before.page.unmount();
  // Set after the first turn has finished, so that the refusal meets the changed message and not
  // the one that it replaces.
  const start = vi.spyOn(getAgentOrchestrator()!, 'getOrCreateAgent').mockRejectedValue(new Error('full'));
  onTestFinished(() => start.mockRestore());
  const { page, box } = await open();
  await userEvent.click(page.getByRole('button', { name: 'Edit message' }));
  await userEvent.fill(page.getByRole('textbox', { name: 'Edit message' }), 'Test the checkout');
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveValue('Test the checkout');
  // As no agent took the change, the earlier message must still be stored. Replacing it first
  // would have lost both.
  expect(await storedUserTexts()).toEqual(['Look at the search']);
});

test('a message that waits for a key offers no editor whose words would be lost', async () => {
  // A store of its own, because the missing key set below would otherwise reach appStore and with
  // it the tests that follow.
  const store = createStore();
  const { result, act } = await renderHook(
    () =>
      useTranscriptHost(
        new AssistantSessionController(projectId, 'chat', async () => {}),
        { current: null },
        { videos: {}, openVideo: () => {} },
      ),
    {
      wrapper: ({ children }) => (
        <StoreProvider store={store}>
          <PlatformProvider {...platform}>
            <MemoryRouter>{children}</MemoryRouter>
          </PlatformProvider>
        </StoreProvider>
      ),
    },
  );
  // Checked before the key is taken away, so that the second check shows a change and not
  // something that was missing all along.
  expect(result.current.resubmit).toBeDefined();
  await act(() => store.set(llmAccessAtom, access => ({ ...access, initialized: true, hasKey: false })));
  expect(result.current.resubmit).toBeUndefined();
});

test('a card of an earlier turn does not stop agents without a question', async () => {
  const { page } = await open('Show the findings');
  const retest = page.getByRole('button', { name: 'Re-test issue' }).first();
  await expect.element(retest).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Stop' })).not.toBeInTheDocument();
  // The replayed turn is over by now, as the missing Stop button shows, so the chat is marked as
  // running by hand.
  appStore.set(chatActivityOf(openChats()[0]!), activity => ({ ...activity, isRunning: true }));
  await userEvent.click(retest);
  await userEvent.click(page.getByRole('button', { name: 'Cancel' }));
  // Cancelling must leave no trace: neither a re-test nor any other message has been stored.
  expect(await storedUserTexts()).toEqual(['Show the findings']);
  await userEvent.click(retest);
  await userEvent.click(page.getByRole('button', { name: 'Stop and re-test' }));
  await expect.poll(async () => (await storedUserTexts()).at(-1)).toMatch(/^\[retest:/);
});

test('a confirmed issue is tested again from its card', async () => {
  // Without `exact`, the name would also match buttons that merely contain the word.
  const { page } = await open('Show the findings');
  await userEvent.click(page.getByRole('button', { name: 'Confirm', exact: true }).first());
  // The row is found by its 'Saved' mark, so the click has to wait until the confirmation has gone
  // through.
  const row = page.getByRole('listitem').filter({ hasText: 'Saved' });
  await userEvent.click(row.getByRole('button', { name: 'Re-test issue' }));
  await expect.poll(async () => (await storedUserTexts()).at(-1)).toMatch(/^\[retest:/);
});

test('what an agent of another window says in this chat shows here, too', async () => {
  const { page, box } = await open();
  await expect.element(box).toBeVisible();
  const [sessionId] = openChats() as [string];
  // A channel does not hear its own messages, but other channels of the same name do, even on the
  // same page. That lets this one play the other window.
  const otherWindow = new BroadcastChannel('zorvanta-unfinished');
  onTestFinished(() => otherWindow.close());
  const tell = (value?: object) => otherWindow.postMessage({ kind: 'turnsUnderWay', id: sessionId, value });
  const say = (id: string, text: string) =>
    chatRepo.addMessage({ id, sessionId, role: 'model', text, timestamp: Date.now() });
  const isOver = Promise.withResolvers<void>();
  // Holds a lock named after the turn for as long as the turn is meant to run. The request settles
  // once the callback's promise has, so awaiting `turn` below means that the lock is free.
  const turn = navigator.locks.request('zorvanta:turn', () => isOver.promise);
  tell({ id: 'turn', startedAt: Date.now() });
  await say('m1', 'I am looking at the cart.');
  await expect.element(page.getByText('I am looking at the cart.')).toBeVisible();
  // Stored while the lock is still held, so the last words are there before the end of the turn is
  // announced.
  await say('m2', 'The cart works.');
  isOver.resolve();
  await turn;
  // The end is told without a value, and after the lock has been let go, so that both signs agree.
  tell();
  // It is read out as well.
  await expect.element(page.getByText('The cart works.').first()).toBeVisible();
});

test('a chat is not closed over a working agent without a question', async () => {
  const { page } = await open('Look at the search');
  await expect.element(page.getByRole('button', { name: 'Stop' })).toBeVisible();
  await userEvent.keyboard('{Control>}w{/Control}');
  await userEvent.click(page.getByRole('button', { name: 'Cancel' }));
  // The chat is still open, and the answer that follows shows that the agent was left to finish.
  expect(openChats()).toHaveLength(1);
  await expect.element(page.getByText('The search works.')).toBeVisible();
  // Nobody answers a question this time, so the chat must close on the shortcut alone.
  await userEvent.keyboard('{Control>}w{/Control}');
  await expect.element(page.getByText('No chat open.', { exact: false })).toBeVisible();
});

test('a chat that cannot be read does not look empty, and is there at the next try', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const before = await open('Look at the search');
  await expect.element(before.page.getByText('The search works.')).toBeVisible();
  await before.page.unmount();
  // Every read fails until the spy is taken off, so the page cannot recover by itself before the
  // button is used.
  const read = vi.spyOn(chatRepo, 'listMessages').mockRejectedValue(new Error('blocked'));
  const { page } = await open();
  const welcome = page.getByText('Hey! What are we testing?');
  const tryAgain = page.getByRole('button', { name: 'Try again' });
  await expect.element(tryAgain).toBeVisible();
  // A failed read and an empty list must look different, or the user would take the chat for lost.
  await expect.element(welcome).not.toBeInTheDocument();
  read.mockRestore();
  await userEvent.click(tryAgain);
  await expect.element(page.getByText('The search works.')).toBeVisible();
});

test('what is typed after "New chat" stands in the new chat, however slow the disk is, and leaves when it is stored', async () => {
  const { page, box } = await open('Look at the search');
  await expect.element(page.getByText('The search works.')).toBeVisible();
  const [old] = openChats();
  const isStored = Promise.withResolvers<void>();
  const { createSession } = chatRepo;
  // Holds back each new chat, not just the first, and they all wait for the same promise. Its
  // rejection further down makes the storing fail.
  const store = vi.spyOn(chatRepo, 'createSession').mockImplementation(async (...chat) => {
    await isStored.promise;
    return createSession(...chat);
  });
  onTestFinished(() => store.mockRestore());
  vi.spyOn(console, 'error').mockImplementation(() => {});

  // Shortcut and text go out in one call, so the typing begins while the new chat is still being
  // stored.
  await userEvent.keyboard('{Control>}t{/Control}Test the checkout');
  await expect.element(box).toHaveValue('Test the checkout');
  // The keys must not have landed in the chat that was open before.
  expect(appStore.get(chatDraftOfSessionAtom)(old!).text).toBe('');
  await userEvent.keyboard('{Enter}');
  // The box empties on sending although nothing is stored yet. When the storing fails, the text
  // has to come back.
  await expect.element(box).toHaveValue('');
  isStored.reject(new Error('full'));
  await expect.element(box).toHaveValue('Test the checkout');

  // From here on the real method is used again, so the same text can be sent from the box without
  // typing it anew.
  store.mockRestore();
  await userEvent.click(box);
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('heading', { name: 'Checkout' })).toBeVisible();
  // The failed attempt must not have left a second copy behind.
  expect(await storedUserTexts()).toEqual(['Look at the search', 'Test the checkout']);
});

test('the start page’s message is back in the message box when its chat could not be stored', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // In place before the chat is begun, so the very first attempt to store it fails.
  const store = vi.spyOn(chatRepo, 'createSession').mockRejectedValue(new Error('full'));
  onTestFinished(() => store.mockRestore());
  const { page, box } = await open('Look at the search');
  await expect.element(box).toHaveValue('Look at the search');
  store.mockRestore();
  await userEvent.click(page.getByRole('button', { name: 'Send' }));
  await expect.element(page.getByText('The search works.')).toBeVisible();
});

test('a lost turn can be run again, also after a look at something else, and nothing is out of reach', async () => {
  const before = await open('The connection gets lost');
  await expect.element(before.page.getByRole('button', { name: 'Run again' })).toBeVisible();
  // Mounting the page anew drops what its components remember, so the button has to come back from
  // what is kept outside them.
  await before.page.unmount();
  const { page } = await open();
  const runAgain = page.getByRole('button', { name: 'Run again' });
  await expect.element(runAgain).toBeVisible();
  // Half faded in, no text has enough contrast.
  await expect.poll(() => document.getAnimations()).toEqual([]);
  const { violations } = await axe.run(page.container);
  // Compared as rule and markup, so that a failure names the elements at fault instead of just a
  // count.
  expect(violations.map(({ id, nodes }) => [id, nodes.map(node => node.html)])).toEqual([]);
  await userEvent.click(runAgain);
  await expect.element(page.getByText('The search works.')).toBeVisible();
  // Once the turn has been made up for, the offer to run it again must go.
  await expect.element(runAgain).not.toBeInTheDocument();
});
