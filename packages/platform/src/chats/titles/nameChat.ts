import {
  obviousSecretsIn,
  pause,
  storedSecretsIn,
  withoutPasswords,
  withoutStatedPasswords,
  withoutToldPasswords,
} from '@zorvanta/engine-core';
import type { ChatSession } from '@zorvanta/shared-types';
import { llmAccessService } from '../../llm/llmAccess.ts';
import { findProjectSecrets, listCredentials } from '../../projects/credentials.ts';
import { chatRepo, isUnnamedChat } from '../../records/index.ts';
import { appStore } from '../../state/appStore.ts';
import { withoutRetestMark } from '../messages/retestRequest.ts';
import { provisionalTitlesAtom, setChatTitleOverrideAction, uniqueChatTitleAction } from './chatTitles.ts';
import { generateChatTitle, NO_TITLE } from './subjectTitle.ts';

const MAX_WORDS = 6;
const MAX_LENGTH = 48;
const LONGEST_BEGINNING = 1000;

const accounts = { findProjectSecrets, listProjectCredentials: listCredentials };

/** In the place of a password, for whoever does not need it. */
export const HIDDEN = '•••';

/** For this screen alone: nobody has told yet which of its words are secrets. */
export const quickChatTitle = (text: string): string => beginningOf(withoutObviousSecrets(text));

function withoutObviousSecrets(text: string): string {
  const beginning = text.slice(0, LONGEST_BEGINNING);
  return withoutPasswords(beginning, obviousSecretsIn(beginning), () => HIDDEN);
}

function beginningOf(text: string): string {
  const title = withoutRetestMark(text).trim().split(/\s+/).slice(0, MAX_WORDS).join(' ');
  const short = title.slice(0, MAX_LENGTH).trim();
  return short.charAt(0).toUpperCase() + short.slice(1);
}

/**
 * Names a new chat after its first message. Its beginning shows at once. Titles go through lists, logs and notifications, so
 * none is stored before the lead agent knows the passwords of the message: first its beginning, and then its subject, when a
 * model has found one.
 */
export function nameChat(
  session: ChatSession,
  firstMessage: string,
  onNamed: (session: ChatSession) => void,
): void {
  const { id } = session;
  const title = quickChatTitle(firstMessage);
  if (!isUnnamedChat(session) || !title || appStore.get(provisionalTitlesAtom)[id]) return;
  appStore.set(provisionalTitlesAtom, titles => ({ ...titles, [id]: title }));
  void nameWhenRead(session, firstMessage.trim(), onNamed).finally(() =>
    appStore.set(provisionalTitlesAtom, titles => ({ ...titles, [id]: undefined })),
  );
}

async function nameWhenRead(
  session: ChatSession,
  firstMessage: string,
  onNamed: (session: ChatSession) => void,
): Promise<void> {
  // An engine elsewhere keeps to itself what it has read, and this page may be closed before it answers.
  const read = llmAccessService.othersPay
    ? withoutStatedPasswords(withoutObviousSecrets(firstMessage), HIDDEN)
    : await withoutSecrets(session.id, firstMessage);
  if (read === undefined) return;
  // "Does Kettle-7 work?" says to nobody what it is, but the project knows.
  const stored = await storedSecretsIn(accounts, session.projectId, read);
  const text = stored.reduce((rest, { secret }) => rest.replaceAll(secret, HIDDEN), read);
  const rename = async (from: ChatSession, title: string) => {
    const named = await changeTitle(from, title);
    if (named) onNamed(named);
    return named;
  };
  const findSubject = () => generateChatTitle(session.projectId, withoutRetestMark(text));
  if (llmAccessService.othersPay) {
    // Plain words that are passwords are still in the text, and its subject holds none.
    const subject = await findSubject();
    await rename(session, subject === NO_TITLE ? beginningOf(text) : subject);
    return;
  }
  const named = await rename(session, beginningOf(text));
  const subject = named ? await findSubject() : NO_TITLE;
  if (named && subject !== NO_TITLE) await rename(named, subject);
}

/** So long the model of the lead agent may take to tell which words of a message are passwords. */
const PATIENCE_MS = 10 * 60_000;
const LOOK_EVERY_MS = 500;

/** The message as soon as somebody has read it. Nothing when nobody does. */
async function withoutSecrets(sessionId: string, text: string): Promise<string | undefined> {
  for (const startedAt = Date.now(); Date.now() - startedAt < PATIENCE_MS; await pause(LOOK_EVERY_MS)) {
    const messages = await chatRepo.listMessages(sessionId, { withOutlines: false }).catch(() => []);
    // A first turn that failed leaves its message unread, and "Run again" sends the same words.
    const read = messages.find(({ role, text: words, passwords }) => {
      return role === 'user' && words === text && passwords;
    });
    if (read) return withoutToldPasswords(read, () => HIDDEN);
  }
  return undefined;
}

/** Null when the user has called it something else meanwhile. Until the window closes, one that cannot be stored shows, too. */
async function changeTitle({ id: sessionId, projectId, title: earlier }: ChatSession, desired: string) {
  const stored = await chatRepo.getSession(sessionId).catch(() => null);
  if (stored?.title !== earlier || !desired || desired === earlier) return null;
  const title = await appStore.set(uniqueChatTitleAction, { projectId, sessionId, desired });
  appStore.set(setChatTitleOverrideAction, { sessionId, title });
  return chatRepo.updateSessionTitle(sessionId, title).catch(() => null);
}
