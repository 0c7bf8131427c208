import { errorText } from './errorText.ts';
import type { PreflightReason } from './preflightErrors.ts';

/** The server asks for a name and a password before it shows any page, and has got none or others. */
export const SIGN_IN_CODE = 'ERR_INVALID_AUTH_CREDENTIALS';
/** Browsers open nothing at some ports, such as 6000, which belong to other services. */
export const REFUSED_PORT_CODE = 'ERR_UNSAFE_PORT';

/** Trying again does not help. */
export const PERMANENT_NETWORK_CODES: readonly string[] = [
  'ERR_NAME_NOT_RESOLVED',
  'ERR_NAME_RESOLUTION_FAILED',
  'ERR_ADDRESS_UNREACHABLE',
  'ERR_CONNECTION_REFUSED',
  'ERR_ICANN_NAME_COLLISION',
  SIGN_IN_CODE,
  REFUSED_PORT_CODE,
];
export const TRANSIENT_NETWORK_CODES: readonly string[] = [
  'ERR_CONNECTION_RESET',
  'ERR_CONNECTION_CLOSED',
  'ERR_TIMED_OUT',
  'ERR_NETWORK_CHANGED',
  'ERR_EMPTY_RESPONSE',
];

const DNS_CODES = ['ERR_NAME_NOT_RESOLVED', 'ERR_NAME_RESOLUTION_FAILED'];
const CERTIFICATE_CODE = /\bERR_CERT_[A-Z_]+/;
const NAVIGATION_TIMEOUT = /(?:page|frame)\.goto:\s+Timeout \d+ms exceeded/;

export interface ClassifiedBrowserError {
  errorClass: 'permanent_network' | 'transient_network' | 'other';
  /** Chromium's name of a network error, or "PLAYWRIGHT_NAVIGATION_TIMEOUT". */
  code?: string;
  /** With its port. */
  host?: string;
  raw: string;
}

/** How far the browser got on its way to the tested site. */
export type EngineReachability =
  | 'unreachable_dns'
  | 'unreachable_tls'
  | 'unreachable_connect'
  /** Nothing speaks for a lasting obstacle. */
  | 'unknown';

export function classifyBrowserError(error: unknown): ClassifiedBrowserError {
  const raw = errorText(error);
  const host = /https?:\/\/([^\s/"']+)/.exec(raw)?.[1];

  const permanentCode =
    PERMANENT_NETWORK_CODES.find(code => raw.includes(code)) ?? CERTIFICATE_CODE.exec(raw)?.[0];
  if (permanentCode) return { errorClass: 'permanent_network', code: permanentCode, host, raw };

  const transientCode = NAVIGATION_TIMEOUT.test(raw)
    ? 'PLAYWRIGHT_NAVIGATION_TIMEOUT'
    : TRANSIENT_NETWORK_CODES.find(code => raw.includes(code));
  if (transientCode) return { errorClass: 'transient_network', code: transientCode, host, raw };

  return { errorClass: 'other', raw };
}

export function browserErrorToEngineReachability(error: ClassifiedBrowserError): EngineReachability {
  // From another machine it would be the same.
  const isSameAnywhere = error.code === SIGN_IN_CODE || error.code === REFUSED_PORT_CODE;
  if (error.errorClass !== 'permanent_network' || isSameAnywhere) return 'unknown';
  if (DNS_CODES.includes(error.code ?? '')) return 'unreachable_dns';
  return error.code?.startsWith('ERR_CERT_') ? 'unreachable_tls' : 'unreachable_connect';
}

/** A refused start address as the network error that the browser would have met. */
export function classifyPreflightReason(reason: string, host?: string): ClassifiedBrowserError {
  const raw = `preflight:${reason}`;
  const code = NETWORK_CODE_OF_REASON[reason as PreflightReason];
  return code ? { errorClass: 'permanent_network', code, host, raw } : { errorClass: 'other', host, raw };
}

const NETWORK_CODE_OF_REASON: Partial<Record<PreflightReason, string>> = {
  dns_failed: 'ERR_NAME_NOT_RESOLVED',
  invalid_host: 'ERR_NAME_NOT_RESOLVED',
  mdns_local: 'ERR_NAME_NOT_RESOLVED',
  tcp_unreachable: 'ERR_ADDRESS_UNREACHABLE',
  dns_resolves_private: 'ERR_ADDRESS_UNREACHABLE',
  rfc1918: 'ERR_ADDRESS_UNREACHABLE',
  loopback: 'ERR_ADDRESS_UNREACHABLE',
  link_local: 'ERR_ADDRESS_UNREACHABLE',
  unspecified: 'ERR_ADDRESS_UNREACHABLE',
  localhost: 'ERR_ADDRESS_UNREACHABLE',
  ipv6_ula: 'ERR_ADDRESS_UNREACHABLE',
  ipv6_link_local: 'ERR_ADDRESS_UNREACHABLE',
};
