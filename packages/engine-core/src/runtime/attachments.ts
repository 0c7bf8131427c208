// Files that the user attached, as the model sees them. Old ones leave the conversation and can be loaded again.
import {
  type AttachmentMeta,
  base64Of,
  type InlineAttachment,
  type InlineDataPart,
  type TextPart,
  type TraceEntry,
  type TracePart,
} from '@zorvanta/shared-types';
import type { IAttachmentStorageService } from '../contracts/files.ts';
import type { TesterDeps } from '../contracts/runtime.ts';
import { messageOf } from '../errors/errorText.ts';
import { isInlineDataPart, isTextPart } from '../trace/parts.ts';
import type { RuntimeLog } from './runtimeLog.ts';

/**
 * A text of exactly 102400 units goes in whole; textParts cuts a longer one at that length and
 * names the path for the rest.
 */
export const MAX_TEXT_INLINE_BYTES = 100 * 1024;
/**
 * Inclusive, like the document limit: 5242880 bytes still go inline, one more turns the picture
 * into a line of text.
 */
export const MAX_IMAGE_INLINE_BYTES = 5 * 1024 * 1024;
export const MAX_DOCUMENT_INLINE_BYTES = 8 * 1024 * 1024;
/**
 * The three counts below are what stripOldFileAttachments leaves in place, counted from the
 * newest; each kind has a count of its own, so a new text never pushes out a picture.
 */
export const MAX_INLINE_TEXT_ATTACHMENTS = 2;
export const MAX_INLINE_IMAGE_ATTACHMENTS = 1;
export const MAX_INLINE_DOCUMENT_ATTACHMENTS = 1;

/**
 * These headers are written into the conversation and later recognised there by evictText. Its
 * regular expression spells out the text header once more, so the two must change together.
 */
const TEXT_HEADER = '[ATTACHED FILE:';
const IMAGE_HEADER = '[ATTACHED IMAGE:';
const PDF = 'application/pdf';

/** By this path, attachment storage finds the file and the agent's tools name it. */
export const storedPathOf = ({ localPath, r2Key }: AttachmentMeta): string => localPath || r2Key;

// ---- Into the conversation

export interface AttachmentHost extends RuntimeLog {
  readonly baseDeps: Pick<TesterDeps, 'attachmentStorageService'>;
}

/** A file that cannot be read is announced all the same: the user will ask about it. */
export async function buildAttachmentParts(
  runtime: AttachmentHost,
  attachments: readonly AttachmentMeta[],
): Promise<TracePart[]> {
  const count = attachments.length;
  if (count === 0) return [];
  const { runtimeName, baseDeps } = runtime;
  const storage = baseDeps.attachmentStorageService;
  if (!storage) {
    const msg =
      'Attachments present but attachmentStorageService missing — dropping user file (upload_file will fall back to samples)';
    runtime.log('warn', runtimeName, msg, { count });
    return [];
  }
  // The reads run at the same time, yet the results keep the order of the attachments. Each reader
  // catches its own read error, so one bad file does not reject the whole batch.
  const parts = await Promise.all(attachments.map(attachment => partsOf(storage, attachment)));
  const names = attachments.map(({ originalName }) => originalName);
  runtime.log('info', runtimeName, 'Injected user attachments into initial context', { count, names });
  return parts.flat();
}

function partsOf(storage: IAttachmentStorageService, attachment: AttachmentMeta): Promise<TracePart[]> {
  const { category, mimeType, sizeBytes } = attachment;
  // The category decides before the MIME type does. A PDF over the limit, say 9437184 bytes
  // against 8388608, falls through to the bare announcement below and is not read.
  if (category === 'text') return textParts(storage, attachment);
  if (category === 'image') return imageParts(storage, attachment);
  if (mimeType === PDF && sizeBytes <= MAX_DOCUMENT_INLINE_BYTES) return documentParts(storage, attachment);
  const hint = `The user attached this file for this task. You cannot read it: if your task needs what it says, ask the user for that as text or PDF. ${uploadHint(attachment)}`;
  return Promise.resolve([{ text: `[USER-PROVIDED FILE: ${describe(attachment)}]\n${hint}` }]);
}

