// Documents that the user supplied, read into fields, so that the app's values are compared with what is printed there.
import { type AttachmentMeta, base64Of, type TestPlanRecord } from '@zorvanta/shared-types';
import type { IAttachmentStorageService, ITestAssetStorageService } from '../contracts/files.ts';
import type { ToolResponse } from '../contracts/loop.ts';
import type { SourceDocumentLlm } from '../contracts/runtime.ts';
import { messageOf } from '../errors/errorText.ts';
import { readJsonAnswer } from '../llm/jsonAnswer.ts';

/**
 * 8,388,608 bytes. Applied twice: to the size that a reference declares, and to the bytes once
 * they are loaded.
 */
export const MAX_SOURCE_DOCUMENT_BYTES = 8 * 1024 * 1024;
/**
 * Counted in characters, and only for answers that could not be read as JSON; extracted fields are
 * passed on uncut.
 */
const MAX_RAW_TEXT_LENGTH = 20_000;
/**
 * Compared as prefixes, so 'text/' and 'image/' let in their whole families.
 */
const READABLE_TYPES = ['application/pdf', 'text/', 'image/'];

/**
 * A document by name and whereabouts, without its content. With neither `storedPath` nor `r2Url`
 * it can still be listed and picked, but `readSourceDocumentBytes` throws for it.
 */
export interface SourceDocumentRef {
  name: string;
  mimeType: string;
  /** Unknown for the files of a plan. */
  sizeBytes?: number;
  storedPath?: string;
  r2Url?: string;
}

export interface ReadSourceDocumentOptions {
  documentName?: string;
  /** What the extraction should concentrate on. */
  focus?: string;
  refs: readonly SourceDocumentRef[];
  /**
   * May reject; the caller turns that into an 'error' response that names the document.
   */
  readBytes(ref: SourceDocumentRef): Promise<Uint8Array>;
  llm: SourceDocumentLlm;
}

/** Never throws: whatever goes wrong is told to the model. */
export async function handleReadSourceDocumentCall(
  options: ReadSourceDocumentOptions,
): Promise<ToolResponse> {
  const { documentName, focus, refs, readBytes, llm } = options;
  const availableDocuments = refs.map(({ name }) => name);
  if (refs.length === 0) {
    const error =
      'No user-provided source documents are available in this session (no chat attachments, no test-plan file assets).';
    return { status: 'not_found', error };
  }
  // Undefined both when nothing fits and when several do. The two messages below differ by whether
  // a name was asked for, and the list of names lets the model call again with an exact one.
  const ref = pickSourceDocument(refs, documentName);
  if (!ref) {
    const error = documentName?.trim()
      ? `No unique document matches "${documentName}". Call again with one exact name from availableDocuments.`
      : 'Multiple documents are available. Call again with documentName set to one of availableDocuments.';
    return { status: 'not_found', error, availableDocuments };
  }
  // An undeclared size counts as 0 and passes the first size check; the check on the loaded bytes
  // then decides.
  const { name, mimeType, sizeBytes = 0 } = ref;
  if (!isModelReadableDocument(mimeType)) {
    const error = `"${name}" (${mimeType}) is not a directly readable document type. Supported: PDF, text, images.`;
    return { status: 'unsupported', error, availableDocuments };
  }
  // Comes before `readBytes`, so that a file known to be too large is not loaded at all.
  if (sizeBytes > MAX_SOURCE_DOCUMENT_BYTES) return tooLarge(name, sizeBytes);

  let bytes: Uint8Array;
  try {
    bytes = await readBytes(ref);
  } catch (error) {
    return { status: 'error', error: `Could not load "${name}": ${messageOf(error)}`, availableDocuments };
  }
  // The declared size may be absent or differ from what was loaded, so the real length is checked
  // before it is encoded and sent.
  if (bytes.length > MAX_SOURCE_DOCUMENT_BYTES) return tooLarge(name, bytes.length);

  // Covers the encoding, the model call and the reading of its answer. A model function that
  // throws on a blank answer, as `sourceDocumentLlm` does, ends up here as a failed extraction.
  try {
    const file = { data: base64Of(bytes), mediaType: mimeType };
    const answer = await llm(buildExtractionPrompt(name, focus), file);
    // Undefined means that the answer held no JSON to use. It still counts as 'ok' and goes back
    // as raw text, so an answer in prose is not lost.
    const extracted = readJsonAnswer(answer);
    const content =
      extracted === undefined ? { rawText: answer.slice(0, MAX_RAW_TEXT_LENGTH) } : { extracted };
    return { status: 'ok', documentName: name, ...content, guidance: COMPARISON_GUIDANCE };
  } catch (error) {
    return { status: 'error', error: `Document extraction failed: ${messageOf(error)}` };
  }
}

