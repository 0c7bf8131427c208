// That a page hangs or has crashed is mostly found out by the next action, although it is the doing of the one before.

export const describeHungPage = (seconds: number): string =>
  `The page had not answered for ${seconds} seconds, so it was closed.`;
export const describeCrash = (url: string): string => `The page ${url} crashed.`;
/** The error of an action that was carried out, and that the page has not survived. */
export const LOST_MEANWHILE =
  'The page was lost during this action and had to be opened again. The action may have taken effect all the same: look for that before you repeat it.';

/** An app tells it with the very action. */
export const describeClosedApp = (app: string): string =>
  `The app "${app}" closed by itself, as when it crashes.`;

/** Whoever finds the home screen after a tap would take it for a crash. Some apps have a button that closes them. */
export const APP_IS_GONE =
  'The app is no longer open, but it has not crashed: it was closed, or the phone was lost for a moment. If what you did should not close it, open it again and repeat that.';

const CLOSED = /The app "[^"]*" closed by itself, as when it crashes\./;
export const closedAppIn = (note = ''): string | undefined => CLOSED.exec(note)?.[0];

const LOSS = /The page (?:had not answered for \S+ seconds, so it was closed|\S+ crashed)\./;

/** What the browser's notes on an action say of a page that was lost before it or by it. */
export const lossIn = (note: unknown): string | undefined =>
  typeof note === 'string' ? LOSS.exec(note)?.[0] : undefined;
