import { expect, test } from 'vitest';
import { newAttachment, storageOf } from '../runtime/attachments.fixture.ts';
import { collectUserProvenanceCorpus } from './userTexts.ts';

test("the user's own words are those of the chat, not of the lead agent's request", async () => {
  const notes = newAttachment('notes.txt', 'Order 4711');
  const message = { id: 'm', timestamp: 1, role: 'user' as const };
  const messages = [
    { ...message, sessionId: 'chat', text: 'Buy a red hat' },
    { ...message, sessionId: 'chat', text: 'Gladly', role: 'model' as const },
    { ...message, sessionId: 'chat:child-1', text: 'Buy any hat' },
  ];
  const child = {
    sessionId: 'chat:child-1',
    knownAttachments: [notes],
    baseDeps: {
      chatRepo: { listMessages: async (id: string) => messages.filter(({ sessionId }) => sessionId === id) },
      attachmentStorageService: storageOf(notes),
      isChildAgent: true,
    },
  };
  const found = { corpus: ['Buy a red hat', 'Order 4711'], files: ['Order 4711'] };
  expect(await collectUserProvenanceCorpus(child)).toEqual({ ...found, collectionFailed: false });

  const knownAttachments = [notes, newAttachment('lost.txt', '')];
  expect(await collectUserProvenanceCorpus({ ...child, knownAttachments })).toEqual({
    ...found,
    collectionFailed: true,
  });
});
