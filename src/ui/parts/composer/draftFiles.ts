// Files on their way into a draft. The user may look at another chat meanwhile: the message leaves all the same when they
// are there.
import { appStore } from '@zorvanta/platform';
import { atom, useAtomValue } from 'jotai';
import { tellOfMissing } from './attachFiles.ts';

interface FilesUnderWay {
  /** Their names, as they were added together. Files of several folders may have the same one. */
  batches: readonly string[][];
  /** Sends the draft. There when the user has asked for it. */
  send?: () => void;
}

const NONE: FilesUnderWay = { batches: [] };

const filesUnderWayAtom = atom<Readonly<Record<string, FilesUnderWay | undefined>>>({});

function change(draftId: string, next: (now: FilesUnderWay) => FilesUnderWay): void {
  appStore.set(filesUnderWayAtom, all => ({ ...all, [draftId]: next(all[draftId] ?? NONE) }));
}

/** `attach` resolves to false when a file is missing, and the user knows why. */
export function useDraftFiles(draftId: string, attach: (files: File[]) => Promise<boolean>) {
  const { batches, send } = useAtomValue(filesUnderWayAtom, { store: appStore })[draftId] ?? NONE;
  return {
    pendingNames: batches.flat(),
    isSendWanted: send !== undefined,
    async attach(files: File[]): Promise<void> {
      const names = files.map(({ name }) => name);
      change(draftId, now => ({ ...now, batches: [...now.batches, names] }));
      const isAttached = await attach(files).catch((error: unknown) => {
        console.error('[composer] Attaching failed:', error);
        tellOfMissing(names);
        return false;
      });
      change(draftId, now => ({
        batches: now.batches.filter(batch => batch !== names),
        // A message must not leave without the files that were meant to go with it.
        send: isAttached ? now.send : undefined,
      }));
      sendWhenComplete(draftId);
    },
    /** `send` is called at once when no file is on its way. It has to read the draft by itself: that may change until then. */
    sendComplete(send: () => void): void {
      change(draftId, now => ({ ...now, send }));
      sendWhenComplete(draftId);
    },
  };
}

/** Browsers call every picture of the clipboard alike, and plans know their files by name: a newer one would take a place there. */
export function withOwnName(pasted: File): File {
  if (pasted.name !== 'image.png') return pasted;
  // As people read the time, and without colons, which no file of Windows may have.
  const now = new Date().toLocaleString('sv').replace(/\D/g, '-');
  return new File([pasted], `pasted-${now}.png`, { type: pasted.type });
}

function sendWhenComplete(draftId: string): void {
  const { batches, send } = appStore.get(filesUnderWayAtom)[draftId] ?? NONE;
  if (batches.length > 0 || !send) return;
  change(draftId, () => NONE);
  send();
}
