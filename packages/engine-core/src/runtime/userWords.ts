// What the user has written, and nobody else: in the chat, in the project's memory, and in its plans.
import type { ChatSession } from '@zorvanta/shared-types';
import type { UserPlaces } from '../contracts/browserService.ts';
import type { ChatRepo, MemoryRepo, TestPlanRepo } from '../contracts/services.ts';
import { placesIn } from '../scope/userPlaces.ts';

export interface UserWordsHost {
  readonly baseDeps: {
    chatRepo: Pick<ChatRepo, 'listMessages'>;
    memoryRepo?: Pick<MemoryRepo, 'list'>;
    testPlanV2Repo?: Partial<Pick<TestPlanRepo, 'list'>>;
    spawnedByCoordinator?: boolean;
  };
}

/** The messages of this chat. An agent that was sent out hears the user through the one that sent it. */
export async function readUserMessages({ baseDeps }: UserWordsHost, sessionId: string): Promise<string[]> {
  const end = sessionId.lastIndexOf(':');
  const chatId = baseDeps.spawnedByCoordinator && end > 0 ? sessionId.slice(0, end) : sessionId;
  const messages = await baseDeps.chatRepo.listMessages(chatId, { withOutlines: false });
  return messages.flatMap(({ role, text }) => (role === 'user' && text ? [text] : []));
}

/** For the question whether a text was written: without punctuation, letter case and line breaks. */
export const plainWords = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim();

/** Where the user has allowed agents to go, and which files they may have. What cannot be read allows nothing. */
export async function readUserPlaces(
  host: UserWordsHost,
  { id, projectId }: Pick<ChatSession, 'id' | 'projectId'>,
  planText = '',
): Promise<UserPlaces> {
  const { memoryRepo, testPlanV2Repo } = host.baseDeps;
  const sources = await Promise.allSettled([
    readUserMessages(host, id),
    memoryRepo
      ?.list(projectId)
      .then(items => items.filter(({ source }) => source === 'user').map(({ text }) => text)),
    testPlanV2Repo
      ?.list?.(projectId)
      .then(plans =>
        plans.flatMap(({ steps }) => steps.flatMap(({ text, verbatimInput = '' }) => [text, verbatimInput])),
      ),
  ]);
  return placesIn([planText, ...sources.flatMap(each => (each.status === 'fulfilled' && each.value) || [])]);
}
