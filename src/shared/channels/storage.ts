// Files that the host keeps for the page, and files of the user's machine that agents may read.
// Pictures and videos travel as base64 text. Nothing in the page asks whether a picture `exists`, or for `runCleanup`, which
// the host does by itself, or deletes the pictures of one chat alone (`imageStorage.deleteSession`).
import type {
  AttachedFile,
  LineRange,
  LocalFileReadResult,
  LocalImageReadResult,
  SampleFile,
  StoredImageRef,
} from '@zorvanta/engine-core';
import type { AttachmentMeta } from '@zorvanta/shared-types';
import type {
  ImageCleanupResult,
  ImageStorageSettings,
  ImageStorageStats,
  StoredVideo,
  VideoMetadata,
  VideoPiece,
  VideoSaveRequest,
  VideoSaveResult,
  VideoTurnRef,
} from '../records.ts';
import { type Check, isRecord, isText, nothing, record, request, text, textFields } from './rows.ts';

const picture = (image: StoredImageRef) => [image] as const;
const ofSession = (projectId: string, sessionId: string) => [{ projectId, sessionId }] as const;

export const imageStorage = {
  save: request(
    'image-storage:save',
    (image: StoredImageRef & { base64: string }) => [image],
    record(),
  ).answers<void>(),
  /** With the address at which another machine's picture lies, it is got from there, and kept. */
  get: request('image-storage:get', (image: StoredImageRef & { url?: string }) => [image], record()).answers<
    string | null
  >(),
  exists: request('image-storage:exists', picture, record()).answers<boolean>(),
  delete: request('image-storage:delete', picture, record()).answers<void>(),
  deleteSession: request('image-storage:delete-session', ofSession, record()).answers<void>(),
  clearProject: request(
    'image-storage:clear-project',
    (projectId: string) => [projectId],
    text('projectId'),
  ).answers<void>(),
  getStats: request('image-storage:get-stats', nothing).answers<ImageStorageStats>(),
  runCleanup: request('image-storage:run-cleanup', nothing).answers<ImageCleanupResult>(),
  getSettings: request('image-storage:get-settings', nothing).answers<ImageStorageSettings>(),
  updateSettings: request(
    'image-storage:update-settings',
    (updates: Partial<ImageStorageSettings>) => [updates],
    record('image-storage:update-settings missing updates'),
  ).answers<ImageStorageSettings>(),
};

export const video = {
  /** Lets the user choose where the video goes. */
  save: request('video:save', (source: VideoSaveRequest) => [source]).answers<VideoSaveResult>(),
};

const ofTurn = (turn: VideoTurnRef) => [turn] as const;

export const videoStorage = {
  /** Answers the path of the written file, and nothing before the last piece. */
  save: request(
    'video-storage:save',
    (video: VideoTurnRef & StoredVideo & { piece?: VideoPiece }) => [video],
    record(),
  ).answers<string | null>(),
  /** With an address as for pictures. */
  get: request(
    'video-storage:get',
    (turn: VideoTurnRef & { url?: string }) => [turn],
    record(),
  ).answers<StoredVideo | null>(),
  saveMetadata: request(
    'video-storage:save-metadata',
    (turn: VideoTurnRef & { metadata: VideoMetadata }) => [turn],
    record(),
  ).answers<void>(),
  getPath: request('video-storage:get-path', ofTurn, record()).answers<string | null>(),
  getMetadata: request('video-storage:get-metadata', ofTurn, record()).answers<VideoMetadata | null>(),
  deleteSession: request('video-storage:delete-session', ofSession, record()).answers<void>(),
};

const sessionAndFile: Check = ([payload], channel) =>
  isRecord(payload) && isText(payload.sessionId) && isRecord(payload.file)
    ? undefined
    : `${channel} requires sessionId and file`;

const storedFile = (storedPath: string) => [storedPath] as const;
const reference = (storedPath: string, ref: string) => [{ storedPath, ref }] as const;

// A stored path is an absolute path inside the store, an attachment's id, or a file name.
export const attachments = {
  store: request(
    'attachments:store',
    (sessionId: string, file: AttachedFile) => [{ sessionId, file }],
    sessionAndFile,
  ).answers<AttachmentMeta>(),
  storeFromPath: request(
    'attachments:storeFromPath',
    (sessionId: string, filePath: string) => [{ sessionId, filePath }],
    textFields(['sessionId', 'filePath']),
  ).answers<AttachmentMeta>(),
  read: request('attachments:read', storedFile, text('storedPath')).answers<{
    content: string;
    sizeBytes: number;
  }>(),
  readBinary: request('attachments:readBinary', storedFile, text('storedPath')).answers<{
    data: Uint8Array;
    sizeBytes: number;
  }>(),
  getAbsolutePath: request('attachments:getAbsolutePath', storedFile, text('storedPath')).answers<string>(),
  /** Downloads a remote copy, unless it is here, and answers its path. */
  fetchRemoteCopy: request(
    'attachments:fetchRemoteCopy',
    (url: string, fileName: string) => [{ url, fileName }],
    textFields(['url', 'fileName']),
  ).answers<string>(),
  /** Names something that uses the file, such as "chat" or "testPlan:<id>"; a used file is never deleted. */
  addRef: request('attachments:addRef', reference, textFields(['storedPath', 'ref'])).answers<void>(),
  removeRef: request('attachments:removeRef', reference, textFields(['storedPath', 'ref'])).answers<void>(),
  /**
   * Answers how many files went. For a chat that was archived or deleted `chatEnded` is true; otherwise the chat
   * still uses its files.
   */
  deleteUnreferenced: request(
    'attachments:deleteUnreferenced',
    (sessionId: string, chatEnded?: boolean) => [sessionId, chatEnded],
    text('sessionId'),
  ).answers<number>(),
};

const listOfPaths: Check = ([storedPaths], channel) =>
  Array.isArray(storedPaths) ? undefined : `${channel} requires storedPaths array`;

export const testAssetStorage = {
  getAbsolutePath: request('test-asset:get-absolute-path', storedFile, text('storedPath')).answers<string>(),
  deleteMultiple: request(
    'test-asset:delete-multiple',
    (storedPaths: string[]) => [storedPaths],
    listOfPaths,
  ).answers<void>(),
};

export const sampleFiles = {
  list: request('sample-files:list', nothing).answers<SampleFile[]>(),
};

export const fileRead = {
  read: request(
    'file-read:read',
    (path: string, range?: LineRange) => [{ ...range, path }],
    textFields(['path'], 'file-read:read missing path'),
  ).answers<LocalFileReadResult>(),
  readImage: request(
    'file-read:image',
    (path: string) => [{ path }],
    textFields(['path'], 'file-read:image missing path'),
  ).answers<LocalImageReadResult>(),
};
