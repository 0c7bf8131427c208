import {
  pause,
  storedSecretsIn,
  withoutPossibleSecrets,
  withoutSignIns,
  withoutToldPasswords,
} from '@zorvanta/engine-core';
import type { ChatSession } from '@zorvanta/shared-types';
import { findProjectSecrets, listCredentials } from '../../projects/credentials.ts';
import { chatRepo, isUnnamedChat } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { withoutRetestMark } from '../messages/retestRequest.ts';
import { setChatTitleOverrideAction, uniqueChatTitleAction } from './chatTitles.ts';
import { generateChatTitle, NO_TITLE } from './subjectTitle.ts';

const MAX_WORDS = 6;
const MAX_LENGTH = 48;

const accounts = { findProjectSecrets, listProjectCredentials: listCredentials };

/** Stands in a title for a password. */
const HIDDEN = '•••';

/** Names a chat after the beginning of its first message. Nobody has told yet which of its words are secrets. */
export const quickChatTitle = (text: string): string => beginningOf(withoutPossibleSecrets(text, HIDDEN));

function beginningOf(text: string): string {
  const title = text.trim().split(/\s+/).slice(0, MAX_WORDS).join(' ').slice(0, MAX_LENGTH).trim();
  return title.charAt(0).toUpperCase() + title.slice(1);
}

/**
 * Names a new chat after its first message: at once by its first words, and by its subject when a model has found one.
 * Ends with the first name, because the agent must not begin before it is stored.
 */
export async function nameChat(
  session: ChatSession,
  firstMessage: string,
  onNamed: (session: ChatSession) => void,
): Promise<void> {
  // A title goes through lists, logs and notifications, and a model reads the message to find one.
  const stored = await storedSecretsIn(accounts, session.projectId, firstMessage);
  const hide = (text: string) =>
    withoutRetestMark(
      withoutSignIns(stored.reduce((rest, { secret }) => rest.replaceAll(secret, HIDDEN), text)),
    );
  const text = hide(firstMessage);
  const quickTitle = quickChatTitle(text);
  if (!isUnnamedChat(session) || !quickTitle) return;
  const named = await storeTitle(session, quickTitle);
  if (!named) return;
  onNamed(named);
  void nameBySubject(named, text, { hide, onNamed });
}

async function nameBySubject(
  session: ChatSession,
  firstText: string,
  { hide, onNamed }: { hide(text: string): string; onNamed(session: ChatSession): void },
): Promise<void> {
  const cautious = withoutPossibleSecrets(firstText, HIDDEN);
  const understood = cautious === firstText ? undefined : await understoodMessage(session.id);
  const text = understood === undefined ? cautious : hide(understood);
  const subject = await generateChatTitle(session.projectId, text);
  const title = subject === NO_TITLE ? beginningOf(text) : subject;
  // What the user has called it meanwhile stays.
  const stored = await chatRepo.getSession(session.id).catch(() => null);
  if (stored?.title !== session.title || title === session.title) return;
  const named = await storeTitle(session, title);
  if (named) onNamed(named);
}

/** So long the model of the lead agent may take to tell which words of a message are passwords. */
const PATIENCE_MS = 10 * 60_000;
const LOOK_EVERY_MS = 1000;

/** The first one, without its passwords. Nothing when the agent has gone on without being told them. */
async function understoodMessage(sessionId: string): Promise<string | undefined> {
  for (const startedAt = Date.now(); Date.now() - startedAt < PATIENCE_MS; await pause(LOOK_EVERY_MS)) {
    const messages = await chatRepo.listMessages(sessionId, { withOutlines: false }).catch(() => []);
    const first = messages.find(({ role }) => role === 'user');
    if (first?.passwords) return withoutToldPasswords(first, () => HIDDEN);
    if (messages.some(({ role }) => role === 'model')) break;
  }
  return undefined;
}

/** Null when it could not be stored; until the window closes it shows all the same. */
async function storeTitle({ id: sessionId, projectId }: ChatSession, desired: string) {
  const title = await appStore.set(uniqueChatTitleAction, { projectId, sessionId, desired });
  appStore.set(setChatTitleOverrideAction, { sessionId, title });
  return chatRepo.updateSessionTitle(sessionId, title).catch(() => null);
}
