import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { access, open, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { AttachedFile } from '@zorvanta/engine-core';
import { type AttachmentMeta, attachmentCategoryOf, textIn } from '@zorvanta/shared-types';
import type { AuthStore } from '../authStore.ts';
import { whenFree } from '../busyFiles.ts';
import { JsonFile } from '../sealedFile.ts';
import { isStoredFile } from '../storedFiles.ts';
import { mimeTypeOf } from './fileTypes.ts';
import { isRemoteCopy } from './remoteCopies.ts';
import { uploadCopy } from './uploadCopy.ts';

/** What each file is known as and what uses it, by attachment id. */
type AttachmentRefsFile = Record<string, AttachmentEntry>;

interface AttachmentEntry {
  meta: AttachmentMeta;
  /** This list counts. The one in `meta` stays as it was when the file came. */
  usedBy: string[];
}

const CHAT = 'chat';

/** In the place of a chat, for what agents upload. */
export const UPLOADS = 'upload';

/** So long a plan can be saved of what an agent has done. */
const UPLOAD_LIFE_MS = 30 * 24 * 60 * 60_000;

/** A slow service must not keep the user from sending a message. */
const COPY_PATIENCE_MS = 5000;

/** The name on disk has an id before this part, and file systems take 255 bytes. */
const LONGEST_NAME = 200;

export interface AttachmentStorageOptions {
  /** The user's data folder. */
  folder: string;
  auth: Pick<AuthStore, 'getAuthData' | 'getWebApiUrl'>;
}

/** Keeps the files that users attach to chats and that agents upload into the app under test. */
export class AttachmentStorageService {
  readonly folder: string;
  readonly #refs: JsonFile<AttachmentRefsFile>;
  readonly #auth: AttachmentStorageOptions['auth'];

  constructor({ folder, auth }: AttachmentStorageOptions) {
    this.folder = resolve(folder, 'attachments');
    this.#refs = new JsonFile(join(this.folder, '.refs.json'), () => ({}));
    this.#auth = auth;
  }

  async store(sessionId: string, { name, mimeType, data }: AttachedFile): Promise<AttachmentMeta> {
    const file = { sessionId, originalName: name, mimeType, sizeBytes: data.byteLength };
    const meta = await this.#add({ ...file, category: attachmentCategoryOf(mimeType, data) }, data);
    console.log(`[AttachmentStorage] Stored ${name} -> ${meta.localPath} (${meta.sizeBytes}B)`);
    return meta;
  }

  async storeFromPath(sessionId: string, filePath: string): Promise<AttachmentMeta> {
    const originalName = basename(filePath);
    const { size: sizeBytes } = await stat(filePath);
    const mimeType = mimeTypeOf(originalName);
    const category = attachmentCategoryOf(mimeType, await readBeginning(filePath));
    const file = { sessionId, originalName, mimeType, sizeBytes, category };
    return this.#add(file, createReadStream(filePath));
  }

  async #add(
    file: Pick<AttachmentMeta, 'sessionId' | 'originalName' | 'mimeType' | 'sizeBytes' | 'category'>,
    content: Uint8Array | AsyncIterable<Uint8Array>,
  ): Promise<AttachmentMeta> {
    const id = `att_${randomUUID()}`;
    const localPath = join(this.folder, storedName(id, file.originalName));
    const meta: AttachmentMeta = {
      id,
      ...file,
      r2Key: '',
      r2Url: '',
      localPath,
      usedBy: [CHAT],
    };
    // The record goes first: a crash must not leave a file that is never deleted, because no record knows it.
    await this.#refs.change(refs => ({ ...refs, [id]: { meta, usedBy: [CHAT] } }));
    try {
      await writeFile(localPath, content, { flag: 'wx', mode: 0o600, flush: true });
    } catch (error) {
      await whenFree(() => rm(localPath, { force: true }));
      await this.#refs.change(({ [id]: _, ...others }) => others);
      throw error;
    }
    const upload = this.#uploadToR2(meta, localPath).catch(error => {
      console.error(`[AttachmentStorage] Background R2 upload failed for ${id}:`, error);
    });
    // A plan that is made with the file takes its address along to whoever else runs it. What agents upload needs none.
    const copy =
      file.sessionId === UPLOADS
        ? undefined
        : await Promise.race([upload, pause(COPY_PATIENCE_MS, undefined, { ref: false })]);
    return { ...meta, ...copy };
  }

  /** Gives the attachment an address that works on other machines too, when the user is signed in. */
  async #uploadToR2(meta: AttachmentMeta, localPath: string): ReturnType<typeof uploadCopy> {
    const copy = await uploadCopy(meta, localPath, this.#auth);
    if (!copy) return undefined;
    await this.#changeEntry(meta.id, entry => ({ ...entry, meta: { ...entry.meta, ...copy } }));
    console.log(`[AttachmentStorage] R2 upload succeeded for ${meta.id}: ${copy.r2Key}`);
    return copy;
  }

  // ---- Reading. A stored path is an absolute path in the folder, a file name there, an id, or a remote copy's key.

  async read(storedPath: string): Promise<{ content: string; sizeBytes: number }> {
    const data = await readFile(await this.getAbsolutePath(storedPath));
    return { content: textIn(data) ?? data.toString(), sizeBytes: data.byteLength };
  }

  /** Also reads what was downloaded for agents. */
  async readBinary(storedPath: string): Promise<{ data: Uint8Array; sizeBytes: number }> {
    const data = await readFile(
      isRemoteCopy(storedPath) ? storedPath : await this.getAbsolutePath(storedPath),
    );
    return { data, sizeBytes: data.byteLength };
  }

  /** Fails when the file is not here: then the caller can still fetch the remote copy. */
  async getAbsolutePath(storedPath: string): Promise<string> {
    const entry = findEntry(await this.#refs.read(), storedPath);
    // Not the recorded path, because the user's data may have moved since.
    const name = entry ? storedName(entry.meta.id, entry.meta.originalName) : storedPath;
    const path = resolve(this.folder, name);
    if (!isStoredFile(this.folder, path)) throw new Error(`Not in the attachment folder: ${storedPath}`);
    await access(path);
    return path;
  }

  async isAttachmentPath(path: string): Promise<boolean> {
    return isStoredFile(this.folder, path) || findEntry(await this.#refs.read(), path) !== undefined;
  }

  /** Stored files have their id before it. Nothing for other files. */
  async originalNameOf(path: string): Promise<string | undefined> {
    const refs = await this.#refs.read();
    const entry = findEntry(refs, path) ?? findEntry(refs, basename(path));
    return entry?.meta.originalName;
  }

  // ---- What uses the files

  addRef(storedPath: string, ref: string): Promise<void> {
    return this.#changeEntry(storedPath, entry => ({
      ...entry,
      usedBy: [...new Set([...entry.usedBy, ref])],
    }));
  }

  removeRef(storedPath: string, ref: string): Promise<void> {
    return this.#changeEntry(storedPath, entry => withoutRef(entry, ref));
  }

  /** For a chat that was archived or deleted. Its files then live only as long as something else uses them. */
  releaseChat(sessionId: string): Promise<void> {
    return this.#refs.change(refs => {
      const released = Object.entries(refs).map(([id, entry]) => [
        id,
        entry.meta.sessionId === sessionId ? withoutRef(entry, CHAT) : entry,
      ]);
      return Object.fromEntries(released);
    });
  }

  /** Answers how many files went. */
  deleteUnreferenced(sessionId: string): Promise<number> {
    return this.#deleteEach(({ meta, usedBy }) => meta.sessionId === sessionId && usedBy.length === 0);
  }

  /** To be called at the start. No chat that ends takes them along, and each upload leaves a copy. */
  deleteOldUploads(now = Date.now()): Promise<number> {
    return this.#deleteEach(async ({ meta, usedBy }, path) => {
      if (meta.sessionId !== UPLOADS || usedBy.some(ref => ref !== CHAT)) return false;
      const file = await stat(path).catch(() => undefined);
      return !file || now - file.mtimeMs > UPLOAD_LIFE_MS;
    });
  }

  async #deleteEach(
    isOver: (entry: AttachmentEntry, path: string) => boolean | Promise<boolean>,
  ): Promise<number> {
    let deleted = 0;
    await this.#refs.change(async refs => {
      const left = { ...refs };
      for (const [id, entry] of Object.entries(refs)) {
        const path = join(this.folder, storedName(id, entry.meta.originalName));
        if (!(await isOver(entry, path))) continue;
        // The file goes first: a crash must not leave a file that no record knows any more.
        await whenFree(() => rm(path, { force: true }));
        delete left[id];
        deleted++;
      }
      return left;
    });
    return deleted;
  }

  #changeEntry(storedPath: string, edit: (entry: AttachmentEntry) => AttachmentEntry): Promise<void> {
    return this.#refs.change(refs => {
      const entry = findEntry(refs, storedPath);
      return entry ? { ...refs, [entry.meta.id]: edit(entry) } : refs;
    });
  }
}

async function readBeginning(path: string): Promise<Uint8Array> {
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(MOST_BYTES_AT_BEGINNING));
  return buffer.subarray(0, bytesRead);
}
const MOST_BYTES_AT_BEGINNING = 8192;

function findEntry(refs: AttachmentRefsFile, storedPath: string): AttachmentEntry | undefined {
  return Object.values(refs).find(({ meta }) =>
    [meta.id, meta.localPath, meta.r2Key, storedName(meta.id, meta.originalName)].includes(storedPath),
  );
}

function withoutRef(entry: AttachmentEntry, ref: string): AttachmentEntry {
  return { ...entry, usedBy: entry.usedBy.filter(name => name !== ref) };
}

/** Cut at the start, because the file type stands at the end. */
function storedName(id: string, originalName: string): string {
  return `${id}-${originalName.replace(/[^A-Za-z0-9._-]/g, '_').slice(-LONGEST_NAME)}`;
}
