// The files that a plan's upload steps need, looked for before a run spends anything on a plan that cannot succeed.
import { type FileAsset, isUploadStep, type PlanStep } from '@zorvanta/shared-types';
import type {
  IAttachmentStorageService,
  ISampleFilesService,
  ITestAssetStorageService,
} from '../contracts/files.ts';
import { messageOf } from '../errors/errorText.ts';
import { quotesIn, unifyQuotes } from '../reading/words.ts';

export interface UploadStores {
  testAssetStorageService?: ITestAssetStorageService;
  attachmentStorageService?: Pick<IAttachmentStorageService, 'getAbsolutePath' | 'fetchRemoteCopy'>;
  sampleFilesService?: ISampleFilesService;
}

export interface UnresolvableUploadStep {
  /** Counted from 1. */
  stepNumber: number;
  stepText: string;
  fileName: string;
  reason: 'assets_unresolvable' | 'named_file_without_assets';
  /** One for each file that cannot be had. */
  errors?: string[];
}

export interface PlanUploads {
  /** Absolute paths of all files that a step carries, by the step's number from 1. */
  files: Map<number, string[]>;
  /** Upload steps that cannot be carried out on this machine: half of the files would be another test. */
  missing: UnresolvableUploadStep[];
}

export async function resolveUploads(steps: readonly PlanStep[], stores: UploadStores): Promise<PlanUploads> {
  const uploads: PlanUploads = { files: new Map(), missing: [] };
  const stepsWithFiles = stepsWithFilesOf(steps);
  const assetsOfPlan = stepsWithFiles.flatMap(step => step.fileAssets ?? []);
  // "After the upload open report.pdf" means the file of an earlier step.
  const known = new Set(assetsOfPlan.map(({ originalName }) => baseName(originalName)));
  for (const step of stepsWithFiles) {
    const { stepNumber, text: stepText, fileAssets = [] } = step;
    const found = await Promise.all(fileAssets.map(asset => findFile(asset, stores)));
    const errors = found.flatMap(({ error }) => error ?? []);
    const lost = fileAssets.find((_asset, position) => found[position]!.error);
    const named = fileAssets.length > 0 ? undefined : findNamedUploadFile(stepText);
    // "Delete note.txt" can be done without the file.
    if (lost && !isUploadStep(step)) continue;
    if (lost) {
      const { originalName: fileName } = lost;
      uploads.missing.push({ stepNumber, stepText, fileName, reason: 'assets_unresolvable', errors });
    } else if (named && !known.has(baseName(named)) && !(await isSample(named, stores))) {
      const reason = 'named_file_without_assets';
      uploads.missing.push({ stepNumber, stepText, fileName: named, reason });
    } else if (found.length > 0) {
      const paths = found.flatMap(({ path }) => path ?? []);
      uploads.files.set(stepNumber, paths);
    }
  }
  return uploads;
}

/** People also say "Attach note.txt". */
function stepsWithFilesOf(steps: readonly PlanStep[]): (PlanStep & { stepNumber: number })[] {
  if (!Array.isArray(steps)) return [];
  return steps
    .map((step: PlanStep, index) => ({ ...step, stepNumber: index + 1 }))
    .filter(step => isUploadStep(step) || (step.type !== 'verify' && step.fileAssets?.length));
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

async function isSample(name: string, { sampleFilesService }: UploadStores): Promise<boolean> {
  const samples = (await sampleFilesService?.list().catch(() => [])) ?? [];
  return samples.some(({ absolutePath }) => baseName(absolutePath) === baseName(name));
}

const baseName = (path: string): string => path.split(/[/\\]/).at(-1)!.toLowerCase();

// ---- Which file a step means

const ENDINGS =
  `pdf docx? xlsx? pptx? csv tsv rtf odt ods odp txt md json xml ya?ml png jpe?g gif webp bmp svg tiff? hei[cf]
  ico zip rar 7z gz tar eml msg mp4 mov avi mkv webm mp3 wav m4a`.replace(/\s+/g, '|');
/** "Any .pdf" names no file, nor does "*.pdf". */
const FILE_NAME = new RegExp(String.raw`[\p{L}\p{M}\p{N})\]_-]\.(?:${ENDINGS})$`, 'iu');
export const isFileName = (word: string): boolean => FILE_NAME.test(word);
/** "https://shop.test/prices.pdf", also without the protocol */
const ADDRESS = /^(?:[a-z][a-z\d+.-]*:\/\/|[^/\\]+\.[a-z]+\/)/i;
const EXAMPLE_FOLLOWS = /(?:\be\.?g\.?|\b(?:such as|for example|for instance|like)|\bz\. ?B\.)[\s,:("']*$/i;
/** "Open the menu of notes.txt and click Upload to cloud": that file is in the application. */
const IS_SHOWN =
  /(?:menu|row|entry|line|card|icon|menü|zeile|eintrag)\s+(?:of|for|with|von|für|mit)\s+(?:the\s+)?(?:file\s+)?["'(]*$/i;
const DECORATION = /^[\s*_~'"([{<]+|[\s*_~'")\]}>.,;:!?]+$/g;
const LONGEST_TEXT = 10_000;

/** The file that a step's text asks for: one in quotes, or else a single word. An example may be any other file. */
export function findNamedUploadFile(text = ''): string | undefined {
  const plain = unifyQuotes(text.slice(0, LONGEST_TEXT));
  const quotes = quotesIn(plain).map(({ quote, start }) => ({ name: quote, start }));
  const words = Array.from(plain.matchAll(/\S{1,255}/g), ({ 0: word, index }) => ({
    name: word.replace(DECORATION, ''),
    start: index,
  }));
  return [...quotes, ...words].find(
    ({ name, start }) =>
      isFileName(name) &&
      !ADDRESS.test(name) &&
      ![EXAMPLE_FOLLOWS, IS_SHOWN].some(before => before.test(plain.slice(Math.max(0, start - 30), start))),
  )?.name;
}