async function textParts(storage: IAttachmentStorageService, attachment: AttachmentMeta) {
  const path = storedPathOf(attachment);
  let text: string;
  try {
    const { content } = await storage.read(path);
    // The note stands inside the text, after the cut, so the model learns that something is
    // missing and by which path to get it.
    text =
      content.length > MAX_TEXT_INLINE_BYTES
        ? `${content.slice(0, MAX_TEXT_INLINE_BYTES)}\n[TRUNCATED — use read_file('${path}') for full content]`
        : content;
  } catch (error) {
    text = `[ERROR reading file: ${messageOf(error)}]`;
  }
  // The description must stay alone on the first line, since evictText takes the name, path and
  // size from there.
  return [{ text: `${TEXT_HEADER} ${describe(attachment)}]\n${text}\n[END FILE]` }];
}

async function imageParts(storage: IAttachmentStorageService, attachment: AttachmentMeta) {
  const { originalName, sizeBytes } = attachment;
  const path = storedPathOf(attachment);
  const label = `${IMAGE_HEADER} ${originalName} | path:${path}`;
  const reload = `Use view_image('${path}') to view.]`;
  // The recorded size is checked before storage is asked, so an oversized picture is not loaded.
  // The line returned still opens with the image header, so evictText counts it as a picture.
  if (sizeBytes > MAX_IMAGE_INLINE_BYTES) {
    return [{ text: `${label} | ${sizeBytes}B — too large for inline. ${reload}` }];
  }
  try {
    const image = await inlineAttachment(storage, attachment);
    // The data must directly follow its header: evictText looks at the next part to tell whether
    // the picture is still there.
    return [{ text: `${IMAGE_HEADER} ${describe(attachment)}]` }, image];
  } catch (error) {
    return [{ text: `${label} | ERROR: ${messageOf(error)}. ${reload}` }];
  }
}

const READING_GUIDANCE = `The document content is attached below. Read it directly when the task involves verifying data against it, and read values faithfully: original language, number formats, units.
Verification workflow: (1) call read_source_document for the structured field values; (2) look at the whole page ONCE, with snapshot or full_page_screenshot, whichever you have: its outline holds every on-screen field whatever the scroll position; (3) compare field by field, with one report_issue per mismatch that cites the document value against the app value. Do NOT scroll field by field to find values already seen; scroll only when a field is absent from the outline.
`;

async function documentParts(storage: IAttachmentStorageService, attachment: AttachmentMeta) {
  const header = `[USER-PROVIDED DOCUMENT: ${describe(attachment)}]\n`;
  try {
    const document = await inlineAttachment(storage, attachment);
    return [{ text: header + READING_GUIDANCE + uploadHint(attachment) }, document];
  } catch {
    // Without content the reading guidance would point at nothing, so just the description and the
    // upload path remain.
    return [{ text: header + uploadHint(attachment) }];
  }
}

/**
 * Lets a failed read reject; imageParts and documentParts turn that into text. The `_attachment`
 * it adds marks the part as one that evictData may remove, and keeps the name, path and size that
 * the stub needs once the data is gone.
 */
export async function inlineAttachment(
  storage: IAttachmentStorageService,
  attachment: AttachmentMeta,
): Promise<InlineDataPart> {
  const { originalName: name, mimeType, sizeBytes } = attachment;
  const path = storedPathOf(attachment);
  const { data } = await storage.readBinary(path);
  return { inlineData: { mimeType, data: base64Of(data) }, _attachment: { name, path, sizeBytes } };
}

/**
 * The order and separators are read back by evictText, for example `a.txt | path:/u/a.txt | 120B |
 * text/plain`.
 */