const tooLarge = (name: string, size: number): ToolResponse => ({
  status: 'too_large',
  error: `"${name}" is ${size} bytes — above the ${MAX_SOURCE_DOCUMENT_BYTES}-byte read limit.`,
});

// ---- Which document

/** The one that the name fits, also in part. Nothing when it could be several. */
export function pickSourceDocument(
  refs: readonly SourceDocumentRef[],
  documentName: string | undefined,
): SourceDocumentRef | undefined {
  const query = documentName?.trim().toLowerCase();
  // Without a name, or with a blank one, a sole document is meant; with two or more the caller has
  // to ask.
  if (!query) return onlyOne(refs);
  // Splits at spaces, dots, underscores and hyphens and drops words of one or two characters,
  // which would be found inside almost any name.
  const words = query.split(/[\s._-]+/).filter(word => word.length > 2);
  const fits = (test: (name: string) => boolean) => refs.filter(({ name }) => test(name.toLowerCase()));
  // From strict to loose. An exact name wins even if others contain it: 'a.pdf' picks 'a.pdf'
  // although 'data.pdf' contains it too. Then a part of the name must fit just one document, and
  // last all words in any order: 'march invoice' finds 'Invoice March.pdf'. Without the length
  // check, a query with no word left would fit every name, as `every` is true for an empty list.
  return (
    fits(name => name === query)[0] ??
    onlyOne(fits(name => name.includes(query))) ??
    onlyOne(fits(name => words.length > 0 && words.every(word => name.includes(word))))
  );
}

const onlyOne = <Item>(items: readonly Item[]): Item | undefined =>
  items.length === 1 ? items[0] : undefined;

/**
 * Keeps the order of the attachments and drops none, also those of a type that cannot be read;
 * these are refused only when picked. An empty `localPath` falls back to the storage key.
 */
export function refsFromAttachments(attachments: readonly AttachmentMeta[]): SourceDocumentRef[] {
  return attachments.map(({ originalName, mimeType, category, sizeBytes, localPath, r2Key, r2Url }) => ({
    name: originalName,
    // An attached "order.json" is an "application/json", and a text all the same.
    mimeType: category === 'text' && !mimeType.startsWith('text/') ? 'text/plain' : mimeType,
    sizeBytes,
    storedPath: localPath || r2Key,
    ...(r2Url && { r2Url }),
  }));
}

/** A file that several steps upload is listed once. */
export function refsFromTestPlan({ steps }: Pick<TestPlanRecord, 'steps'>): SourceDocumentRef[] {
  // A map keeps the order of insertion, so the documents are listed as the steps first mention
  // them.
  const refs = new Map<string, SourceDocumentRef>();
  for (const { originalName: name, storedPath, r2Url } of steps.flatMap(step => step.fileAssets ?? [])) {
    // Name and place together: files of the same name in different places remain two documents.
    // The remote address goes before the stored path where there is one.
    const key = `${name}|${r2Url || storedPath}`;
    if (refs.has(key)) continue;
    refs.set(key, { name, mimeType: mimeTypeFromName(name), storedPath, ...(r2Url && { r2Url }) });
  }
  return [...refs.values()];
}

/**
 * Plan files carry no type here, so it is told by the ending. Markdown, CSV and JSON become plain
 * text, which is what `refsFromAttachments` does with JSON of the category 'text'.
 */
const TYPES_BY_ENDING: Readonly<Record<string, string>> = {
  pdf: 'application/pdf',
  txt: 'text/plain',
  md: 'text/plain',
  csv: 'text/plain',
  json: 'text/plain',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
};

/**
 * 'Plan.PDF' gives 'pdf' and so 'application/pdf'. An unknown ending gives
 * 'application/octet-stream', which is not among the readable types, so the call is answered with
 * 'unsupported'.
 */
export function mimeTypeFromName(name: string): string {
  const ending = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  // Without a dot, `lastIndexOf` gives -1 and the whole name would pass for an ending: a file
  // called just 'pdf' would be a PDF.
  return (name.includes('.') && TYPES_BY_ENDING[ending]) || 'application/octet-stream';
}

export const isModelReadableDocument = (mimeType: string): boolean =>
  READABLE_TYPES.some(type => mimeType.startsWith(type));

// ---- Its bytes

export interface SourceDocumentStores {
  attachmentStorageService?: Pick<
    IAttachmentStorageService,
    'readBinary' | 'getAbsolutePath' | 'fetchRemoteCopy'
  >;
  testAssetStorageService?: ITestAssetStorageService;
  fetchImpl?: typeof fetch;
}

