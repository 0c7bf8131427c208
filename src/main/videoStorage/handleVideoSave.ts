import { randomUUID } from 'node:crypto';
import { copyFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { VideoSaveRequest, VideoSaveResult } from '@zorvanta/shared/records';
import { whenFree } from '../busyFiles.ts';
import { fetchRemoteMedia, RECORDING, type ServiceAccount } from '../remoteMedia.ts';

export interface SaveDialog {
  /** The path that the user chose; nothing when they cancelled. */
  chooseSavePath(suggestedName: string): Promise<string | undefined>;
}

/** Saves a video where the user wants it. A failure is an answer too, so that the page can show it. */
export async function handleVideoSave(
  request: VideoSaveRequest,
  dialog: SaveDialog,
  account: ServiceAccount,
  environment = process.env,
): Promise<VideoSaveResult> {
  try {
    const name = basename(request.filename);
    // Tests of the whole application cannot answer a dialog of the system.
    const testFolder = environment.ZORVANTA_TEST_VIDEO_PATH;
    const target = testFolder ? join(testFolder, name) : await dialog.chooseSavePath(name);
    if (!target) return { ok: false, canceled: true };
    await writeWhole(target, request, account);
    return { ok: true, savedPath: target };
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : String(error) };
  }
}

/** The user may have chosen a file that exists, which must survive a download that breaks off. */
async function writeWhole(target: string, request: VideoSaveRequest, account: ServiceAccount): Promise<void> {
  const unfinished = join(dirname(target), `.${randomUUID()}.part`);
  try {
    await write(unfinished, request, account);
    await whenFree(() => rename(unfinished, target));
  } catch (error) {
    await whenFree(() => rm(unfinished, { force: true }));
    throw error;
  }
}

async function write(path: string, request: VideoSaveRequest, account: ServiceAccount): Promise<void> {
  if (request.kind === 'buffer') return writeFile(path, request.buffer);
  if (request.kind === 'localPath') return copyFile(request.localPath, path);
  return writeFile(path, await fetchRemoteMedia(RECORDING, request.url, account));
}