const describe = (attachment: AttachmentMeta): string =>
  `${attachment.originalName} | path:${storedPathOf(attachment)} | ${attachment.sizeBytes}B | ${attachment.mimeType}`;

const uploadHint = (attachment: AttachmentMeta): string =>
  `When a step requires uploading or attaching a file, call upload_file with this exact path (${storedPathOf(attachment)}). User-provided files take priority over bundled sample files — do NOT substitute a sample file when this attachment matches the task.`;

// ---- Out of the conversation

/** Leaves the newest files in place. Of the others a line remains that tells how to load them again. */
export function stripOldFileAttachments(trace: readonly TraceEntry[]): void {
  // The counts run across the whole trace, not per entry. Going backwards through entries and
  // parts makes the newest file count first.
  const found = { texts: 0, images: 0, documents: 0 };
  // The reversed copy still holds the same entries, so replacing a part below changes the caller's
  // trace. Each part is replaced one for one, which keeps the indexes valid.
  for (const { parts } of trace.toReversed()) {
    for (let index = parts.length - 1; index >= 0; index--) {
      const part = parts[index]!;
      const stub = isInlineDataPart(part)
        ? evictData(part, found)
        : isTextPart(part) && evictText(part, parts[index + 1], found);
      if (stub) parts[index] = { text: stub };
    }
  }
}

type FoundAttachments = Record<'texts' | 'images' | 'documents', number>;

function evictText({ text }: TextPart, next: TracePart | undefined, found: FoundAttachments) {
  // A picture that is no longer there still was the newest one.
  if (text.startsWith(IMAGE_HEADER) && !(next && isInlineDataPart(next))) found.images++;
  // Only a text header raises the count: the newest two files count 1 and 2 and stay, the third
  // counts 3 and is replaced. A stub opens differently, so a later pass neither counts nor
  // rewrites it.
  if (!text.startsWith(TEXT_HEADER) || ++found.texts <= MAX_INLINE_TEXT_ATTACHMENTS) return undefined;
  const header = text.slice(0, text.indexOf('\n'));
  // From `[ATTACHED FILE: a.txt | path:/u/a.txt | 120B | text/plain]` this takes `a.txt`,
  // `/u/a.txt` and `120B`, the unit included. If nothing matches, the name is undefined and the
  // part stays as it is.
  const [, name, path, size] = /^\[ATTACHED FILE: (.+?) \| path:(.+?) \| (\d+B) \| /.exec(header) ?? [];
  return (
    name &&
    `[FILE EVICTED: ${name} (${size}) — use read_file('${path}') to reload, or upload_file(['${path}']) to use in browser]`
  );
}

/** Screenshots carry no `_attachment`; they have their own limit. */
function evictData({ inlineData, _attachment }: InlineDataPart, found: FoundAttachments) {
  if (!_attachment) return undefined;
  if (inlineData.mimeType === PDF) {
    if (++found.documents <= MAX_INLINE_DOCUMENT_ATTACHMENTS) return undefined;
    return evictionStub(
      'DOCUMENT',
      _attachment,
      `read_source_document('${_attachment.name}')`,
      ' its content',
    );
  }
  // Whatever carries `_attachment` and is no PDF counts as a picture. The first one met counts 1
  // and stays, the next counts 2 and becomes a stub.
  if (++found.images <= MAX_INLINE_IMAGE_ATTACHMENTS) return undefined;
  return evictionStub('IMAGE', _attachment, `view_image('${_attachment.path}')`);
}

/**
 * A document is reloaded by name, a picture by path, so the caller passes the whole call; the
 * upload takes the path in both cases.
 */
const evictionStub = (
  kind: string,
  { name, path, sizeBytes }: InlineAttachment,
  reload: string,
  what = '',
): string =>
  `[${kind} EVICTED: ${name} (${sizeBytes}B) — use ${reload} to reload${what}, or upload_file(['${path}']) to use in browser]`;
