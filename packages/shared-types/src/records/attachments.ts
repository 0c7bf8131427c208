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
  /** What still refers to the file: `chat`, or `testPlan:<planId>`. */
  usedBy: string[];
}
