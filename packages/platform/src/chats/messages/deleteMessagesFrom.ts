import { objectUrlRegistry } from '../../media/objectUrls.ts';
import { messageScreenshotUrlsAtom } from '../../media/screenshots.ts';
import { chatRepo } from '../../records/index.ts';
import { getPlatform } from '../../services/platformServices.ts';
import { appStore } from '../../state/appStore.ts';

/** Deletes a chat's messages from that time on, with their screenshots. */
export async function deleteMessagesFrom(projectId: string, sessionId: string, time: number): Promise<void> {
  const ids = await chatRepo.deleteMessagesFrom(sessionId, time);
  const { imageStorage } = getPlatform();
  for (const messageId of ids) {
    objectUrlRegistry.revoke(`screenshot:${messageId}`);
    // A picture that stays behind takes some room, and nothing shows it.
    imageStorage.delete({ type: 'message', projectId, sessionId, messageId }).catch(() => {});
  }
  const deleted = new Set(ids);
  appStore.set(messageScreenshotUrlsAtom, urls =>
    Object.fromEntries(Object.entries(urls).filter(([id]) => !deleted.has(id))),
  );
}
