import type { CDPSession, Frame, Page } from 'playwright-core';
import { withLimit } from '../limits.ts';

const ANSWER_LIMIT_MS = 500;

/** A frame without a process of its own has no connection of its own either. */
const connections = new WeakMap<Page | Frame, Promise<CDPSession | undefined>>();

function connect(frame: Page | Frame): Promise<CDPSession | undefined> {
  const page = 'page' in frame ? frame.page() : frame;
  const connection =
    connections.get(frame) ??
    page
      .context()
      .newCDPSession(frame)
      .catch(() => undefined);
  connections.set(frame, connection);
  return connection;
}

/**
 * Whether the page listens for clicks on the aimed element itself. No script can find that out, only the developer
 * tools can. Null where they cannot look.
 */
export async function hasClickListener(frame: Page | Frame): Promise<boolean | null> {
  const look = async () => {
    const answer = await (await connect(frame))?.send('Runtime.evaluate', {
      expression: 'Boolean(getEventListeners(zorvantaPageTools.aimedSubject()).click)',
      includeCommandLineAPI: true,
      returnByValue: true,
    });
    return typeof answer?.result.value === 'boolean' ? answer.result.value : null;
  };
  return withLimit('look for a click listener', ANSWER_LIMIT_MS, look()).catch(() => {
    connections.delete(frame);
    return null;
  });
}
