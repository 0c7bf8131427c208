// The files that the hosting application gives its agents, and keeps for them. An operation throws when its service fails.
import type { AttachmentMeta } from '@zorvanta/shared-types';

export interface IAttachmentStorageService {
  store?(sessionId: string, file: AttachedFile): Promise<AttachmentMeta>;
  read(storedPath: string): Promise<{ content: string; sizeBytes: number }>;
  readBinary(storedPath: string): Promise<{ data: Uint8Array; sizeBytes: number }>;
  /** Fails when the file is not on this machine. */
  getAbsolutePath(storedPath: string): Promise<string>;
  /** The path of a copy on this machine. It is downloaded once. */
  fetchRemoteCopy?(url: string, fileName: string): Promise<string>;
  /** Names what uses the file, such as "testPlan:<id>"; a used file is never deleted. */
  addRef?(storedPath: string, ref: string): Promise<void>;
  removeRef?(storedPath: string, ref: string): Promise<void>;
}

export interface AttachedFile {
  name: string;
  mimeType: string;
  data: Uint8Array;
}

export interface ITestAssetStorageService {
  getAbsolutePath(storedPath: string): Promise<string>;
}

/** Files that come with the application, for upload fields. */
export interface ISampleFilesService {
  list(): Promise<SampleFile[]>;
}

export interface SampleFile {
  name: string;
  absolutePath: string;
  /** MIME types and file endings of upload fields that the file suits. */
  mimeTypes: string[];
}

/** Files of the user's machine. Throws, in words for the model, for files that agents must not read. */
export interface IFileReadService {
  readFile(path: string, range?: LineRange): Promise<LocalFileReadResult>;
  readImage(path: string): Promise<LocalImageReadResult>;
}

export interface LineRange {
  /** First line, counted from 1. */
  offset?: number;
  /** How many lines; all that follow when absent. */
  limit?: number;
}

export interface LocalFileReadResult {
  content: string;
  path: string;
  /** Size of the whole file. */
  sizeBytes: number;
  /** Lines in `content`. */
  lineCount: number;
  /** With a range only: lines in the whole file, and whether `content` is less than that. */
  totalLines?: number;
  truncated?: boolean;
}

export interface LocalImageReadResult {
  base64: string;
  mimeType: string;
  path: string;
  sizeBytes: number;
}

/** Null when the folder holds no readable extension. */
export type GetExtensionManifest = (extensionPath: string) => Promise<ExtensionManifest | null>;

export interface ExtensionManifest {
  name?: string;
  version?: string;
  description?: string;
  manifest_version?: number;
  [field: string]: unknown;
}
