// Models read pictures and PDFs as they are. Nobody can hide a password in them before, but what an agent types may be one
// that stands there.
import { within } from '../../ground/abort.ts';
import { readsPictures } from '../../llm/pictures.ts';
import { inlineAttachment, MAX_IMAGE_INLINE_BYTES } from '../../runtime/attachments.ts';
import { sourceDocumentLlm } from '../../runtime/sourceDocument.ts';
import type { LeadAgent } from '../lead.ts';

const MOST_ASKED = 3;
const LONGEST_MS = 20_000;

/** Whether a file that the user attached shows this password. Never fails. */
export async function isShownInFiles(runtime: LeadAgent, secret: string, login: string): Promise<boolean> {
  const { baseDeps, chat, model } = runtime;
  const { attachmentStorageService: storage } = baseDeps;
  if (!storage || !readsPictures(model)) return false;
  const shown = chat.attachments.filter(
    ({ category, mimeType, sizeBytes }) =>
      (category === 'image' || mimeType === 'application/pdf') && sizeBytes <= MAX_IMAGE_INLINE_BYTES,
  );
  const owner = login && ` of "${login}"`;
  const question = `Does this document show "${secret}" as the password${owner}? Answer with "yes" or "no" alone.`;
  const answers = shown.slice(-MOST_ASKED).map(async file => {
    const { mimeType: mediaType, data } = (await inlineAttachment(storage, file)).inlineData;
    return within(LONGEST_MS, sourceDocumentLlm(runtime)(question, { data, mediaType }));
  });
  const told = await Promise.allSettled(answers);
  return told.some(answer => answer.status === 'fulfilled' && /^\W*yes\b/i.test(answer.value ?? ''));
}
