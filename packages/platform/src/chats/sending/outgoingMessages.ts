// A user's message on its way to the agent. It is sent once, or else goes back to where it was written: the agent
// stores its own copy first of all, so a message without a stored copy was never taken.
import { within } from '@zorvanta/engine-core';
import { type AttachmentMeta, type ChatMessage, type ChatSession, newId } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { chatRepo } from '../../records/index.ts';
import { llmAccessAtom } from '../../state/account.ts';
import { appStore } from '../../state/appStore.ts';
import { durableRecordsAtom, durableRecordsSaved } from '../../state/durableRecords.ts';
import { getAgentOrchestrator } from '../turns/chatAgents.ts';
import { forgetNews } from '../turns/turnEndings.ts';
import { duringTurn, forgetTurn } from '../turns/turnsUnderWay.ts';
import { forgetCardDraftAction } from './cardDrafts.ts';
import { forgetFiles, rememberFiles } from './chatAttachments.ts';
import { type ChatDraft, changeChatDraftAction, EMPTY_DRAFT, withReturnedMessage } from './chatDrafts.ts';
import { copyNamedFiles } from './namedFiles.ts';
import { answerUnsent, obstacleTo } from './obstacles.ts';
import { entryBehind } from './proposals.ts';

export interface OutgoingMessage extends ChatDraft {
  id: string;
  sessionId: string;
  /** When the user sent it. */
  timestamp: number;
}

/** By id. Stored until the agent has taken them, because the page may go away at any moment. */
const outgoingMessagesAtom = durableRecordsAtom<OutgoingMessage>('outgoingMessages');

/** A function: the messages of a session that its agent has not taken yet, oldest first. */
export const outgoingOfSessionAtom = atom(get => {
  const messages = Object.values(get(outgoingMessagesAtom))
    .filter(message => message !== undefined)
    .sort((a, b) => a.timestamp - b.timestamp);
  return (sessionId: string) => messages.filter(message => message.sessionId === sessionId);
});

/** After this time nobody expects a message to leave by itself any more. */
const RESEND_LIMIT_MS = 10 * 60_000;

/** Notes a message down for sending. From now on it cannot be lost. */
export function addOutgoingMessage(sessionId: string, { text, attachments }: ChatDraft): OutgoingMessage {
  const message = { id: newId('msg'), sessionId, text, attachments, timestamp: Date.now() };
  appStore.set(outgoingMessagesAtom, messages => ({ ...messages, [message.id]: message }));
  rememberFiles(attachments);
  return message;
}

/** The files that a message names may have to be fetched first. */
const ORDER_PATIENCE_MS = 60_000;

/**
 * Resolves when the agent has what was sent before. In the other order, that would stop what this message has begun. False
 * when the user has taken the message back meanwhile.
 */
export async function isItsTurn({
  id,
  sessionId,
}: Pick<OutgoingMessage, 'id' | 'sessionId'>): Promise<boolean> {
  const place = () =>
    appStore
      .get(outgoingOfSessionAtom)(sessionId)
      .findIndex(each => each.id === id);
  if (place() > 0) {
    const { promise, resolve } = Promise.withResolvers<void>();
    const stopWatching = appStore.sub(outgoingOfSessionAtom, () => place() <= 0 && resolve());
    await within(ORDER_PATIENCE_MS, promise);
    stopWatching();
  }
  return place() >= 0;
}

/**
 * Gives a message to the session's agent and resolves when the turn it starts has ended. Never fails. `named` are copies of
 * the files that its text names, where somebody has made them.
 */
export function deliverMessage(
  session: ChatSession,
  message: OutgoingMessage,
  named?: readonly AttachmentMeta[],
): Promise<void> {
  return whileAlone(message, () => handOver(session, message, named));
}

/** Takes care of the messages that were under way when the page went away. */
export async function resumeOutgoingMessages(session: ChatSession): Promise<void> {
  const messages = appStore.get(outgoingOfSessionAtom)(session.id);
  if (messages.length > 0) await getAgentOrchestrator()?.getExistingAgent(session.id)?.attached;
  await Promise.all(
    messages.map(message =>
      whileAlone(message, async () => {
        const stored = await chatRepo.listMessages(session.id, { withOutlines: false });
        if (stored.some(copy => isStoredCopy(message, copy))) return drop(message);
        if (Date.now() - message.timestamp > RESEND_LIMIT_MS) return returnToDraft(message);
        if (await isItsTurn(message)) await handOver(session, message);
      }),
    ),
  );
}

