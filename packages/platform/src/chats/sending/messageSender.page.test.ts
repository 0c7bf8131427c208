/*
 * Tests what the sender picks to send again, and what survives when sending fails. `openChat`
 * stores a conversation, registers a fake agent that collects the texts it receives, and builds a
 * sender on a minimal chat object. That object's `state` is fixed and its `dispatch` does nothing,
 * so the tests judge by the agent's texts, the stored messages and the draft.
 */
import { TypedEmitter } from '@zorvanta/engine-core';
import { type ChatMessage, type ChatSession, newId } from '@zorvanta/shared-types';
import { expect, onTestFinished, test } from 'vitest';
import { setWebClient } from '../../bridge/webClient.ts';
import { DEFAULT_SESSION_CONFIG } from '../../projects/chatSessionConfig.ts';
import { FakeWebService, json } from '../../records/cloud/webService.fixture.ts';
import { chatRepo } from '../../records/index.ts';
import { llmAccessAtom } from '../../state/account.ts';
import { appStore } from '../../state/appStore.ts';
import type { ChatAgent, ChatAgentEvents } from '../turns/chatAgent.ts';
import { setAgentOrchestrator } from '../turns/chatAgents.ts';
import { chatDraftOfSessionAtom } from './chatDrafts.ts';
import { MessageSender } from './messageSender.ts';

/** A chat with these messages, and what its agent is told from now on. */
async function openChat(...said: Partial<ChatMessage>[]) {
  appStore.set(llmAccessAtom, access => ({ ...access, initialized: true, hasKey: true }));
  const session = await chatRepo.createSession('p1', DEFAULT_SESSION_CONFIG);
  // Timestamps count from 1 in the order given, so a test can point at a message by its place:
  // `answersAside: 3` means the third one.
  const messages = said.map(
    (message, place): ChatMessage => ({
      ...{ id: newId('msg'), sessionId: session.id, role: 'user', timestamp: place + 1 },
      ...message,
    }),
  );
  for (const message of messages) await chatRepo.addMessage(message);
  const received: string[] = [];
  const agent: ChatAgent = Object.assign(new TypedEmitter<ChatAgentEvents>(), {
    isRunning: false,
    sendMessage: async (_session: ChatSession, text: string) => void received.push(text),
    stop: async () => {},
    truncateBeforeResubmit: async () => {},
  });
  const getOrCreateAgent = async () => agent;
  setAgentOrchestrator({ getOrCreateAgent, getExistingAgent: () => null, removeAgent: () => {} });
  const sender = new MessageSender({
    projectId: 'p1',
    state: { session, messages },
    ready: async () => {},
    renew: async () => {},
    getAgent: async () => agent,
    dispatch: () => {},
    setSession: () => {},
    fail: () => {},
  });
  return { sender, session, messages, received };
}

test('"Run again" repeats the test, and not what was said while it ran', async () => {
  const { sender, received } = await openChat(
    { text: 'Test the cart' },
    { text: 'Continue' },
    { text: 'How far are you?' },
    { role: 'model', text: 'Half way.', actionArgs: { answersAside: 3 } },
  );
  // Three messages are requests. The one at timestamp 3 drops out because the model answered it
  // aside, and "Continue" because it only asks to go on, so the last task left is the first
  // message.
  await sender.resume('again');
  expect(received).toEqual(['Test the cart']);
});

test('a changed message that cannot be sent deletes nothing', async () => {
  const service = new FakeWebService();
  service.answer = () => json({ files: [{ id: 'pf_1', name: 'menu.pdf', r2Url: '/menu', version: 1 }] });
  // Registered before the client is set, so that it is removed even when an expectation fails.
  onTestFinished(() => setWebClient(undefined));
  const findings = {
    role: 'model',
    actionName: 'present_checkpoint',
    actionArgs: { type: 'findings' },
  } as const;
  const { sender, session, messages, received } = await openChat({ text: 'Test the menu' }, findings);
  // The project only has "menu.pdf", so this name cannot be resolved. `copyNamedFiles` runs before
  // the step that truncates the agent and deletes messages, and its failure keeps that step from
  // being reached.
  const text = 'Compare with {{manu.pdf}}';
  setWebClient(service);
  // Resolves although nothing is sent: `#send` catches the error, takes the message back and
  // reports it through `fail`.
  await sender.resubmitFrom(messages[0]!.id, text);
  expect(received).toEqual([]);
  // Both the original request and the findings after it are still stored.
  expect(await chatRepo.listMessages(session.id)).toHaveLength(2);
  // The changed text must not be lost either: it stands in the message box, ready to be corrected.
  expect(appStore.get(chatDraftOfSessionAtom)(session.id).text).toBe(text);
});
