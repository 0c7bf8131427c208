// The addresses that a plan names: where a run begins, and where a check wants it to be.
import { isStrict, type PlanCriterion, type PlanStep, type TestPlanRecord } from '@zorvanta/shared-types';
import { classifyHost } from '../errors/preflightErrors.ts';
import { checkTextHasNegation } from '../reading/absence.ts';
import { matcherOf } from '../reading/negators.ts';
import { readOutline } from '../reading/outline.ts';
import { canonicalUrl, extractUrlLiterals, normalizeProductHost, parseUrlLiteral } from '../reading/urls.ts';
import {
  ensureUrlProtocol,
  isValidDiscoveryUrl,
  stripUrlTrailingPunctuation,
} from '../scope/navigationScope.ts';
import { extractFirstUrl } from '../tools/browserTools.ts';
import { isFileName } from './uploadFiles.ts';

// ---- Where a run begins

export interface PlanTarget {
  source: 'config' | 'setup-step' | 'other-step';
  url: string;
}

/** Where a run opens its browser; nothing when it stays with what the session holds, be it an address or none. */
export function resolveSavedPlanInitialUrl(
  sessionUrl: string | undefined,
  { config, steps }: Pick<TestPlanRecord, 'steps' | 'config'>,
): PlanTarget | undefined {
  const firstIn = (type: PlanStep['type'], read: (text: string) => string | undefined) =>
    steps.flatMap(step => (step.type === type && read(step.text)) || []).at(0);
  const candidates: [PlanTarget['source'], string | undefined][] = [
    ['config', addressIn(config?.initialUrl)],
    ['setup-step', firstIn('setup', text => addressIn(text) ?? openedHostIn(text))],
    ['config', addressIn(sessionUrl)],
  ];
  for (const [source, url] of candidates) if (url) return { source, url };
  if (opensByItself(sessionUrl)) return undefined;
  const url = firstIn('action', text => (OPENS.test(text) ? writtenAddressIn(text) : undefined));
  return url ? { source: 'other-step', url } : undefined;
}

/** A file on this machine, or an address with its password: no plan may name them, but the user's own session does. */
const opensByItself = (sessionUrl = ''): boolean => /^(?:file|https?):/i.test(sessionUrl.trim());

/** With its protocol, or a text that is nothing but an address. */
function addressIn(text = ''): string | undefined {
  return writtenAddressIn(text) ?? (/\s/.test(text.trim()) ? undefined : hostAddress(text));
}

function writtenAddressIn(text: string): string | undefined {
  const address = extractFirstUrl(text);
  return address && isOpenable(address) ? address : undefined;
}

function hostAddress(word: string): string | undefined {
  const bare = stripUrlTrailingPunctuation(word.trim());
  if (!bare || isFileName(bare)) return undefined;
  const address = ensureUrlProtocol(bare);
  return isValidDiscoveryUrl(address, { allowLocalFileUrls: false }) && isOpenable(address)
    ? address
    : undefined;
}

/** Plans are shared, and their addresses carry nobody's password. */
function isOpenable(address: string): boolean {
  const url = URL.parse(address);
  return !!url?.hostname && !url.username && !url.password && classifyHost(url.hostname) !== 'unspecified';
}

const OPENING =
  'open|visit|load|launch|browse to|go to|navigate to|start (?:at|on|from|with)|öffnen?|rufe?|besuche?n?|gehe? (?:zu|auf)|ouvr(?:e|ir|ez)|visite[rz]?|va sur|aller sur|allez sur|abr(?:e|ir)|visita|ve a|ir a|открой(?:те)?|перейди(?:те)? на|зайди(?:те)? на';
const OPENS = matcherOf(OPENING);
const HOST =
  '(?:localhost|\\d{1,3}(?:\\.\\d{1,3}){3}|(?:[\\p{L}\\d-]+\\.)+\\p{Ll}{2,})(?::\\d+)?(?:[/?#][^\\s"\'<>]*)?';
/**
 * What is opened stands right behind the verb or is introduced as a place. Any other word with a full stop may be a user's
 * name, a file or an abbreviation: "Open the shop and sign in as anna.miller".
 */
const OPENED_HOST = new RegExp(
  `(?<!\\p{L})(?:${OPENING})(?:\\s+(?!(?:and|then|und|et|y|и)\\s)[\\p{L}'’-]+){0,6}?(?<=${OPENING}|\\s(?:at|on|the|app|site|website|page|url|address|auf|unter|die|der|seite|sur|à|en|página|сайт|на))[:\\s]+["'\`“„«(<*]*(${HOST})(?![\\p{L}\\d@])`,
  'iu',
);

const openedHostIn = (text: string): string | undefined => {
  const host = OPENED_HOST.exec(text)?.[1];
  // "Open Settings.Then wait"
  return host && !/^[^:/?#]*\.\p{Lu}/u.test(host) ? hostAddress(host) : undefined;
};

/** Equal for all addresses of one environment: values that were learned in another one say nothing here. */
export function normalizeEnvKey(address: string | undefined): string {
  return address ? normalizeProductHost(parseUrlLiteral(address)?.hostname || address) : '';
}

// ---- Where a check wants to be

/** The one address that a strict check wants to see, when it pins nothing else. */
export function promoteCheckTextUrlPin(criterion: PlanCriterion | undefined): string | undefined {
  if (!criterion || !isStrict(criterion) || criterion.expectedValue?.trim()) return undefined;
  const [address, ...others] = extractUrlLiterals(criterion.check);
  return others.length > 0 || checkTextHasNegation(criterion.check) ? undefined : address;
}

/** Where the browser is, and all that its page names or links to. */
export const addressesOn = ({ url, outline }: { url: string; outline: string }): string[] => [
  url,
  ...readOutline(outline).flatMap(({ text, url: link }) => [
    ...extractUrlLiterals(text),
    ...(link ? [URL.parse(link, url)?.href ?? link] : []),
  ]),
];

export type HostFloor =
  | { kind: 'match'; pinnedHost: string }
  | { kind: 'host-mismatch'; pinnedHost: string; observedHost: string }
  | { kind: 'indeterminate' };

/** Compares the wanted address with those that the run itself saw, the browser's own one first. */
export function evaluateUrlHostFloor(wantedAddress: string, seenAddresses: readonly string[]): HostFloor {
  const wanted = parseUrlLiteral(wantedAddress);
  const seen = seenAddresses.flatMap(address => parseUrlLiteral(address) ?? []);
  if (!wanted || seen.length === 0) return { kind: 'indeterminate' };
  const pinnedHost = displayHost(wanted);
  if (seen.some(url => canonicalUrl(url) === canonicalUrl(wanted))) return { kind: 'match', pinnedHost };
  const isHostSeen = seen.some(
    ({ hostname }) => normalizeProductHost(hostname) === normalizeProductHost(wanted.hostname),
  );
  return isHostSeen
    ? { kind: 'indeterminate' }
    : { kind: 'host-mismatch', pinnedHost, observedHost: displayHost(seen[0]!) };
}

const displayHost = ({ hostname, port }: URL): string =>
  normalizeProductHost(hostname) + (port && `:${port}`);
