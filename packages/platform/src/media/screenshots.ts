import type { ChatMessage } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import { getPlatform } from '../services/platformServices.ts';
import { objectUrlRegistry } from './objectUrls.ts';

const SCREENSHOT_LOAD_BATCH = 5;

/** Chat message id to the address of its screenshot. */
export const messageScreenshotUrlsAtom = atom<Readonly<Record<string, string | undefined>>>({});

/** The picture as base64, or nothing. Never fails. */
export async function loadMessageScreenshot(
  message: Pick<ChatMessage, 'id' | 'sessionId' | 'hasScreenshot' | 'screenshotUrl'>,
  projectId: string | undefined,
): Promise<string | null> {
  if (!message.hasScreenshot || !projectId) return null;
  try {
    return await getPlatform().imageStorage.get({
      type: 'message',
      projectId,
      sessionId: message.sessionId,
      messageId: message.id,
      url: message.screenshotUrl,
    });
  } catch (error) {
    console.error('[loadMessageScreenshot] Failed:', error);
    return null;
  }
}

export interface ScreenshotsToLoad {
  messages: readonly ChatMessage[];
  projectId: string | undefined;
}

/** Loads the screenshots that the given steps have and the page lacks, a few at a time. */
export const loadMessageScreenshotsAction = atom(
  null,
  async (get, set, { messages, projectId }: ScreenshotsToLoad) => {
    if (!projectId) return;
    const known = get(messageScreenshotUrlsAtom);
    const missing = messages.filter(
      message => message.hasScreenshot && message.actionName && !known[message.id],
    );
    for (let start = 0; start < missing.length; start += SCREENSHOT_LOAD_BATCH) {
      // The window stays responsive when a long chat is opened.
      if (start > 0) await new Promise(resolve => setTimeout(resolve));
      const batch = missing.slice(start, start + SCREENSHOT_LOAD_BATCH);
      const pictures = await Promise.all(batch.map(message => loadMessageScreenshot(message, projectId)));
      const urls = Object.fromEntries(
        batch.flatMap(({ id, screenshotUrl }, index) => {
          const picture = pictures[index];
          if (picture) return [[id, objectUrlRegistry.createFromBase64(`screenshot:${id}`, picture)]];
          // The application's own window shows nothing from other addresses: its host has tried to get it.
          return screenshotUrl && !getDesktopApi() ? [[id, screenshotUrl]] : [];
        }),
      );
      set(messageScreenshotUrlsAtom, shown => ({ ...shown, ...urls }));
    }
  },
);
