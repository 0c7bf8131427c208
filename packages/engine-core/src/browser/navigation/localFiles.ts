// Local pages are applications under test like any other, but from one of them every file of the machine is a link away.
import { withLimit } from '../limits.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { readAddress } from './address.ts';
import { refuseUnnamedPage } from './beyondApp.ts';

const LEAVE_LIMIT_MS = 2_000;

/** Why the agent must not see what is at this address, or nothing. */
export function refuseLocalFile(session: BrowserSession, url: string): string | undefined {
  const { config, host } = session;
  if (!/^file:/i.test(url)) return undefined;
  // The start page may be a whole folder.
  const isStart = url === readAddress(config.initialUrl).url;
  return (isStart ? undefined : host.refuseAddress(url)) ?? refuseUnnamedPage(session, url);
}

/** Local pages may go to a file by themselves, or show it in a frame. */
export async function closeRefusedFiles(session: BrowserSession): Promise<void> {
  for (const frame of session.page.frames()) {
    const refusal = refuseLocalFile(session, frame.url());
    if (!refusal) continue;
    await withLimit('leaving a file', LEAVE_LIMIT_MS, frame.goto('about:blank'));
    session.note(`The page opened a file that agents must not see, so it was closed again. ${refusal}.`);
  }
}
