// The addresses that a plan names: where a run begins, and where a check wants it to be.
import type { PlanStep, SessionConfig, TestPlanRecord } from '@zorvanta/shared-types';
import { escapeForPattern } from '../accounts/testingEmailPolicy.ts';
import { classifyHost } from '../errors/preflightErrors.ts';
import { readOutline } from '../reading/outline.ts';
import { extractUrlLiterals, normalizeProductHost, parseUrlLiteral } from '../reading/urls.ts';
import {
  ensureUrlProtocol,
  isValidDiscoveryUrl,
  stripUrlTrailingPunctuation,
  withoutSignIns,
} from '../scope/navigationScope.ts';
import { mapTexts } from '../sinks/hiding.ts';
import { isFileName } from './uploadFiles.ts';

// ---- Where a run begins

/**
 * Where a run opens its browser; nothing when it stays with what the session holds, be it an address or none. Of the steps
 * only the first one counts, and only where it opens the app: all other addresses are for the agent to open, or to type.
 */
export function resolveSavedPlanInitialUrl(
  sessionUrl: string | undefined,
  { config, steps }: Pick<TestPlanRecord, 'steps' | 'config'>,
): string | undefined {
  const { type, text = '' } = steps.find(({ authRole }) => authRole !== 'probe') ?? {};
  const [opened = /\s/.test(text.trim()) ? '' : text] = [OPENED, ...ADDRESS_ALONE].flatMap(
    form => form.exec(text)?.[1] ?? [],
  );
  const address = addressIn(config?.initialUrl) ?? addressIn(type === 'verify' ? undefined : opened);
  const own = URL.parse(sessionUrl ?? '');
  // Plans are shared, and name nobody's password. The user's own address may hold the one that opens the site.
  return address && own?.username && URL.parse(address)?.host === own.host ? undefined : address;
}

function addressIn(text = ''): string | undefined {
  const word = stripUrlTrailingPunctuation(text.trim());
  const address = ensureUrlProtocol(word);
  const url = URL.parse(address);
  if (!url?.hostname || url.username || url.password || classifyHost(url.hostname) === 'unspecified') {
    return undefined;
  }
  // "Open Settings.Then wait"
  const isSentence = /^[^:/?#]*\.\p{Lu}/u.test(word);
  const isHost =
    !isFileName(word) && !isSentence && isValidDiscoveryUrl(address, { allowLocalFileUrls: false });
  return /^https?:/i.test(word) || isHost ? address : undefined;
}

const OPENING = [
  'open|visit|launch|browse to|go to|navigate to|start (?:at|on|from|with)|(?:log|sign) in',
  'öffnen?|rufe?|besuche?n?|gehe? (?:zu|auf)|ouvr(?:e|ir|ez)|visite[rz]?|va sur|aller sur|allez sur|abr(?:e|ir)|visita|ve a|ir a',
  'открой(?:те)?|перейди(?:те)? на|зайди(?:те)? на',
].join('|');
const HOST =
  '(?:localhost|\\d{1,3}(?:\\.\\d{1,3}){3}|(?:[\\p{L}\\d-]+\\.)+\\p{L}{2,})(?::\\d+)?(?:[/?#][^\\s"\'<>]*)?';
/**
 * What is opened stands right behind the verb or is introduced as a place. Any other word with a full stop may be a user's
 * name, a file or an abbreviation: "Open the shop and sign in as anna.miller".
 */
const OPENED = new RegExp(
  `^\\s*(?:${OPENING})(?:\\s+(?!(?:and|then|und|et|y|и)\\s)[\\p{L}'’-]+){0,6}?(?<=${OPENING}|\\s(?:at|on|through|the|app|site|website|page|link|url|address|auf|unter|die|der|seite|sur|à|en|página|сайт|на))[:\\s]+["'\`“„«(<*]*(https?://[^\\s"'<>]+|${HOST}(?![\\p{L}\\d@]))`,
  'iu',
);

/** "Otwórz https://kite.com", "https://kite.com を開く": in any language, a step with little else opens it. */
const ADDRESS_ALONE = [
  /^[^"'“„«:\n]{0,40}?(https?:\/\/[^\s"'<>]+)\s*$/iu,
  /^\s*(https?:\/\/[!-~]+)[^"'“„«:\n]{1,16}$/iu,
];

/**
 * A plan that names no address runs where its project is. One that was made on staging would work on production, for a
 * word that its author has left out.
 */
export function withPlace(
  steps: PlanStep[],
  { initialUrl = '', replacedUrl, platform }: SessionConfig,
): PlanStep[] {
  const isElsewhere = replacedUrl && URL.parse(replacedUrl)?.host !== URL.parse(initialUrl)?.host;
  if (!isElsewhere || platform === 'mobile' || steps.length === 0) return steps;
  if (resolveSavedPlanInitialUrl(undefined, { steps })) return steps;
  return [{ type: 'action', text: `Open ${withoutSignIns(initialUrl)}` }, ...steps];
}

/**
 * The same for the same app in another place. E-mail addresses stay, and what was learned in the former one is of there. In
 * a check, a bare "kite.com" is what the app calls itself everywhere.
 */
export function movedTo<Value>(value: Value, from: URL, to: URL): Value {
  const host = `${escapeForPattern(from.host)}(?![\\w-]|\\.\\w|:\\d)`;
  const move = (address: RegExp) => (text: string) =>
    text.replace(address, (_, scheme?: string) => (scheme ? `${to.protocol}//` : '') + to.host);
  const inText = move(new RegExp(`(?<![\\w@.-])(https?://)?${host}`, 'gi'));
  const inCheck = move(new RegExp(`(https?://)${host}|(?<![\\w@./-])${host}(?=/)`, 'gi'));
  return mapTexts(mapTexts(value, inCheck, ['envKey']), inText, ['envKey', 'criteria']);
}

/** Equal for all addresses of one environment: values that were learned in another one say nothing here. */
export function normalizeEnvKey(address: string | undefined): string {
  return address ? normalizeProductHost(parseUrlLiteral(address)?.hostname || address) : '';
}

/** Where the browser is, and all that its page names or links to. */
export const addressesOn = ({ url, outline }: { url: string; outline: string }): string[] => [
  url,
  ...readOutline(outline).flatMap(({ text, url: link }) => [
    ...extractUrlLiterals(text),
    ...(link ? [URL.parse(link, url)?.href ?? link] : []),
  ]),
];
