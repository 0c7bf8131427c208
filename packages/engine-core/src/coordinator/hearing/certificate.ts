/*
 * Finds the host at which a certificate error halted the browser, and keeps a host as accepted in
 * the session's configuration.
 */
import type { ChatSession, SessionPauseState } from '@zorvanta/shared-types';
import type { LeadAgent } from '../lead.ts';
import { keepConfig } from './targetAddress.ts';

/** The browser did not open the app for its certificate. */
export const refusedHost = (halted: SessionPauseState | undefined): string | undefined =>
  halted && 'host' in halted && halted.raw.includes('ERR_CERT_')
    ? URL.parse(`https://${halted.host}`)?.hostname
    : undefined;

export async function acceptCertificate(
  runtime: LeadAgent,
  session: ChatSession,
  host: string | undefined,
): Promise<void> {
  if (!host) return;
  // There is one such field, so a new host takes the place of the one before.
  session.config = { ...session.config, acceptedCertificateOf: host };
  await keepConfig(runtime, session);
}