/** From this machine, else from the remote copy. Throws when neither can be had. */
export async function readSourceDocumentBytes(
  { name, storedPath, r2Url }: SourceDocumentRef,
  { attachmentStorageService, testAssetStorageService, fetchImpl = fetch }: SourceDocumentStores,
): Promise<Uint8Array> {
  let firstFailure: unknown;
  if (storedPath && attachmentStorageService) {
    // Functions and not values, so that a path is looked up only after those before it have
    // failed, and a failed lookup is caught like a failed read.
    const paths = [
      async () => storedPath,
      () => attachmentStorageService.getAbsolutePath(storedPath),
      ...(testAssetStorageService ? [() => testAssetStorageService.getAbsolutePath(storedPath)] : []),
    ];
    for (const findPath of paths) {
      try {
        return (await attachmentStorageService.readBinary(await findPath())).data;
      } catch (error) {
        // Keeps the first failure, which is about the path as stored; later ones concern mere
        // fallbacks. It is thrown only if there is no remote address either.
        firstFailure ??= error;
      }
    }
  }
  // A window may reach no other address than that of its web service, but its host does.
  if (r2Url && attachmentStorageService?.fetchRemoteCopy) {
    // Where the host can fetch, its failure is final: it goes to the caller, and `download` is not
    // tried after it.
    const copy = await attachmentStorageService.fetchRemoteCopy(r2Url, name);
    return (await attachmentStorageService.readBinary(copy)).data;
  }
  if (r2Url) return download(r2Url, fetchImpl);
  // The general message appears when no local read was tried, as there was no path or no
  // attachment storage.
  throw firstFailure ?? new Error('no storedPath or r2Url on document ref');
}

async function download(address: string, fetchImpl: typeof fetch): Promise<Uint8Array> {
  const response = await fetchImpl(address);
  if (response.ok) return new Uint8Array(await response.arrayBuffer());
  // The query of such an address can be the key to the file, and the model reads this text.
  throw new Error(`download failed (${response.status}) for ${address.split('?')[0]}`);
}

// ---- Its content

const COMPARISON_GUIDANCE =
  'Values above are VERBATIM from the source document (original language, printed number formats, units). When comparing against the app: number-format differences (1.186,14 vs 1,186.14), unit localization, and app-computed derived totals are NOT bugs by themselves — compare semantically. Free-text fields (title, description) shown in a different language than the source ARE worth flagging. Cite source value and app value side by side for every mismatch you report.';

/**
 * Goes into the prompt word for word and is not enforced in code: whatever JSON the model returns
 * is handed on as it is.
 */
const EXTRACTION_SHAPE = `{
  "documentType": "offer | invoice | order | spec | other",
  "language": "primary language of the document",
  "supplier": { "name": "...", "address": "...", "contact": "..." },
  "recipient": { "name": "...", "address": "..." },
  "title": "title or subject",
  "description": "introductory or descriptive text",
  "currency": "as printed",
  "lineItems": [{ "position": "...", "description": "...", "quantity": "...", "unit": "...", "unitPrice": "...", "lineTotal": "..." }],
  "totals": [{ "label": "as printed", "value": "as printed" }],
  "dates": [{ "label": "what the date is for", "value": "as printed" }],
  "deliveryAddress": "...",
  "paymentTerms": "...",
  "identifiers": [{ "label": "offer, order or customer number label", "value": "as printed" }],
  "notes": "anything else that a verifier would need, verbatim"
}`;

/**
 * The blocks are joined by blank lines, and a missing or blank focus leaves no empty block behind.
 * The rules against conversion and computed values matter because the result is compared with the
 * app: a sum worked out by the model would look like something printed.
 */
export function buildExtractionPrompt(documentName: string, focus?: string): string {
  return [
    `Read the attached source document "${documentName}" and extract its content as structured data for QA verification.`,
    `RULES (load-bearing):
1. Values VERBATIM only: keep the document's own language, printed number formats (e.g. "1.186,14"), currencies and units exactly as printed. No translation, normalization or conversion.
2. No computed or derived values: do not sum line items or work out taxes. Only what is printed.
3. A field that the document does not have is omitted, never guessed.`,
    ...(focus?.trim() ? [`FOCUS: ${focus.trim()}`] : []),
    `Return ONLY a JSON object, without prose and without markdown fences. All values are strings. Omit keys that do not apply. Shape:
${EXTRACTION_SHAPE}`,
  ].join('\n\n');
}
