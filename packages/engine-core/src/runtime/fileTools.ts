// Files that the model asks for: what the user attached and, where the host allows it, others on the user's machine.
import type { AttachmentMeta, ChatSession } from '@zorvanta/shared-types';
import type { UserPlaces } from '../contracts/browserService.ts';
import type {
  IAttachmentStorageService,
  IFileReadService,
  ISampleFilesService,
  LineRange,
  LocalFileReadResult,
} from '../contracts/files.ts';
import type { ToolCall, ToolCallContext, ToolCallResult } from '../contracts/loop.ts';
import { messageOf } from '../errors/errorText.ts';
import { isNamedFile } from '../scope/userPlaces.ts';
import { inlineAttachment, MAX_IMAGE_INLINE_BYTES, storedPathOf } from './attachments.ts';
import type { RuntimeLog } from './runtimeLog.ts';
import { type SourceDocumentHost, sourceDocumentLlm } from './sourceDocument.ts';
import {
  handleReadSourceDocumentCall,
  readSourceDocumentBytes,
  type SourceDocumentRef,
  type SourceDocumentStores,
} from './sourceDocumentReader.ts';
import { answer, textArgument } from './toolAnswer.ts';

/**
 * What the handlers need from a runtime. Each service may be absent, and the handlers then answer
 * with an error or, for an attachment without its storage, try the file service.
 */
export interface FileToolsHost {
  /** All files that the user attached. */
  readonly knownAttachments: readonly AttachmentMeta[];
  readonly baseDeps: {
    attachmentStorageService?: IAttachmentStorageService;
    fileReadService?: IFileReadService;
    /**
     * Sample files may be read although the user never mentioned them, so their list is an
     * exception to the check of named paths.
     */
    sampleFilesService?: Pick<ISampleFilesService, 'list'>;
  };
  /** What the user has written about. */
  readUserPlaces?(session: ChatSession): Promise<UserPlaces>;
}

/** As much as the host gives of any other file. */
const MAX_TEXT_LENGTH = 300 * 1024;

/**
 * Looks among the attachments first, then asks the host's file service. Failures inside the try
 * block become an error answer with the path, so the model can react to them.
 */
export async function handleReadFile(
  runtime: FileToolsHost,
  { args }: ToolCall,
  { session }: ToolCallContext,
): Promise<ToolCallResult> {
  const path = textArgument(args.path);
  const { fileReadService, attachmentStorageService: storage } = runtime.baseDeps;
  const attachment = findAttachment(runtime, path);
  // Takes numbers only. An offset of '2' is left out, and reading then starts at the first line.
  const range: LineRange = {
    ...(typeof args.offset === 'number' && { offset: args.offset }),
    ...(typeof args.limit === 'number' && { limit: args.limit }),
  };
  try {
    // Attachments skip the check of named paths, since the user handed them over. The await must
    // stay inside the try block, or a failed read would reject the call instead of being answered.
    if (attachment && storage) return answer({ ...(await readAttachedText(storage, attachment, range)) });
    if (!fileReadService) return answer({ error: 'read_file is not available in this environment' });
    if (!path) return answer({ error: 'path parameter is required' });
    // Must come before the read: it throws for a path the user has not named, and the service is
    // then never asked.
    await refuseUnnamed(runtime, session, path);
    return answer({ ...(await fileReadService.readFile(path, range)) });
  } catch (error) {
    return answer({ error: messageOf(error), path });
  }
}

/**
 * Follows the same order as handleReadFile, but returns the picture as a part next to the
 * response, which holds just its path, size and type.
 */
export async function handleViewImage(
  runtime: FileToolsHost,
  { args }: ToolCall,
  { session, snapshotOnly }: ToolCallContext,
): Promise<ToolCallResult> {
  const path = textArgument(args.path);
  const { fileReadService, attachmentStorageService: storage } = runtime.baseDeps;
  const attachment = findAttachment(runtime, path);
  try {
    if (attachment && storage) {
      const { mimeType, sizeBytes } = attachment;
      // Checked even when no picture will be sent, so an unsuitable file gives the same error in
      // both modes.
      refuseUnviewable(attachment);
      const result = answer({ path, sizeBytes, mimeType });
      // In snapshotOnly mode the storage is not read at all: the response is built from the
      // attachment's metadata.
      return snapshotOnly ? result : { ...result, parts: [await inlineAttachment(storage, attachment)] };
    }
    if (!fileReadService) return answer({ error: 'view_image is not available in this environment' });
    if (!path) return answer({ error: 'path parameter is required' });
    await refuseUnnamed(runtime, session, path);
    const image = await fileReadService.readImage(path);
    const { sizeBytes, mimeType, base64: data } = image;
    // Uses the path that the service reports, which may differ from the one the model asked for.
    const result = answer({ path: image.path, sizeBytes, mimeType });
    if (snapshotOnly) return result;
    // Marked like an attachment, so that it leaves the conversation when newer pictures come.
    const _attachment = { name: image.path.split(/[\\/]/).at(-1)!, path: image.path, sizeBytes };
    return { ...result, parts: [{ inlineData: { mimeType, data }, _attachment }] };
  } catch (error) {
    return answer({ error: messageOf(error), path });
  }
}

