// What the host needs of the desktop around it. Only this folder knows that the window is a Chromium; another
// shell can take its place by giving the same.

/**
 * Answers one request or notice of the page. The message of a rejection is the text that the page receives. The signal
 * tells when nobody waits for the answer any more.
 */
export type AnswerPage = (channel: string, args: readonly unknown[], signal: AbortSignal) => Promise<unknown>;

export interface Shell {
  /** Opens the one window; resolves when its page has loaded. */
  openWindow(options: WindowOptions): Promise<ShellWindow>;
  /** Ends whatever the shell has started; safe at any time and more than once. */
  end(): Promise<void>;
}

export interface WindowOptions {
  /** The folder with the built page; `index.html` is its entry. */
  page: string;
  /** Script that runs in the page before the page's own scripts. */
  earlyScript: string;
  answer: AnswerPage;
  /** What the page may ask besides its host; absent in local-only use. */
  webService?: {
    origin: string;
    /** How this host sends requests. */
    fetch: typeof fetch;
  };
  /** Receives the web addresses that the page tried to go to: the window itself never leaves the application. */
  openOutside(url: string): void;
  /** The page is loaded anew or has left. */
  onPageGone?(): void;
}

export interface ShellWindow {
  /** Pushes one event to the page, in the order of the calls and before any later answer. */
  send(channel: string, payload?: unknown): void;
  /** Brings the window to the front, out of the minimised state too. */
  focus(): Promise<void>;
  /** The path of a file with one of these endings (".json"); nothing when the user cancels. */
  pickFile(endings: string[]): Promise<string | undefined>;
  /** Where to save a file; nothing when the user cancels. A file that was there is gone then. */
  chooseSavePath(suggestedName: string): Promise<string | undefined>;
  minimize(): Promise<void>;
  /** Restores the previous size when the window is maximised already. */
  toggleMaximize(): Promise<void>;
  close(): Promise<void>;
  /** Resolves once the window is gone, whoever closed it. */
  readonly closed: Promise<void>;
}

/** A failure that the user can mend; its message is meant for them and needs no stack trace. */
export class ShellError extends Error {
  override name = 'ShellError';
}

/** The user closed the window before its page was there. Nothing has gone wrong. */
export class WindowClosedError extends Error {
  override name = 'WindowClosedError';
}
