// Which address in a message is the app that the user wants tested. Most others only belong to the story.
import { type ChatSession, isGenericTargetHost, type SessionConfig } from '@zorvanta/shared-types';
import type { TestedPlace } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { movedTo } from '../../plans/planAddresses.ts';
import { isOfButton } from '../../runtime/userWords.ts';
import { addressesIn, portsIn } from '../../scope/addressesInText.ts';
import { appAt } from '../../scope/navigationBoundary.ts';
import { extractHttpUrls } from '../../scope/navigationScope.ts';
import { giveServerSignIn } from '../chat/serverSignIn.ts';
import { keepMove, keepTestedPlaces, keepWait } from '../chat/unfinishedWork.ts';
import type { LeadAgent } from '../lead.ts';
import { findOpenQuestion } from './openQuestion.ts';

export interface NamedAddresses {
  /** The one that takes the place of an address that nobody could reach: the user was asked for nothing else. */
  target?: string;
  /** Only the sense of the message tells whether the user wants to test at one of them. */
  others: string[];
}

export function readAddresses(
  { baseDeps, turn }: Pick<LeadAgent, 'baseDeps' | 'turn'>,
  { config: { initialUrl, platform }, pauseState }: ChatSession,
  text: string,
): NamedAddresses {
  // An app on a phone has no address, and what the title of an issue names is part of the defect.
  if (platform === 'mobile' || text.startsWith(RETEST)) return { others: [] };

  const file = text.trim().startsWith('file:') && baseDeps.computerUseService?.allowsLocalFileUrls?.();
  const question = findOpenQuestion(turn.messages);
  const [, port] = (ASKS_FOR_PLACE.test(question?.text ?? '') && MERE_PORT.exec(text)) || [];
  const wanted = port ? `port ${port}` : text;
  const named = file
    ? [text.trim()]
    : ends([...new Set([...addressesIn(wanted), ...portsIn(wanted, initialUrl)])]);
  if (pauseState?.reason === 'awaiting_url_correction' && named.length === 1 && /^\S+$/.test(text.trim())) {
    return { target: named[0], others: [] };
  }
  const app = appOf(initialUrl);
  // The reply to a question may be anything that the agent wanted to know. Another page of the app is no other app.
  const isReply = !pauseState && question !== undefined;
  const isApp = (url: string) => URL.parse(url)?.href === URL.parse(app ?? '')?.href;
  const others = named.filter(url => !isApp(url) && !(isReply && isSameSite(url, app)));
  // Who has an app of their own has others only in the story: "like on google.com"
  return { others: app ? others.filter(url => !isGenericTargetHost(url).matched) : others };
}

const RETEST = '[retest:';

const MOST_AT_END = 10;
/** Around a pasted log stands what the user wants. */
const ends = (urls: string[]): string[] =>
  urls.length <= 2 * MOST_AT_END ? urls : [...urls.slice(0, MOST_AT_END), ...urls.slice(-MOST_AT_END)];

/** "10115" may be where a parcel goes. */
const ASKS_FOR_PLACE = /(?<!\p{L})(?:ports?|urls?|localhost|puerto|порт)(?!\p{L})/iu;
/** "It's 3001" */
const MERE_PORT = /^[^\d\n]{0,12}(\d{4,5})(?!\d)[^\d\n]{0,12}$/;

/** The user's own one, where there is one yet. */
const appOf = (initialUrl: string | undefined): string | undefined =>
  initialUrl && initialUrl !== 'about:blank' && !isGenericTargetHost(initialUrl).matched
    ? initialUrl
    : undefined;

const siteOf = (url = ''): string => URL.parse(url)?.host.replace(/^www\./, '') ?? '';

export const isSameSite = (one: string | undefined, other: string | undefined): boolean =>
  siteOf(one) !== '' && siteOf(one) === siteOf(other);

// ---- The change itself

/** Which app is at the new address, as far as the message tells. */
export interface Origin {
  /** None that this chat was about before, in whatever place. */
  isNewProduct?: boolean;
  /** Where it was tested before. */
  movedFrom?: string;
}

/** For the rest of the chat, whether it can be stored or not. The given session is changed, too. */
export async function changeTarget(
  runtime: LeadAgent,
  session: ChatSession,
  address: string | undefined,
  { isCorrection, ...origin }: { isCorrection: boolean } & Origin,
): Promise<void> {
  const { config } = session;
  const isNew = address !== undefined && address !== config.initialUrl;
  // An agent that waits does so in the app at the old address.
  if (runtime.chat.wait && isNew) await keepWait(runtime, undefined);
  if (isNew) {
    const { replacedUrl = config.initialUrl } = config;
    session.config = { ...config, initialUrl: address, replacedUrl };
    await keepMove(runtime, config);
    await leaveApp(runtime, config, address, origin);
    await giveServerSignIn(runtime, session);
  }
  await keepConfig(runtime, session, isCorrection && isAtProjectsPlace(config) ? address : undefined);
}

/** Whoever corrects the port of their own machine leaves the project where it is. */
export const isAtProjectsPlace = ({ initialUrl, replacedUrl = 'about:blank' }: SessionConfig): boolean =>
  replacedUrl === 'about:blank' || isSameSite(replacedUrl, initialUrl);