/**
 * Lets a document be searched by a model call and logs the outcome. The caller decides which
 * documents are open to it through `refs`, and may pass other stores than the runtime's own.
 */
export async function handleReadSourceDocument(
  runtime: RuntimeLog & SourceDocumentHost & { readonly baseDeps: SourceDocumentStores },
  { args }: ToolCall,
  refs: readonly SourceDocumentRef[],
  stores: SourceDocumentStores = runtime.baseDeps,
): Promise<ToolCallResult> {
  // An empty name becomes undefined, which the log below shows as "(auto)".
  const documentName = textArgument(args.documentName) || undefined;
  const response = await handleReadSourceDocumentCall({
    documentName,
    focus: textArgument(args.focus) || undefined,
    refs,
    readBytes: ref => readSourceDocumentBytes(ref, stores),
    llm: sourceDocumentLlm(runtime),
  });
  // Logs the name and status but not the focus or what was found in the document.
  runtime.log('info', runtime.runtimeName, 'read_source_document', {
    requested: documentName ?? '(auto)',
    status: response.status,
    documentName: response.documentName,
  });
  return answer(response);
}

/** Pages under test ask for files, too. */
async function refuseUnnamed(runtime: FileToolsHost, session: ChatSession, path: string): Promise<void> {
  // Without readUserPlaces, or when it yields nothing, no path is refused here.
  const places = await runtime.readUserPlaces?.(session);
  if (!places || isNamedFile(places, path)) return;
  // Listed only after the path failed the first test. A sample must match by its exact absolute
  // path.
  const samples = await runtime.baseDeps.sampleFilesService?.list();
  if (samples?.some(({ absolutePath }) => absolutePath === path)) return;
  // Thrown for the handlers to catch. They answer with this text, which tells the model how to go
  // on.
  throw new Error(`The user has not named ${path}. Go on without it, or ask the user for the file.`);
}

// ---- Attached files

/** Old attachments leave the conversation with the promise that these tools load them again. */
function findAttachment({ knownAttachments }: FileToolsHost, path: string): AttachmentMeta | undefined {
  // Stored paths win over original names, since two attachments may share a name. Within each
  // search the latest match counts.
  return (
    knownAttachments.findLast(attachment => storedPathOf(attachment) === path) ??
    knownAttachments.findLast(({ originalName }) => originalName === path)
  );
}

async function readAttachedText(
  storage: IAttachmentStorageService,
  attachment: AttachmentMeta,
  { offset = 1, limit }: LineRange,
): Promise<LocalFileReadResult> {
  const { category, originalName } = attachment;
  const path = storedPathOf(attachment);
  if (category !== 'text') {
    // The model is pointed to the tool that fits: pictures by stored path, other documents by
    // original name.
    const tool = category === 'image' ? `view_image('${path}')` : `read_source_document('${originalName}')`;
    throw new Error(`${originalName} is not a text file. Use ${tool}.`);
  }
  const { content: whole, sizeBytes } = await storage.read(path);
  const lines = whole.split('\n');
  // An offset of 0 or less starts at the first line. For "one\ntwo\nthree" with offset 2 and limit
  // 1, first is 1 and slice(1, 2) gives "two".
  const first = Math.max(0, offset - 1);
  // A negative limit counts as 0. Without this the end could fall before the start or be taken
  // from the end of the file.
  const taken = lines.slice(first, limit === undefined ? undefined : first + Math.max(0, limit));
  const content = taken.join('\n');
  // Measured after the range was cut, so sections of a file that is too long as a whole can still
  // be read. It counts characters of the string, not bytes.
  if (content.length > MAX_TEXT_LENGTH) {
    throw new Error(
      `Too much text: ${content.length} characters in ${taken.length} lines (limit: ${MAX_TEXT_LENGTH}). Read a section with offset and limit.`,
    );
  }
  // sizeBytes describes the whole file even for a section, while lineCount covers only the lines
  // returned.
  const result = { content, path, sizeBytes, lineCount: taken.length };
  // An offset past the end does not count as complete: it gives empty content, a lineCount of 0
  // and the truncated mark with the real total.
  if (taken.length === lines.length) return result;
  return { ...result, totalLines: lines.length, truncated: true };
}

/**
 * Throws for a file that is no image or exceeds the inline limit; a size equal to the limit still
 * passes. For a fitting image `problem` is false.
 */
function refuseUnviewable({ category, originalName, sizeBytes }: AttachmentMeta): void {
  const problem =
    category === 'image'
      ? sizeBytes > MAX_IMAGE_INLINE_BYTES && `too large to view (${sizeBytes} bytes)`
      : 'not an image';
  if (problem) {
    throw new Error(`${originalName} is ${problem}. Use read_source_document('${originalName}').`);
  }
}
