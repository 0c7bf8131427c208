// How a file that the user attached to a chat gets into the upload steps of a saved plan.
import { type AttachmentMeta, type FileAsset, isUploadStep, type PlanStep } from '@zorvanta/shared-types';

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

/** Gives the upload steps that have none the files that they name, or else all. Drafts may come without a list of steps. */
export function backfillUploadStepFileAssets<Steps extends readonly PlanStep[] | undefined>(
  steps: Steps,
  files: FileAsset[],
): Steps | PlanStep[] {
  if (files.length === 0 || !Array.isArray(steps)) return steps;
  return steps.map((step: PlanStep) => {
    if (step.fileAssets?.length || !takesFile(step, files)) return step;
    const named = namedIn(step, files);
    return { ...step, fileAssets: named.length > 0 ? named : files };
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

/** "Attach" and the like are said of many things, and mean a file for certain only with its name. */
const takesFile = (step: PlanStep, files: readonly FileAsset[]): boolean =>
  isUploadStep(step) ||
  (step.type !== 'verify' && PUTS_IN.test(step.text) && namedIn(step, files).length > 0);
const PUTS_IN = /^\s*(?:please )?(?:attach|add|choose|select|import|insert|replace|drag|drop|send|use)\b/i;

/**
 * Gives each upload step its own files: those that it names, else those that the agent uploaded there. Only where that is
 * unknown it gets all that the user attached, which a field for a single file refuses.
 */
export function assignUploadedFiles(
  steps: readonly PlanStep[],
  userFiles: readonly FileAsset[],
  uploads: readonly (readonly FileAsset[])[],
): PlanStep[] {
  const known = [...uploads.flat(), ...userFiles];
  const certain = steps.filter(step => takesFile(step, known));
  const taking = certain.length > 0 ? certain : firstNaming(steps, uploads);
  const open = taking.filter(step => !step.fileAssets?.length);
  const named = new Map(
    open.flatMap(step => {
      const files = uploads.find(each => namedIn(step, each).length > 0) ?? namedIn(step, userFiles);
      return files.length > 0 ? [[step, files] as const] : [];
    }),
  );
  const others = open.filter(step => !named.has(step));
  const left = uploads.filter(files => ![...named.values()].includes(files));
  const isOneForEach = left.length === others.length || userFiles.length === 0;
  const filesFor = (step: PlanStep) =>
    named.get(step) ?? (isOneForEach ? left[others.indexOf(step)] : userFiles);
  // Of the user's own there may be a remote copy as well.
  const own = new Map(userFiles.map(file => [file.storedPath, file]));
  return steps.map(step => {
    const files = open.includes(step) ? filesFor(step) : undefined;
    return files ? { ...step, fileAssets: files.map(file => own.get(file.storedPath) ?? file) } : step;
  });
}

/** In whatever words and language: what the agent has uploaded is in the app before any step can open or delete it. */
const firstNaming = (steps: readonly PlanStep[], uploads: readonly (readonly FileAsset[])[]): PlanStep[] =>
  uploads.flatMap(
    files => steps.find(step => step.type !== 'verify' && namedIn(step, files).length > 0) ?? [],
  );

export const namedIn = ({ text }: PlanStep, files: readonly FileAsset[]): FileAsset[] =>
  files.filter(({ originalName }) => originalName !== '' && text.includes(originalName));
