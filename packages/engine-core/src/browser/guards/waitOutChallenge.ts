/*
 * Polls a page that shows the challenge of a bot protection until the challenge is gone or the
 * host's patience runs out. If it still stands then, an error ends the wait. Otherwise the site's
 * page gets time to come to rest and the session gets a note.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { CloudflareBlockError } from '../../errors/blockErrors.ts';
import type { Challenge } from '../../inPage/guards/challenge.ts';
import { comeToRest } from '../activity/atRest.ts';
import type { BrowserSession } from '../sessions/session.ts';
import { lookForSigns } from './lookForSigns.ts';

const PAUSE_MS = 250;
/** What the site's own page gets to draw itself. */
const PAGE_LIMIT_MS = 2000;

/** Throws when the site keeps the browser out. */
export async function waitOutChallenge(session: BrowserSession, first: Challenge): Promise<void> {
  const { page, host } = session;
  const end = performance.now() + host.patience.challenge;
  let challenge: Challenge | undefined = first;
  while (challenge && performance.now() < end) {
    await pause(PAUSE_MS);
    // A closed page has nothing left to judge, so this ends without an error or a note.
    if (page.isClosed()) return;
    // It reloads itself and works hard, so it cannot always answer.
    const signs = await lookForSigns(page);
    // No answer keeps the last known challenge, so a page that stays silent until the end counts
    // as blocked, not as cleared.
    if (signs) challenge = signs.challenge;
  }
  if (challenge) throw blockedBy(challenge, new URL(page.url()).host);

  await comeToRest(page, PAGE_LIMIT_MS / 10, PAGE_LIMIT_MS);
  session.note('A bot protection checked the browser first and then let it in. This page is the site’s own.');
}

function blockedBy({ protection, sign }: Challenge, host: string): CloudflareBlockError {
  const message =
    protection === 'Cloudflare'
      ? undefined
      : `${host} is behind ${protection} bot protection, which the test browser cannot pass. Allow it for the test environment.`;
  return new CloudflareBlockError({ host, signals: [sign], message });
}
