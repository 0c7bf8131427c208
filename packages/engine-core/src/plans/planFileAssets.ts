// How a file that the user attached to a chat gets into the upload steps of a saved plan.
import { type AttachmentMeta, type FileAsset, isUploadStep, type PlanStep } from '@zorvanta/shared-types';
import { fileNamesIn } from './uploadFiles.ts';

/** Those that later runs can have again: by the copy on this machine, which a plan keeps, or by a remote one. */
export function durableFileAssetsFromAttachments(
  attachments: readonly Pick<AttachmentMeta, 'r2Key' | 'originalName' | 'r2Url' | 'localPath'>[] = [],
): FileAsset[] {
  return attachments
    .filter(({ localPath, r2Url }) => localPath || r2Url)
    .map(({ localPath, r2Key, originalName, r2Url }) => ({
      storedPath: localPath || r2Key,
      originalName,
      ...(r2Url && { r2Url }),
    }));
}

/**
 * A step has the files that its text names. Where it names none, or nothing that it lacks, it keeps its own: "Upload the CV"
 * still means cv.pdf. `before` is what the text was: a name in it that was none of its files means something else, such as a
 * download, and a file that only the old text named has been taken out.
 */
export function withNamedFiles(step: PlanStep, known: readonly FileAsset[], before = ''): PlanStep {
  const { type, text, fileAssets: own = [] } = step;
  const mine = byName(own);
  const files = byName([...known, ...own]);
  const old = fileNamesIn(before, [...files.keys()]);
  const names = fileNamesIn(text, [...files.keys()]).filter(name => mine.has(name) || !old.includes(name));
  const named = names.flatMap(name => files.get(name) ?? []);
  if (type === 'verify' || names.length === 0 || own.length + named.length === 0) return step;
  if (!names.every(name => mine.has(name))) return { ...step, fileAssets: named };
  const isOut = (name: string) => old.includes(name) && !names.includes(name);
  return [...mine.keys()].some(isOut)
    ? { ...step, fileAssets: own.filter(({ originalName }) => !isOut(originalName.toLowerCase())) }
    : step;
}

/** Who repeats a step puts in the same files again. */
export function withFilesOfSameText(step: PlanStep, earlier: readonly PlanStep[]): PlanStep {
  if (step.fileAssets?.length) return step;
  const same = earlier.findLast(
    ({ text, fileAssets }) => fileAssets?.length && text.trim() === step.text.trim(),
  );
  return same ? { ...step, fileAssets: same.fileAssets } : step;
}

/** Of the same name the last. */
const byName = (files: readonly FileAsset[]): Map<string, FileAsset> =>
  new Map(files.map(file => [file.originalName.toLowerCase(), file]));

const shareName = (files: readonly FileAsset[], others: readonly FileAsset[]): boolean =>
  byName([...files, ...others]).size < byName(files).size + byName(others).size;

/**
 * For steps of which some were written anew. What nobody names any more goes to the uploads that name no file: "Upload the CV"
 * may have been "Upload cv.pdf".
 */
export function keepFiles(
  steps: readonly PlanStep[],
  earlier: readonly PlanStep[],
  attached: readonly FileAsset[] = [],
): PlanStep[] {
  const known = [...filesOf(earlier), ...attached];
  const [before, now] = [earlier, steps].map(plan => new Set(plan.map(({ text }) => text.trim())));
  const isNew = ({ text }: PlanStep) => !before!.has(text.trim());
  const withFiles = earlier.filter(({ fileAssets }) => fileAssets?.length);
  const textOf = new Map(withFiles.map(({ fileAssets, text }) => [fileAssets, text]));
  const named = steps.map(step => {
    if (isNew(step)) return withNamedFiles(step, known, textOf.get(step.fileAssets));
    // Where two steps change places, one may have the files of the other, or none.
    const same = earlier.filter(({ text }) => text.trim() === step.text.trim());
    const isOwn = same.some(({ fileAssets }) => fileAssets === step.fileAssets);
    const isGiven = step.fileAssets?.length && !textOf.has(step.fileAssets);
    return isOwn || isGiven ? step : { ...step, fileAssets: same.at(-1)?.fileAssets };
  });
  const taken = filesOf(named.filter(isNew));
  const left = withFiles.flatMap(({ text, fileAssets = [] }) =>
    !now!.has(text.trim()) && !shareName(fileAssets, taken) ? [fileAssets] : [],
  );
  return named.map(step => {
    const isOpen = isNew(step) && isUploadStep(step) && !step.fileAssets?.length;
    const fileAssets = isOpen ? left.shift() : undefined;
    return fileAssets ? withNamedFiles({ ...step, fileAssets }, known, textOf.get(fileAssets)) : step;
  });
}

/** Gives the steps the files that they name, and all to uploads that have none then. Drafts may come without a list of steps. */
export function backfillUploadStepFileAssets<Steps extends readonly PlanStep[] | undefined>(
  steps: Steps,
  files: FileAsset[],
): Steps | PlanStep[] {
  if (files.length === 0 || !Array.isArray(steps)) return steps;
  const names = [...byName(files).keys()];
  return steps.map((step: PlanStep) => {
    if (fileNamesIn(step.text, names).some(name => names.includes(name))) return withNamedFiles(step, files);
    return isUploadStep(step) && !step.fileAssets?.length ? { ...step, fileAssets: files } : step;
  });
}

/** For files that the user attaches to the plan itself: they also take the place of lost ones of the same name. */
export function giveFilesToPlan(steps: readonly PlanStep[], files: FileAsset[]): PlanStep[] {
  const newest = (file: FileAsset) =>
    files.findLast(({ originalName }) => originalName === file.originalName) ?? file;
  const renewed = steps.map(step => {
    const { fileAssets = [] } = step;
    const isAsBefore = fileAssets.every(file => newest(file).storedPath === file.storedPath);
    return isAsBefore ? step : { ...step, fileAssets: fileAssets.map(newest) };
  });
  return backfillUploadStepFileAssets(renewed, files);
}

/**
 * Gives each step of a draft the files that it names, with what the agent put in together with them, and each other upload
 * step what the agent uploaded there. Only where that is unknown it gets all that the user attached, which a field for a
 * single file refuses.
 */
export function assignUploadedFiles(
  steps: readonly PlanStep[],
  userFiles: readonly FileAsset[],
  uploads: readonly (readonly FileAsset[])[],
): PlanStep[] {
  const known = [...uploads.flat(), ...userFiles];
  const given = steps.map(step => {
    const named = withNamedFiles(step, known).fileAssets ?? [];
    const uploaded = uploads.filter(files => shareName(files, named));
    return [...byName([...uploaded.flat(), ...named]).values()];
  });
  const open = steps.filter((step, place) => given[place]!.length === 0 && isUploadStep(step));
  const left = uploads.filter(files => !shareName(files, given.flat()));
  const isOneForEach = left.length === open.length || userFiles.length === 0;
  // Of the user's own there may be a remote copy as well.
  const own = new Map(userFiles.map(file => [file.storedPath, file]));
  return steps.map((step, place) => {
    const others = isOneForEach ? left[open.indexOf(step)] : userFiles;
    const files = open.includes(step) ? (others ?? []) : given[place]!;
    return files.length > 0
      ? { ...step, fileAssets: files.map(file => own.get(file.storedPath) ?? file) }
      : step;
  });
}

export const filesOf = (steps: readonly PlanStep[]): FileAsset[] =>
  steps.flatMap(({ fileAssets = [] }) => fileAssets);
