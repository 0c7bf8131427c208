// The files of a plan's steps. People and models name them; the system knows where they lie.
import {
  type AttachmentMeta,
  type FileAsset,
  isProjectFileAsset,
  isUploadStep,
  type PlanStep,
  type ToldStep,
} from '@zorvanta/shared-types';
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

export const filesOf = (steps: readonly PlanStep[]): FileAsset[] =>
  steps.flatMap(({ fileAssets = [] }) => fileAssets);

const nameKey = ({ originalName }: Pick<FileAsset, 'originalName'>): string =>
  originalName.normalize().trim().toLowerCase();

/** Of the same name the last. */
const byName = (files: readonly FileAsset[]): Map<string, FileAsset> =>
  new Map(files.map(file => [nameKey(file), file]));

// ---- Files that somebody has named

/** Until `findNamedFiles` has found it. */
const onlyNamed = (originalName: string): FileAsset => ({ storedPath: '', originalName });

const isOnlyNamed = ({ storedPath, r2Url }: FileAsset): boolean => !storedPath && !r2Url;

/**
 * A step that tells nothing of files gets no list of them, not even an empty one. Models may write one name without its list, or
 * make up a path, which could name any file of this machine.
 */
export const withNamedFiles = ({
  files,
  fileAssets: _,
  ...step
}: ToldStep & { fileAssets?: unknown }): PlanStep => ({
  ...step,
  ...(files && { fileAssets: [files].flat().map(name => onlyNamed(`${name}`)) }),
});

/** Gives steps the files that they name, as far as these are known. */
export function findNamedFiles(steps: readonly PlanStep[], known: readonly FileAsset[]): PlanStep[] {
  const files = byName(known.filter(file => !isOnlyNamed(file) && !isProjectFileAsset(file)));
  const find = (file: FileAsset) => (isOnlyNamed(file) && files.get(nameKey(file))) || file;
  return steps.map(step =>
    step.fileAssets?.some(isOnlyNamed) ? { ...step, fileAssets: step.fileAssets.map(find) } : step,
  );
}

export const unknownFiles = (steps: readonly PlanStep[]): string[] =>
  filesOf(steps).flatMap(file => (isOnlyNamed(file) ? file.originalName : []));

/**
 * The file that a step speaks of in place of its own, which an earlier text has named: of a name that stands in two places,
 * people change one and forget the other.
 */
export function otherFileIn(
  { text, fileAssets = [] }: PlanStep,
  earlier: readonly PlanStep[],
): string | undefined {
  const own = byName(fileAssets);
  const namesIn = (words: string) => fileNamesIn(words.normalize(), [...own.keys()]);
  const namesOwn = (words: string) => namesIn(words).some(name => own.has(name));
  return !namesOwn(text) && earlier.some(step => namesOwn(step.text)) ? namesIn(text)[0] : undefined;
}

// ---- Files that came with a chat

function namedIn({ type, text }: PlanStep, files: readonly FileAsset[]): FileAsset[] {
  const known = byName(files);
  const names = type === 'verify' ? [] : fileNamesIn(text.normalize(), [...known.keys()]);
  return names.flatMap(name => known.get(name) ?? []);
}

/** For a new step of which nobody has told the files. */
export function withFilesOfText(step: PlanStep, known: readonly FileAsset[]): PlanStep {
  const fileAssets = step.fileAssets?.length ? [] : namedIn(step, known);
  return fileAssets.length > 0 ? { ...step, fileAssets } : step;
}

/**
 * Steps without files get those that their text names, and uploads that name none get all. Drafts may come without a list of
 * steps.
 */
export function backfillUploadStepFileAssets<Steps extends readonly PlanStep[] | undefined>(
  steps: Steps,
  files: readonly FileAsset[],
): Steps | PlanStep[] {
  if (files.length === 0 || !Array.isArray(steps)) return steps;
  return steps.map((each: PlanStep) => {
    const step = withFilesOfText(each, files);
    return isUploadStep(step) && !step.fileAssets?.length ? { ...step, fileAssets: [...files] } : step;
  });
}

/**
 * For files that come with a message about a plan: they go to the steps that name them, and take the place of lost ones of the
 * same name. A step that names none gets none, because most of them are screenshots of what the message tells.
 */
export function giveFilesToPlan(steps: readonly PlanStep[], files: readonly FileAsset[]): PlanStep[] {
  const newest = byName(files);
  return steps.map(step => {
    const { fileAssets = [] } = step;
    const now = fileAssets.map(file => (!isProjectFileAsset(file) && newest.get(nameKey(file))) || file);
    const isAsBefore = now.every(({ storedPath }, place) => storedPath === fileAssets[place]!.storedPath);
    return withFilesOfText(isAsBefore ? step : { ...step, fileAssets: now }, files);
  });
}

/**
 * Gives each step of a draft the files that it names, with what the agent put in together with them, and each other upload
 * step what the agent uploaded there. Only where that is unknown it gets all that the agent had from the user, which a field
 * for a single file refuses.
 */
export function assignUploadedFiles(
  steps: readonly PlanStep[],
  userFiles: readonly FileAsset[],
  uploads: readonly (readonly FileAsset[])[],
): PlanStep[] {
  // Of the user's own there may be a remote copy as well.
  const own = new Map(userFiles.map(file => [file.storedPath, file]));
  const batches = uploads.map(files => files.map(file => own.get(file.storedPath) ?? file));
  const holding = (files: readonly FileAsset[]) =>
    batches.filter(batch => batch.some(file => byName(files).has(nameKey(file))));
  const given = steps.map(step => {
    const named = namedIn(step, [...batches.flat(), ...userFiles]);
    return [...byName([...holding(named).flat(), ...named]).values()];
  });
  const taken = holding(given.flat());
  const left = batches.filter(batch => !taken.includes(batch));
  const open = steps.filter((step, place) => given[place]!.length === 0 && isUploadStep(step));
  const isOneForEach = left.length === open.length || userFiles.length === 0;
  const assigned = steps.map((step, place) => {
    const files = (isOneForEach && left[open.indexOf(step)]) || given[place]!;
    return files.length > 0 ? { ...step, fileAssets: [...files] } : step;
  });
  // What has stayed where it was may be a list of what is to be tested.
  const uploaded = userFiles.filter(file => holding([file]).length > 0);
  return backfillUploadStepFileAssets(assigned, uploads.length > 0 ? uploaded : userFiles);
}
