// How a file that the user attached to a chat gets into the upload steps of a saved plan.
import { type AttachmentMeta, type FileAsset, isUploadStep, type PlanStep } from '@zorvanta/shared-types';

const ATTACH_CONTROL = new RegExp(
  [
    'attach|upload|browse|drop ?zone|drag[ -]and[ -]drop',
    String.raw`(?:choose|select)\s+(?:a\s+)?(?:file|document)`,
    String.raw`add\s+(?:a\s+)?(?:file|document|attachment)`,
  ]
    .map(forms => String.raw`\b(?:${forms})\b`)
    .join('|'),
  'i',
);

/** Whether one of the texts on a control says that it opens the file picker. */
export function looksLikeAttachControl(...texts: unknown[]): boolean {
  return texts.some(text => typeof text === 'string' && ATTACH_CONTROL.test(text));
}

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

/** Gives the files to every upload step that has none. Drafts may come without a list of steps. */
export function backfillUploadStepFileAssets<Steps extends readonly PlanStep[] | undefined>(
  steps: Steps,
  fileAssets: FileAsset[],
): Steps | PlanStep[] {
  if (fileAssets.length === 0 || !Array.isArray(steps)) return steps;
  return steps.map((step: PlanStep) =>
    isUploadStep(step) && !step.fileAssets?.length ? { ...step, fileAssets } : step,
  );
}

/**
 * Gives each upload step its own files: those that it names, else those that the agent uploaded there. Only where that is
 * unknown it gets all that the user attached, which a field for a single file refuses.
 */
export function assignUploadedFiles(
  steps: readonly PlanStep[],
  userFiles: readonly FileAsset[],
  uploads: readonly (readonly FileAsset[])[],
): PlanStep[] {
  const open = steps.filter(step => isUploadStep(step) && !step.fileAssets?.length);
  const known = [...uploads, ...userFiles.map(file => [file])];
  const named = new Map(
    open.flatMap(step => {
      const files = known.find(each => each.some(file => isNamedIn(step, file)));
      return files ? [[step, files] as const] : [];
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

const isNamedIn = ({ text }: PlanStep, { originalName }: FileAsset): boolean =>
  originalName !== '' && text.includes(originalName);
