import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import type { ChatRepo, IImageStorageService } from '../../../contracts/services.ts';

/**
 * A child's conversation is forgotten with the child. What others should read of it the chat stores as its own, once. The
 * user speaks in the chat only, so there the child reads what the user wrote.
 */
export function childChatStore(session: ChatSession, chatRepo: ChatRepo): ChatRepo {
  let record = session;
  const messages = new Map<string, ChatMessage>();
  const isOwn = (id: string) => id === session.id;
  return {
    getSession: async id => (isOwn(id) ? record : chatRepo.getSession(id)),
    async upsertSession(changed) {
      record = changed;
    },
    async updateSessionFields(_id, fields) {
      record = { ...record, ...fields };
    },
    async addMessage(message) {
      messages.set(message.id, message);
    },
    listMessages: async (id, options) =>
      isOwn(id) ? [...messages.values()] : chatRepo.listMessages(id, options),
  };
}

/** The pictures of a child's steps are looked for where its messages are stored. */
export function childImageStore(
  images: IImageStorageService | undefined,
  sessionId: string,
): IImageStorageService | undefined {
  return (
    images && {
      save: image => images.save(image.type === 'message' ? { ...image, sessionId } : image),
      get: async image => images.get?.(image.type === 'message' ? { ...image, sessionId } : image),
    }
  );
}
