/*
 * Gives files to a page, through a file input or, where no input qualifies, as a drop. Each frame
 * is asked what claim its input has, and the best claim across the frames wins; if that is merely
 * one of several, nothing is uploaded and the agent is asked to click. Both routes check the paths
 * before the page gets anything and tell the host after the page has taken the files. What fails
 * along either route becomes error metadata.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { ElementHandle, Page } from 'playwright-core';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';
import type { FileInputClaim } from '../../inPage/fields/fileInputs.ts';
import { FILE_TARGET } from '../../inPage/fields/fileTarget.ts';
import { watchForEffect } from '../activity/settle.ts';
import { findFocusedField } from '../fields/focusedField.ts';
import { isOwnFrame } from '../fields/secretPlaces.ts';
import { refuseUnnamedFile } from '../navigation/beyondApp.ts';
import { askElement, askPage } from '../pageTools.ts';
import type { BrowserSession } from '../sessions/session.ts';
import type { ActionHandlers } from './action.ts';
import { dropFiles } from './fileDrop.ts';

const UPLOAD_LIMIT_MS = 10_000;

export const uploadActions: ActionHandlers<'upload_file'> = {
  async upload_file({ session, args }) {
    // Accepts a single path as well as a list. Anything that is no string is dropped, so a missing
    // argument becomes an empty list, which checkPaths refuses.
    const paths = [args.filePaths].flat().filter(path => typeof path === 'string');
    const input = await findFileInput(session);
    if (input === 'one of several') return { metadata: { error: ONE_OF_SEVERAL } };
    try {
      const metadata = input ? await upload(session, input, paths) : await drop(session, paths);
      // Only the drop can come back undefined, when no place took the files; the agent then hears
      // what to click.
      return { metadata: metadata ?? (await describeMissing(session.page)) };
    } catch (error) {
      // The driver appends a log of its steps, which tells a model nothing.
      const [message] = (error instanceof Error ? error.message : String(error)).split('\n');
      return { metadata: { error: `File upload failed: ${message}`, elementType: 'file' } };
    }
  },
};

async function upload(
  session: BrowserSession,
  input: ElementHandle,
  paths: string[],
): Promise<EnvStateMetadata> {
  // Read before the files go in, because the page may remove the input as soon as it has them.
  const { name, accept, multiple, disabled } = await askElement(input, 'describeFileInput');
  if (disabled) throw new Error('the file input is disabled');
  await checkPaths(session, paths);

  const watch = await watchForEffect(session);
  await input.setInputFiles(await session.host.filesForUpload(paths), { timeout: UPLOAD_LIMIT_MS });
  // The host is told while the page settles, so neither waits for the other. A failure of either
  // one fails the upload.
  const [storedAssets] = await Promise.all([
    session.host.onFilesUploaded(paths),
    watch.settle({ expectsEffect: true }),
  ]);
  // Many pages take the files out of the input at once, and some the input out of the page.
  const held = await askElement(input, 'describeFileInput').catch(() => undefined);
  // An input that has left the page can no longer be described and counts as holding 0 files, just
  // like one that was emptied.
  const fileCount = held?.fileCount ?? 0;
  if (fileCount === 0) session.note('The page took the files and emptied the file input.');
  const typedIntoField = name || undefined;
  return { elementType: 'file', typedIntoField, accept, multiple, fileCount, storedAssets };
}

async function drop(session: BrowserSession, paths: string[]): Promise<EnvStateMetadata | undefined> {
  // Comes before the search for a place to drop, so a bad path is reported even on a page that
  // would take no files.
  await checkPaths(session, paths);
  const typedIntoField = await dropFiles(session, paths);
  if (!typedIntoField) return undefined;
  const storedAssets = await session.host.onFilesUploaded(paths);
  return { elementType: 'file', typedIntoField, fileCount: paths.length, storedAssets };
}

/**
 * Throws at the first path that fails, and the message reaches the agent. The order matters:
 * relative paths are turned away before the host is asked, and the disk is touched only for paths
 * that nobody refused.
 */
async function checkPaths(session: BrowserSession, paths: string[]): Promise<void> {
  if (paths.length === 0) throw new Error('no file paths were given');
  for (const path of paths) {
    if (!isAbsolute(path)) throw new Error(`${path} is no absolute path`);
    // The second check is asked only when the host has no objection, so the host's reason takes
    // precedence.
    const refused = session.host.refuseUpload(path) ?? refuseUnnamedFile(session, path);
    if (refused) throw new Error(refused);
    if (!(await stat(path).catch(() => undefined))) throw new Error(`there is no file ${path}`);
  }
}

/** The best claims first. They count across frames: one that asked for files in a frame comes before any other in the page. */
const CLAIMS: FileInputClaim[] = [
  ...(['asked for files', 'focused', 'in a dialog', 'around the click', 'only there'] as const),
  'one of several',
];

/** An advertisement may offer an input, too. It gets the user's files only where the agent has clicked. */
const BY_CLICK: FileInputClaim[] = ['asked for files', 'around the click'];

const ONE_OF_SEVERAL =
  'Nothing was uploaded: the page has several file inputs. Click the upload area or button that you mean, then upload again.';

async function findFileInput(session: BrowserSession): Promise<ElementHandle | 'one of several' | undefined> {
  const asked = session.page.frames().map(async frame => {
    // A frame that is gone or does not answer has no input to offer.
    const claim = await askPage(frame, 'claimFileInput').catch(() => undefined);
    // A claim that rests on a click counts in every frame; any other needs a frame that isOwnFrame
    // accepts. Otherwise the frame gets rank 6, the same as a frame without an input.
    const isMeant = claim && (BY_CLICK.includes(claim) || (await isOwnFrame(session, frame)));
    return { frame, rank: isMeant ? CLAIMS.indexOf(claim) : CLAIMS.length };
  });
  // An input that is "only there" in the page has rank 4, and one that "asked for files" in a
  // frame has rank 0, so the frame wins. Equal ranks keep the order of the frames.
  const [best] = (await Promise.all(asked)).sort((one, other) => one.rank - other.rank);
  if (!best || best.rank === CLAIMS.length) return undefined;
  if (CLAIMS[best.rank] === 'one of several') return 'one of several';
  // The locator searches for the attribute, so the marking has to come first and in the same
  // frame.
  await askPage(best.frame, 'markFileInput');
  return best.frame.locator(`[${FILE_TARGET}]`).elementHandle({ timeout: 1000 });
}

/**
 * Tells apart two cases: nothing has the focus, or a field has it that takes no files. The second
 * also reports an element type.
 */
async function describeMissing(page: Page): Promise<EnvStateMetadata> {
  const focused = await findFocusedField(page);
  if (!focused) return { error: 'No file input found. Use click_at on the file input first.' };
  const error = 'No file input found. Use click_at on the file input/upload area first.';
  return { error, elementType: 'not-file-input' };
}
