import { withoutToldPasswords } from '@zorvanta/engine-core';
import { chatRepo, loadMessageScreenshot } from '@zorvanta/platform';
import { bytesOf, type ChatMessage, isRecord } from '@zorvanta/shared-types';
import type { Zippable } from 'fflate';
import { useEffect } from 'react';

export interface ExportedChat {
  sessionId: string;
  messages: readonly ChatMessage[];
  projectId: string;
  /** For the chat of a plan. */
  testPlan?: object;
}

declare global {
  interface Window {
    /** Saves the chat on the screen as an archive: what was said and done as JSON, and every picture as a file beside it. */
    __exportChat?: () => Promise<void>;
  }
}

/** For the developer console. */
export function useExportFromConsole({ sessionId, messages, projectId, testPlan }: ExportedChat): void {
  useEffect(() => {
    window.__exportChat = () => saveArchive({ sessionId, messages, projectId, testPlan });
    return () => {
      delete window.__exportChat;
    };
  }, [sessionId, messages, projectId, testPlan]);
}

async function saveArchive(chat: ExportedChat): Promise<void> {
  const now = new Date().toISOString();
  const archive = await archiveOf(chat, now);
  const url = URL.createObjectURL(new Blob([archive], { type: 'application/zip' }));
  const link = document.createElement('a');
  link.href = url;
  link.download = `chat-export-${now.replace(/[:.]/g, '-')}.zip`;
  link.click();
  URL.revokeObjectURL(url);
}

export async function archiveOf(
  { sessionId, messages, projectId, testPlan }: ExportedChat,
  exportedAt: string,
): Promise<Uint8Array<ArrayBuffer>> {
  // With what its agent remembers, which no page holds.
  const session = await chatRepo.getSession(sessionId);
  if (!session) throw new Error('There is no chat to export.');
  const { conversationTrace, ...record } = session;
  // A screen has its messages without the page outlines, which tell what the agents saw.
  const stored = new Map((await chatRepo.listMessages(sessionId)).map(message => [message.id, message]));
  const whole = messages.map(message => ({ ...stored.get(message.id), ...message }));
  const pictures = new Pictures();
  const content = {
    exportedAt,
    sessionStarted: new Date(session.createdAt).toISOString(),
    sessionFinished: new Date(messages.at(-1)?.timestamp || session.updatedAt).toISOString(),
    session: {
      ...record,
      conversationTrace: conversationTrace && withoutPictures(conversationTrace, pictures),
    },
    messages: await Promise.all(whole.map(message => exportedMessage(message, projectId, pictures))),
    testPlan,
  };
  const { strToU8, zipSync } = await import('fflate');
  const document = strToU8(JSON.stringify(content, null, 2));
  return zipSync({ 'chat-export.json': document, ...pictures.files });
}

class Pictures {
  readonly files: Zippable = {};
  #ofTrace = 0;

  /** Gives the path that stands for the picture in the document. */
  add(name: string, base64: string): string {
    const path = `screenshots/${name}`;
    // They are compressed already.
    this.files[path] = [bytesOf(base64), { level: 0 }];
    return path;
  }

  addOfTrace(mimeType: string, base64: string): string {
    return this.add(`trace_${this.#ofTrace++}.${mimeType === 'image/png' ? 'png' : 'jpg'}`, base64);
  }
}

function withoutPictures(value: unknown, pictures: Pictures): unknown {
  if (Array.isArray(value)) return value.map(item => withoutPictures(item, pictures));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, field]): [string, unknown][] => {
      // Means something to the model's maker only.
      if (key === 'thoughtSignature' || key === '_thoughts') return [];
      if (key === 'inlineData' && isRecord(field)) {
        const { mimeType, data } = field;
        if (typeof mimeType === 'string' && mimeType.startsWith('image/') && typeof data === 'string')
          return [['imagePath', pictures.addOfTrace(mimeType, data)]];
      }
      return [[key, withoutPictures(field, pictures)]];
    }),
  );
}

async function exportedMessage(
  message: ChatMessage,
  projectId: string,
  pictures: Pictures,
): Promise<Record<string, unknown>> {
  const { hasScreenshot: _, text, ...others } = message;
  // Others read the archive, to help the user.
  const exported = { ...others, ...(text && { text: withoutToldPasswords(message, () => '•••') }) };
  const { id, actionName, actionArgs } = message;
  const stored = await loadMessageScreenshot(message, projectId);
  if (stored) return { ...exported, screenshotPath: pictures.add(`msg_${id}.png`, stored) };

  if (actionName === 'run_complete' && Array.isArray(actionArgs?.screenshots)) {
    const screenshots = actionArgs.screenshots.map((screenshot, index) => {
      if (!isRecord(screenshot) || typeof screenshot.base64 !== 'string') return screenshot;
      const { base64, ...others } = screenshot;
      return { ...others, screenshotPath: pictures.add(`run_${id}_${index}.png`, base64) };
    });
    return { ...exported, actionArgs: { ...actionArgs, screenshots } };
  }

  const { actionScreenshot, screenshotBase64, ...args } = actionArgs ?? {};
  const picture = actionScreenshot || screenshotBase64;
  if (typeof picture !== 'string' || !picture) return exported;
  const type = picture.startsWith('/9j/') ? 'jpg' : 'png';
  const screenshotPath = pictures.add(`action_${id}.${type}`, picture);
  return { ...exported, actionArgs: { ...args, screenshotPath } };
}
