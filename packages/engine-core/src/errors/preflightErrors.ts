// Why a start address was refused before the browser opened it.
import { messageBehindName } from './errorText.ts';

/** Hosts that only a part of the network can reach. */
export type PrivateHostClass =
  | 'rfc1918'
  | 'loopback'
  | 'link_local'
  | 'unspecified'
  | 'localhost'
  | 'mdns_local'
  | 'ipv6_ula'
  | 'ipv6_link_local';

export type PreflightReason =
  | PrivateHostClass
  | 'invalid_url'
  | 'invalid_protocol'
  | 'invalid_host'
  | 'dns_failed'
  | 'dns_resolves_private'
  | 'tcp_unreachable';

/**
 * With ok fixed to false, a union with a successful result can be narrowed on that field.
 * PreflightError takes the same fields without it.
 */
export interface PreflightFailure {
  ok: false;
  reason: PreflightReason;
  message: string;
  /** An address that would work, such as the one with https. */
  suggestedUrl?: string;
  /** What the check looked at: host, resolved address, port, the layer that failed. */
  detail?: Record<string, unknown>;
}

export class PreflightError extends Error {
  /**
   * More than a label: it stands before the message when the error becomes text, and
   * recoverPreflightError needs it there, or in the name field of a record, once the class is
   * lost.
   */
  override readonly name = 'PreflightError';
  readonly reason: PreflightReason;
  readonly suggestedUrl?: string;
  readonly detail?: Record<string, unknown>;

  constructor(failure: Omit<PreflightFailure, 'ok'>) {
    super(failure.message);
    this.reason = failure.reason;
    this.suggestedUrl = failure.suggestedUrl;
    this.detail = failure.detail;
  }
}

/**
 * The Record type demands a text for each reason. A changed wording must still contain, in lower
 * case, its part from PREFLIGHT_MESSAGE_SIGNATURES, or the reason cannot be recovered from text
 * alone.
 */
const MESSAGES: Record<PreflightReason, string> = {
  invalid_url: "Couldn't parse this URL.",
  invalid_protocol: 'Only http:// and https:// URLs are supported.',
  invalid_host: "<host> doesn't look like a valid hostname.",
  rfc1918:
    '<host> is a private network address (RFC1918) — not routable from our cloud. Try the desktop app or Chrome extension to test from your own network.',
  loopback:
    '<host> is a loopback address — points back at our cloud agent, not your machine. Try the desktop app to reach a local server.',
  link_local:
    '<host> is a link-local address — only reachable on the same LAN. Try the desktop app or Chrome extension.',
  unspecified: '<host> is an unspecified address (0.0.0.0 / ::) — not a real target.',
  localhost:
    "<host> resolves to your local machine. From our cloud, that's our own server, not yours. Try the desktop app to test localhost.",
  mdns_local:
    '<host> uses a local-only hostname or TLD (.local / .internal / .lan) — only reachable on the same LAN. Try the desktop app or Chrome extension.',
  ipv6_ula: '<host> is a private IPv6 address (fc00::/7) — not routable from our cloud.',
  ipv6_link_local:
    '<host> is a link-local address — only reachable on the same LAN. Try the desktop app or Chrome extension.',
  dns_failed: 'DNS could not resolve <host>. Check the URL is spelled correctly and the domain exists.',
  dns_resolves_private:
    '<host> resolves to a private/loopback IP — not reachable from our cloud. Try the desktop app or Chrome extension.',
  tcp_unreachable:
    "Couldn't open a connection to <host> from our cloud region. The server may be down, or the target may block or not route traffic from our cloud egress. Try the desktop app or CLI to test from your own network.",
};
/**
 * Recovered as invalid_protocol through the part 'file url', since it lacks the sentence of the
 * general message for that reason.
 */
const LOCAL_FILE_MESSAGE =
  "Local file URLs (file://) can't be opened from our cloud browser — it has no access to your computer's filesystem. Switch to the desktop app's local execution to open a local file, or serve the folder over a local http:// server and use that URL.";

/**
 * Object.keys gives plain strings, hence the cast; it holds because MESSAGES must have exactly the
 * reasons as its keys.
 */
export const KNOWN_PREFLIGHT_REASONS = Object.keys(MESSAGES) as readonly PreflightReason[];

/** Parts of the messages, lower case, by which a reason is known again after the way between the processes. */
export const PREFLIGHT_MESSAGE_SIGNATURES: readonly (readonly [part: string, reason: PreflightReason])[] = [
  ['file url', 'invalid_protocol'],
  ['file://', 'invalid_protocol'],
  ['only http:// and https://', 'invalid_protocol'],
  ['private network address (rfc1918)', 'rfc1918'],
  ['is a loopback address', 'loopback'],
  ['is a link-local address', 'link_local'],
  ['is an unspecified address', 'unspecified'],
  ['resolves to your local machine', 'localhost'],
  ['local-only hostname or tld', 'mdns_local'],
  ['private ipv6 address (fc00::/7)', 'ipv6_ula'],
  ['dns could not resolve', 'dns_failed'],
  ['resolves to a private/loopback ip', 'dns_resolves_private'],
  ["couldn't open a connection to", 'tcp_unreachable'],
  ["isn't responding on http", 'tcp_unreachable'],
  ["doesn't look like a valid hostname", 'invalid_host'],
  ["couldn't parse this url", 'invalid_url'],
];