/** Never fails. */
export async function keepConfig(
  runtime: LeadAgent,
  { id, projectId, config, pauseState }: ChatSession,
  defaultUrl?: string,
): Promise<void> {
  const { chatRepo, projectsRepo } = runtime.baseDeps;
  try {
    await chatRepo.updateSessionFields(id, { config, pauseState });
    if (defaultUrl) await projectsRepo?.updateDefaultUrl?.(projectId, defaultUrl);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'failed to persist updated initialUrl', details);
  }
}

/** People go back to it by its name alone: "now on production". */
async function leaveApp(
  runtime: LeadAgent,
  { initialUrl = '' }: SessionConfig,
  address: string,
  { isNewProduct, movedFrom = '' }: Origin,
): Promise<void> {
  const { chat } = runtime;
  if (isSameSite(initialUrl, address)) return;
  // What agents have seen there says nothing of the new one.
  chat.observedUrls.clear();
  const known = chat.unfinished?.testedPlaces ?? [];
  const left: TestedPlace = { product: 0, ...placeAt(known, initialUrl), url: initialUrl };
  const all = [left, ...known];
  const products = new Set(all.flatMap(({ product }) => product ?? []));
  const isBack = all.some(({ url }) => isSameSite(url, address));
  // Whatever is no new product may be any of those before.
  const before = placeAt(all, isBack ? address : movedFrom || address);
  const guess: Partial<TestedPlace> = products.size === 1 ? { ...left, isGuess: true } : {};
  const same = before?.product === undefined ? guess : before;
  const next = { ...(isNewProduct && !isBack ? { product: products.size } : same), url: address };
  const others = known.filter(({ url }) => !isSameSite(url, initialUrl) && !isSameSite(url, address));
  await keepTestedPlaces(runtime, [...others, left, next]);
}

/** Further places, which the user can call by their names from then on. */
export async function keepAlsoTested(
  runtime: LeadAgent,
  { config: { initialUrl = '' } }: ChatSession,
  places: readonly string[],
): Promise<void> {
  const known = runtime.chat.unfinished?.testedPlaces ?? [];
  const own: TestedPlace = { product: 0, ...placeAt(known, initialUrl), url: initialUrl };
  // They may as well be two apps, and nobody has left one for the other.
  const all = [own, ...places.map(url => ({ url }))];
  const added = all.filter(({ url }) => !known.some(place => isSameSite(place.url, url)));
  if (places.length > 0) await keepTestedPlaces(runtime, [...known, ...added]);
}

const placeAt = (places: readonly TestedPlace[], address: string): TestedPlace | undefined =>
  places.find(({ url }) => isSameSite(url, address)) ?? placeOf(places, address);

/** Any on the same domain. */
const placeOf = (places: readonly TestedPlace[], address: string): TestedPlace | undefined =>
  places.find(({ url }) => appAt(url) === appAt(address));

/** The chat has left it, and tests the same app elsewhere now. */
export function isFormerPlace(
  runtime: LeadAgent,
  { config }: Pick<ChatSession, 'config'>,
  address: string,
): boolean {
  const { testedPlaces = [] } = runtime.chat.unfinished ?? {};
  const [former, now] = [address, config.initialUrl].map(url =>
    testedPlaces.find(place => isSameSite(place.url, url)),
  );
  return (
    former !== undefined && former !== now && former.product !== undefined && former.product === now?.product
  );
}

/** The button for the areas that are left names them where they were found, and the user has gone on from there. */
export function inOwnPlace(runtime: LeadAgent, session: Pick<ChatSession, 'config'>, text: string): string {
  const own = URL.parse(session.config.initialUrl ?? '');
  if (!own || !isOfButton(text) || text.startsWith(RETEST)) return text;
  const former = extractHttpUrls(text).filter(url => isFormerPlace(runtime, session, url));
  return former.reduce((moved, url) => movedTo(moved, new URL(url), own), text);
}

/** "Not on production" names it as well. */
export const isForbidden = ({ chat }: Pick<LeadAgent, 'chat'>, address: string): boolean =>
  chat.unfinished?.forbiddenPlaces?.some(({ url }) => isSameSite(url, address)) === true;

/** Nobody knows yet where the user wants the tests to run. */
export const isPlaceOpen = (
  runtime: Pick<LeadAgent, 'chat'>,
  { config: { initialUrl = '' } }: Pick<ChatSession, 'config'>,
): boolean => runtime.chat.unfinished?.places !== undefined || isForbidden(runtime, initialUrl);

/** Where this chat has tested before, the project's own address among it. */
export function leftPlaces(
  { chat }: Pick<LeadAgent, 'chat'>,
  { initialUrl = '', replacedUrl = '' }: SessionConfig,
): string[] {
  const left = [replacedUrl, ...(chat.unfinished?.testedPlaces ?? []).map(({ url }) => url)];
  const places = new Map(left.map(place => [siteOf(place), place]));
  places.delete(siteOf(initialUrl));
  places.delete('');
  return [...places.values()];
}

/**
 * An app that has moved to another port or domain is still the same, and its defects are. Nothing where the chat does not
 * tell.
 */
export function areOfOneProduct(
  testedPlaces: readonly TestedPlace[],
  address: string,
  other: string,
): boolean | undefined {
  const [place, own] = [address, other].map(url => placeOf(testedPlaces, url));
  if (place?.product === undefined || own?.product === undefined) return undefined;
  if (place.product !== own.product) return false;
  return place.isGuess || own.isGuess ? undefined : true;
}
