// The files that a plan's upload steps need, looked for before a run spends anything on a plan that cannot succeed.
import { type FileAsset, isUploadStep, type PlanStep } from '@zorvanta/shared-types';
import type {
  IAttachmentStorageService,
  ISampleFilesService,
  ITestAssetStorageService,
} from '../contracts/services.ts';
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
  /** One for each file of the step. */
  errors?: string[];
}

/** The upload steps that cannot be carried out on this machine. */
export async function findUnresolvableUploadSteps(
  steps: readonly PlanStep[],
  stores: UploadStores,
): Promise<UnresolvableUploadStep[]> {
  const failures: UnresolvableUploadStep[] = [];
  const uploadSteps = uploadStepsOf(steps);
  // "After the upload open report.pdf" means the file of an earlier step.
  const ofPlan = uploadSteps
    .flatMap(step => step.fileAssets ?? [])
    .map(asset => baseName(asset.originalName));
  let sampleNames: Promise<string[]> | undefined;
  for (const { stepNumber, text: stepText, fileAssets } of uploadSteps) {
    if (fileAssets?.length) {
      const { path, errors } = await findFile(fileAssets, stores);
      const fileName = fileAssets[0]!.originalName;
      if (!path) failures.push({ stepNumber, stepText, fileName, reason: 'assets_unresolvable', errors });
      continue;
    }
    const fileName = findNamedUploadFile(stepText);
    if (!fileName || ofPlan.includes(baseName(fileName))) continue;
    sampleNames ??= listSampleNames(stores);
    if ((await sampleNames).includes(baseName(fileName))) continue;
    failures.push({ stepNumber, stepText, fileName, reason: 'named_file_without_assets' });
  }
  return failures;
}

/** The file of each upload step that has one, by the step's number from 1. */
export async function resolveUploadStepFilePaths(
  steps: readonly PlanStep[],
  stores: UploadStores,
): Promise<Map<number, string>> {
  const paths = new Map<number, string>();
  for (const { stepNumber, fileAssets = [] } of uploadStepsOf(steps)) {
    const { path } = await findFile(fileAssets, stores);
    if (path) paths.set(stepNumber, path);
  }
  return paths;
}

function uploadStepsOf(steps: readonly PlanStep[]): (PlanStep & { stepNumber: number })[] {
  if (!Array.isArray(steps)) return [];
  return steps.map((step, index) => ({ ...step, stepNumber: index + 1 })).filter(isUploadStep);
}

/** The first of the files that can be had. */
async function findFile(assets: readonly FileAsset[], stores: UploadStores) {
  const errors: string[] = [];
  for (const asset of assets) {
    try {
      const path = await resolveFileAssetAbsolutePath(asset, stores);
      if (path) return { path, errors };
      const lacks = asset.r2Url ? 'remote copies cannot be fetched here' : 'no r2Url';
      errors.push(`"${asset.originalName}" (${asset.storedPath}): not found in any storage and ${lacks}`);
    } catch (error) {
      errors.push(`"${asset.originalName}": ${messageOf(error)}`);
    }
  }
  return { errors };
}

/**
 * From this machine's stores, else from the remote copy; throws when that cannot be fetched. A path is never taken as it
 * is: plans are shared, and theirs could name any file of this machine.
 */
export async function resolveFileAssetAbsolutePath(
  { storedPath, originalName, r2Url }: FileAsset,
  { testAssetStorageService, attachmentStorageService }: UploadStores = {},
): Promise<string | undefined> {
  for (const store of storedPath ? [testAssetStorageService, attachmentStorageService] : []) {
    const path = await store?.getAbsolutePath(storedPath).catch(() => undefined);
    if (path) return path;
  }
  return r2Url ? attachmentStorageService?.fetchRemoteCopy?.(r2Url, originalName) : undefined;
}

async function listSampleNames({ sampleFilesService }: UploadStores): Promise<string[]> {
  const samples = await sampleFilesService?.list().catch(() => []);
  return (samples ?? []).map(({ absolutePath }) => baseName(absolutePath));
}

const baseName = (path: string): string => path.split(/[/\\]/).at(-1)!.toLowerCase();

// ---- Which file a step means

const ENDINGS =
  `pdf docx? xlsx? pptx? csv tsv rtf odt ods odp txt md json xml ya?ml png jpe?g gif webp bmp svg tiff? hei[cf]
  ico zip rar 7z gz tar eml msg mp4 mov avi mkv webm mp3 wav m4a`.replace(/\s+/g, '|');
/** "Any .pdf" names no file, nor does "*.pdf". */
const FILE_NAME = new RegExp(String.raw`[\p{L}\p{M}\p{N})\]_-]\.(?:${ENDINGS})$`, 'iu');
/** "https://shop.test/prices.pdf", also without the protocol */
const ADDRESS = /^(?:[a-z][a-z\d+.-]*:\/\/|[^/\\]+\.[a-z]+\/)/i;
const EXAMPLE_FOLLOWS = /(?:\be\.?g\.?|\b(?:such as|for example|for instance|like)|\bz\. ?B\.)[\s,:("']*$/i;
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
      FILE_NAME.test(name) &&
      !ADDRESS.test(name) &&
      !EXAMPLE_FOLLOWS.test(plain.slice(Math.max(0, start - 20), start)),
  )?.name;
}
