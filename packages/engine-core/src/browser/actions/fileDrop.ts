import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { CDPSession, Frame } from 'playwright-core';
import { watchForEffect } from '../activity/settle.ts';
import { askPage } from '../pageTools.ts';
import type { BrowserSession, UploadedFiles } from '../sessions/session.ts';
import { aimAtElement } from '../targets/aimAt.ts';
import { elementFromPage } from '../targets/pageElements.ts';

/**
 * Some areas have no input, and only take what people drag there from another window. Drops the files where the agent has
 * clicked, and answers what has taken them; nothing when no place there does.
 */
export async function dropFiles(session: BrowserSession, paths: string[]): Promise<string | undefined> {
  const files = await withNames(session, await session.host.filesForUpload(paths));
  const devTools = await session.context.newCDPSession(session.page);
  try {
    for (const frame of session.page.frames()) {
      // A frame that is gone or does not answer takes no files.
      const area = await holdOver(session, frame, files, devTools).catch(() => undefined);
      if (!area) continue;
      const watch = await watchForEffect(session);
      await area.drag('drop');
      await watch.settle({ expectsEffect: true });
      return area.name;
    }
    return undefined;
  } finally {
    await devTools.detach().catch(() => {}); // The page is gone.
  }
}

interface Area {
  name: string;
  drag(type: 'dragEnter' | 'dragOver' | 'drop' | 'dragCancel'): Promise<unknown>;
}

/** Nothing where the page does not want the files: there, the browser itself would open them. */
async function holdOver(
  session: BrowserSession,
  frame: Frame,
  files: string[],
  devTools: CDPSession,
): Promise<Area | undefined> {
  const element = await elementFromPage(frame, 'areaForFiles');
  const { point, name } = element ? await aimAtElement(session.page, element) : {};
  if (!point || !name) return undefined;
  const data = { items: [], files, dragOperationsMask: COPY };
  const drag: Area['drag'] = type => devTools.send('Input.dispatchDragEvent', { type, ...point, data });
  await drag('dragEnter');
  await drag('dragOver');
  if (await askPage(frame, 'takesFiles')) return { name, drag };
  await drag('dragCancel');
  return undefined;
}
const COPY = 1;

/** The browser knows dropped files by their paths alone. */
async function withNames({ context }: BrowserSession, files: UploadedFiles): Promise<string[]> {
  const isPath = (file: UploadedFiles[number]) => typeof file === 'string';
  if (files.every(isPath)) return files;
  const folder = await mkdtemp(join(tmpdir(), 'dropped-'));
  context.once('close', () => void rm(folder, { recursive: true, force: true }));
  const write = async (file: UploadedFiles[number]): Promise<string> => {
    if (isPath(file)) return file;
    const path = join(folder, basename(file.name));
    await writeFile(path, file.buffer);
    return path;
  };
  return Promise.all(files.map(write));
}