export function isPreflightReason(value: unknown): value is PreflightReason {
  return KNOWN_PREFLIGHT_REASONS.some(reason => reason === value);
}

/**
 * The protocol is compared with its colon, as URL.protocol gives it, and matters only for
 * invalid_protocol.
 */
export function reasonToMessage(reason: PreflightReason, host: string, protocol?: string): string {
  if (reason === 'invalid_protocol' && protocol === 'file:') return LOCAL_FILE_MESSAGE;
  // The replacement is a function so that a "$&" or "$1" in the host is put in literally instead
  // of being read as a pattern. Only the first <host> is replaced, so a message may hold no more
  // than one.
  return MESSAGES[reason].replace('<host>', () => host);
}

/**
 * Gives back whatever string the record has as its reason, known or not; a caller that needs a
 * PreflightReason must still ask isPreflightReason.
 */
export function extractPreflightReason(error: unknown): string | undefined {
  // Null and undefined become an empty object, because destructuring them would throw.
  const { name, reason } = (error ?? {}) as { name?: unknown; reason?: unknown };
  return name === 'PreflightError' && typeof reason === 'string' ? reason : undefined;
}

/** The typed error that something thrown stands for, whether it came as a record or as text. */
export function recoverPreflightError(error: unknown): PreflightError | undefined {
  // The same object goes back, so its stack and details stay as they were.
  if (error instanceof PreflightError) return error;

  const knownReason = extractPreflightReason(error);
  // A record with an unknown reason does not end the search: its text gets a chance below.
  if (isPreflightReason(knownReason)) {
    const { message, suggestedUrl, detail } = error as Record<string, unknown>;
    // The fields of a record have unchecked types, so each one is tested. One of the wrong type is
    // dropped, and a missing message is made from the reason, without a host name.
    return new PreflightError({
      reason: knownReason,
      message: typeof message === 'string' ? message : reasonToMessage(knownReason, ''),
      suggestedUrl: typeof suggestedUrl === 'string' ? suggestedUrl : undefined,
      detail: typeof detail === 'object' && detail ? (detail as Record<string, unknown>) : undefined,
    });
  }

  const message = messageBehindName(error, 'PreflightError');
  const lowerCase = message?.toLowerCase() ?? '';
  // The first entry that matches wins, so order counts if a new part can occur in the text of
  // another reason. Both link-local reasons have the same text and come back as 'link_local'.
  const signature = PREFLIGHT_MESSAGE_SIGNATURES.find(([part]) => lowerCase.includes(part));
  // Text that carries the name but matches no signature gives undefined rather than a guessed
  // reason.
  return message && signature ? new PreflightError({ reason: signature[1], message }) : undefined;
}

/** Why a host cannot be reached from everywhere; nothing for a public one. Takes IPv6 with and without brackets. */
export function classifyHost(host: string): PrivateHostClass | undefined {
  // The order of the checks matters. 'localhost' and '::1' have no dot, so the rule for single
  // words would call both 'mdns_local' if it came before theirs.
  const name = host.toLowerCase();
  if (name === 'localhost' || name.endsWith('.localhost')) return 'localhost';
  if (/\.(?:local|internal|lan)$/.test(name)) return 'mdns_local';
  // Any colon sends the host to the IPv6 rules, so a port must be cut off before the call.
  // "[fd12:3456::1]" loses its brackets and becomes "fd12:3456::1".
  if (name.includes(':')) return classifyIpv6(name.replace(/^\[|\]$/g, ''));
  // A single word, such as the name of a machine in the office.
  if (!name.includes('.')) return 'mdns_local';
  return classifyIpv4(name);
}

/**
 * Compares text, not numbers: it expects lower case, no brackets and the short form, in which
 * loopback is "::1".
 */
function classifyIpv6(address: string): PrivateHostClass | undefined {
  if (address === '::1') return 'loopback';
  if (address === '::') return 'unspecified';
  if (address.startsWith('fe80:')) return 'ipv6_link_local';
  // The range fc00::/7 fixes the first seven bits, which leaves fc and fd as the first byte:
  // "fd12:" matches, "2606:" does not.
  return /^f[cd][0-9a-f]{2}:/.test(address) ? 'ipv6_ula' : undefined;
}

function classifyIpv4(address: string): PrivateHostClass | undefined {
  // Ordinary domain names end here as public. Without this check "10.example.test" would pass for
  // a private address because its first part is 10.
  if (!/^\d{1,3}(?:\.\d{1,3}){3}$/.test(address)) return undefined;
  // The pattern above guarantees four numbers, so the defaults only satisfy the type checker.
  const [first = 0, second = 0] = address.split('.').map(Number);
  if (first === 0) return 'unspecified';
  if (first === 127) return 'loopback';
  if (first === 169 && second === 254) return 'link_local';
  const isPrivate =
    first === 10 || (first === 192 && second === 168) || (first === 172 && second >= 16 && second <= 31);
  return isPrivate ? 'rfc1918' : undefined;
}