/**
 * For a message that has come from an agent elsewhere and was never stored here: whoever sent it need not send it again. By its
 * words alone, since that agent has another clock.
 */
export async function noteTakenElsewhere({
  sessionId,
  text = '',
}: Pick<ChatMessage, 'sessionId' | 'text'>): Promise<void> {
  const messages = appStore.get(outgoingOfSessionAtom)(sessionId);
  const taken = messages.find(message => message.text.trim() === text.trim());
  if (!taken) return;
  drop(taken);
  await durableRecordsSaved();
}

/** Takes back what no agent has been given yet: the user stopped before it began. */
export function recallOutgoingMessages(sessionId: string): void {
  const messages = appStore.get(outgoingOfSessionAtom)(sessionId);
  for (const message of messages) if (!givenToAgent.has(message.id)) returnToDraft(message);
}

/** For deleted chats: what was written there may hold a password, and the user can no longer reach it. */
export function forgetUnsentMessages(sessionIds: readonly string[]): void {
  for (const sessionId of sessionIds) {
    appStore.get(outgoingOfSessionAtom)(sessionId).forEach(drop);
    appStore.set(changeChatDraftAction, { sessionId, change: () => EMPTY_DRAFT });
    appStore.set(forgetCardDraftAction, sessionId);
    forgetTurn(sessionId);
    forgetNews(sessionId);
  }
  forgetFiles(sessionIds);
}

const givenToAgent = new Set<string>();

/** The same chat may be open in a second window or be shown anew in this one, while the message is under way. */
async function whileAlone(message: OutgoingMessage, work: () => Promise<void>): Promise<void> {
  await navigator.locks.request(`zorvanta:${message.id}`, { ifAvailable: true }, async lock => {
    if (lock && isOutgoing(message)) await work();
  });
}

async function handOver(
  session: ChatSession,
  message: OutgoingMessage,
  copies?: readonly AttachmentMeta[],
): Promise<void> {
  try {
    await waitForLlmAccessReady();
    const obstacle = getAgentOrchestrator()?.areElsewhere && (await obstacleTo(message.text, session));
    if (obstacle) {
      await answerUnsent(session.id, message, obstacle);
      drop(message);
      return;
    }
    const agent = await getAgentOrchestrator()?.getOrCreateAgent(session.id);
    const named = copies ?? (await copyNamedFiles(session, message));
    if (!agent || !isOutgoing(message)) return;
    givenToAgent.add(message.id);
    const stopWatching = agent.on('message:added', event => {
      if (!isOutgoing(message) || claimedCopies.has(event.message)) return;
      if (!isStoredCopy(message, event.message)) return;
      claimedCopies.add(event.message);
      drop(message);
    });
    const files = [...message.attachments, ...named];
    const entryId = entryBehind(session.id, message.text);
    await duringTurn(session.id, () =>
      agent.sendMessage(session, message.text, files, entryId).finally(stopWatching),
    );
  } catch (error) {
    console.error('[chat] The message did not reach the agent:', error);
  } finally {
    returnToDraft(message);
  }
}

const LLM_ACCESS_PATIENCE_MS = 5000;

/** Just after the start it is not known yet whether there is a key. Later the agent tells the user what is missing. */
async function waitForLlmAccessReady(): Promise<void> {
  if (appStore.get(llmAccessAtom).initialized) return;
  await new Promise<void>(resolve => {
    const stop = appStore.sub(llmAccessAtom, () => appStore.get(llmAccessAtom).initialized && finish());
    const timer = setTimeout(() => finish(), LLM_ACCESS_PATIENCE_MS);
    const finish = () => {
      stop();
      clearTimeout(timer);
      resolve();
    };
  });
}

/** Of two equal messages under way, each waits for a copy of its own. */
const claimedCopies = new WeakSet<ChatMessage>();

function isStoredCopy(message: OutgoingMessage, candidate: ChatMessage): boolean {
  return (
    candidate.role === 'user' &&
    candidate.timestamp >= message.timestamp &&
    (candidate.text ?? '').trim() === message.text.trim()
  );
}

function isOutgoing({ id }: OutgoingMessage): boolean {
  return id in appStore.get(outgoingMessagesAtom);
}

function drop({ id }: OutgoingMessage): void {
  appStore.set(outgoingMessagesAtom, ({ [id]: _dropped, ...others }) => others);
}

function returnToDraft(message: OutgoingMessage): void {
  if (!isOutgoing(message)) return;
  const { sessionId, text, attachments } = message;
  appStore.set(changeChatDraftAction, {
    sessionId,
    change: draft => withReturnedMessage(draft, { text, attachments }),
  });
  drop(message);
}
