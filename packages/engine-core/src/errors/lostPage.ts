// That a page hangs or has crashed is found out by the next action, although it is the doing of the one before.

export const describeHungPage = (seconds: number): string =>
  `The page had not answered for ${seconds} seconds, so it was closed.`;
export const describeCrash = (url: string): string => `The page ${url} crashed.`;

/** An app tells it with the very action. */
export const describeClosedApp = (app: string): string =>
  `The app "${app}" closed by itself, as when it crashes.`;

const CLOSED = /The app "[^"]*" closed by itself, as when it crashes\./;
export const closedAppIn = (note = ''): string | undefined => CLOSED.exec(note)?.[0];

const LOSS = /The page (?:had not answered for \S+ seconds, so it was closed|\S+ crashed)\./;

/** What the browser's notes on an action say of a page that was lost before it. */
export const lossIn = (note: unknown): string | undefined =>
  typeof note === 'string' ? LOSS.exec(note)?.[0] : undefined;
