import type { AttachmentMeta } from '@zorvanta/shared-types';
import type { LeadAgent } from '../lead.ts';

/** Those that the user attached last, and earlier ones that a text names: "now kunden.csv again". Of equal names the newest. */
export function filesFor({ chat }: Pick<LeadAgent, 'chat'>, text: string): AttachmentMeta[] {
  const latest = new Set(chat.attachments.map(({ originalName }) => originalName));
  const earlier = chat.earlierAttachments.filter(
    ({ originalName: name }) => text.includes(name) && !latest.has(name),
  );
  return [...chat.attachments, ...new Map(earlier.map(file => [file.originalName, file])).values()];
}
