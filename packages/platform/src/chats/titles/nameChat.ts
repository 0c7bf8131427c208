import { storedSecretsIn, withoutPossibleSecrets } from '@zorvanta/engine-core';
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

/** Names a chat after the beginning of its first message. */
export function quickChatTitle(text: string): string {
  const title = withoutPossibleSecrets(text, HIDDEN)
    .trim()
    .split(/\s+/)
    .slice(0, MAX_WORDS)
    .join(' ')
    .slice(0, MAX_LENGTH)
    .trim();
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
  const text = stored.reduce((rest, { secret }) => rest.replaceAll(secret, HIDDEN), firstMessage);
  const firstText = withoutPossibleSecrets(withoutRetestMark(text), HIDDEN);
  const quickTitle = quickChatTitle(firstText);
  if (!isUnnamedChat(session) || !quickTitle) return;
  const named = await storeTitle(session, quickTitle);
  if (!named) return;
  onNamed(named);
  void nameBySubject(named, firstText, onNamed);
}

async function nameBySubject(
  session: ChatSession,
  firstText: string,
  onNamed: (session: ChatSession) => void,
): Promise<void> {
  const title = await generateChatTitle(session.projectId, firstText);
  if (title === NO_TITLE) return;
  // What the user has called it meanwhile stays.
  const stored = await chatRepo.getSession(session.id).catch(() => null);
  if (stored?.title !== session.title) return;
  const named = await storeTitle(session, title);
  if (named) onNamed(named);
}

/** Null when it could not be stored; until the window closes it shows all the same. */
async function storeTitle({ id: sessionId, projectId }: ChatSession, desired: string) {
  const title = await appStore.set(uniqueChatTitleAction, { projectId, sessionId, desired });
  appStore.set(setChatTitleOverrideAction, { sessionId, title });
  return chatRepo.updateSessionTitle(sessionId, title).catch(() => null);
}
