// The files that a plan's steps carry. A run that lacks one would spend its time on a plan that cannot succeed.
import type { FileAsset, PlanStep } from '@zorvanta/shared-types';
import { escapeForPattern } from '../accounts/testingEmailPolicy.ts';
import type { IAttachmentStorageService, ITestAssetStorageService } from '../contracts/files.ts';
import { messageOf } from '../errors/errorText.ts';

export interface UploadStores {
  testAssetStorageService?: ITestAssetStorageService;
  attachmentStorageService?: Pick<IAttachmentStorageService, 'getAbsolutePath' | 'fetchRemoteCopy'>;
}

export interface MissingFile {
  /** Counted from 1. */
  stepNumber: number;
  fileName: string;
  error: string;
}

export interface PlanFiles {
  /** Absolute paths, by the step's number from 1. Half of a step's files would be another test. */
  files: Map<number, string[]>;
  missing: MissingFile[];
}

export async function findPlanFiles(steps: readonly PlanStep[], stores: UploadStores): Promise<PlanFiles> {
  const files: PlanFiles['files'] = new Map();
  const missing: MissingFile[] = [];
  for (const [position, { type, fileAssets = [] }] of steps.entries()) {
    if (type === 'verify' || fileAssets.length === 0) continue;
    const stepNumber = position + 1;
    const found = await Promise.all(fileAssets.map(asset => findFile(asset, stores)));
    const lost = found.flatMap(({ error }, place) =>
      error ? { stepNumber, fileName: fileAssets[place]!.originalName, error } : [],
    );
    if (lost.length > 0) missing.push(...lost);
    else
      files.set(
        stepNumber,
        found.flatMap(({ path }) => path ?? []),
      );
  }
  return { files, missing };
}

async function findFile(asset: FileAsset, stores: UploadStores): Promise<{ path?: string; error?: string }> {
  const { originalName, storedPath, r2Url } = asset;
  try {
    const path = await resolveFileAssetAbsolutePath(asset, stores);
    if (path) return { path };
    const lacks = r2Url ? 'remote copies cannot be fetched here' : 'no r2Url';
    return { error: `"${originalName}" (${storedPath}): not found in any storage and ${lacks}` };
  } catch (error) {
    return { error: `"${originalName}": ${messageOf(error)}` };
  }
}

/**
 * From this machine's stores, else from the remote copy; throws when that cannot be fetched. A path is never taken as it
 * is: plans are shared, and theirs could name any file of this machine.
 */
async function resolveFileAssetAbsolutePath(
  { storedPath, originalName, r2Url }: FileAsset,
  { testAssetStorageService, attachmentStorageService }: UploadStores = {},
): Promise<string | undefined> {
  for (const store of storedPath ? [testAssetStorageService, attachmentStorageService] : []) {
    const path = await store?.getAbsolutePath(storedPath).catch(() => undefined);
    if (path) return path;
  }
  return r2Url ? attachmentStorageService?.fetchRemoteCopy?.(r2Url, originalName) : undefined;
}

const ENDINGS =
  `pdf docx? xlsx? pptx? csv tsv rtf odt ods odp txt md json xml ya?ml png jpe?g gif webp bmp svg tiff? hei[cf]
  ico zip rar 7z gz tar eml msg mp4 mov avi mkv webm mp3 wav m4a`.replace(/\s+/g, '|');
const NAME_END = String.raw`[\p{L}\p{M}\p{N})\]_-]\.(?:${ENDINGS})`;
const FILE_NAME = new RegExp(`${NAME_END}$`, 'iu');
export const isFileName = (word: string): boolean => FILE_NAME.test(word);

/** In small letters, as `known` is. Of others that hold blanks, only the last word can be told. */
export function fileNamesIn(text: string, known: readonly string[]): string[] {
  const anyName = `[^\\s"'\`“”„«»(){},;:/\\\\]{0,200}${NAME_END}(?![\\p{L}\\p{N}])`;
  const names = [...known.filter(Boolean).map(escapeForPattern), anyName].join('|');
  return [...new Set(text.toLowerCase().match(new RegExp(names, 'gu')))];
}
