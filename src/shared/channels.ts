// The one contract between the application's page and its host. Every channel is a row in a file of the folder
// "channels"; what the page sees and what the host must supply both follow from the rows.
import { auth, secrets, sync } from './channels/account.ts';
import { app, system, windowControls } from './channels/app.ts';
import { computerUse, extension, screencast } from './channels/browser.ts';
import { device, mobileMcp } from './channels/mobile.ts';
import { type EventRow, notice, type RequestRow } from './channels/rows.ts';
import { analytics, type downloadError, llm, updater } from './channels/services.ts';
import {
  attachments,
  fileRead,
  imageStorage,
  sampleFiles,
  testAssetStorage,
  video,
  videoStorage,
} from './channels/storage.ts';

/** The members of the bridge object that reach the host, each with its channels. */
export const api = {
  windowControls,
  system,
  app,
  auth,
  secrets,
  sync,
  llm,
  computerUse,
  screencast,
  extension,
  imageStorage,
  video,
  videoStorage,
  attachments,
  testAssetStorage,
  sampleFiles,
  fileRead,
  device,
  mobileMcp,
  analytics,
  updater,
};

/** "error" and "warn" choose the host's output stream; any other level goes to the standard log. */
export type LogLevel = 'debug' | 'info' | 'log' | 'warn' | 'error';

export const logNotice = notice('log').carries<[level: LogLevel, ...values: unknown[]]>();

type Api = typeof api;
export type ApiMember = keyof Api;
type RowOf<Member extends ApiMember> = Api[Member][keyof Api[Member]];
type Row = { [Member in ApiMember]: RowOf<Member> }[ApiMember];

// ---- What the page sees

type Method<R> =
  R extends RequestRow<string, infer Parameters, readonly unknown[], infer Answer>
    ? (...parameters: [...Parameters, signal?: AbortSignal]) => Promise<Answer>
    : R extends EventRow<string, infer Payload>
      ? (callback: (payload: Payload) => void) => () => void
      : never;

/** Members that need no channel; whoever installs the bridge supplies them. */
export interface LocalMembers {
  /** The path of a file that the user dropped or picked. */
  getPathForFile(file: File): Promise<string>;
  /** The operating system as Node names it: "linux", "darwin", "win32". */
  platform: string;
}

/**
 * What the page finds as `window.desktopAPI`; a page without it runs as the web build. Whoever no longer waits for an
 * answer says so by the signal, and the host ends the work.
 */
export type DesktopAPI = {
  [Member in ApiMember]: { [Name in keyof Api[Member]]: Method<Api[Member][Name]> };
} & {
  log(...entry: typeof logNotice.parameters): void;
  getPathForFile: LocalMembers['getPathForFile'];
  windowControls: { readonly platform: string };
  computerUse: {
    /** The testing browser runs on the user's own machine, so addresses of local files make sense to it. */
    allowsLocalFileUrls(): boolean;
  };
};

// ---- What the host supplies

type HandlersOf<R> = {
  [Each in Extract<R, RequestRow> as Each['channel']]: (
    ...wire: [...ReturnType<Each['pack']>, signal?: AbortSignal]
  ) => Each['answer'] | Promise<Each['answer']>;
};

/** The handlers behind one member of the bridge object. */
export type MemberHandlers<Member extends ApiMember> = HandlersOf<RowOf<Member>>;

/** All of them: one handler a channel. */
export type Handlers = HandlersOf<Row> & { log(...entry: typeof logNotice.parameters): void };

/** What each event carries. */
export type EventPayloads = {
  [Each in Extract<Row | typeof downloadError, EventRow> as Each['channel']]: Each['payload'];
};
