import { textIn } from '../textFiles.ts';

/** A file that the user attached to a chat, or that an agent uploaded into the app under test. */
export interface AttachmentMeta {
  id: string;
  sessionId: string;
  originalName: string;
  mimeType: string;
  sizeBytes: number;
  category: 'image' | 'text' | 'binary';
  /** Key and address of the remote copy; empty until the upload has succeeded. */
  r2Key: string;
  r2Url: string;
  /** Absent where no file system holds the copy. */
  localPath?: string;
  /** What still refers to the file: `chat`, `testPlan:<planId>`, or `projectFile:<fileId>` where it is the project's own. */
  usedBy: string[];
}

const TEXTS_OF_APPLICATIONS = ['application/json', 'application/xml', 'application/javascript'];

/** By its content, where that is at hand: browsers know no type for ".env" and ".toml", and take ".ts" for a video. */
export function attachmentCategoryOf(mimeType: string, beginning?: Uint8Array): AttachmentMeta['category'] {
  if (mimeType.startsWith('image/')) return 'image';
  if (beginning && mimeType !== 'application/pdf') return textIn(beginning) === undefined ? 'binary' : 'text';
  return mimeType.startsWith('text/') || TEXTS_OF_APPLICATIONS.includes(mimeType) ? 'text' : 'binary';
}
