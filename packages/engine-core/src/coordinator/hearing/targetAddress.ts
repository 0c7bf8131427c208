// Which address in a message is the app that the user wants tested. Most others only belong to the story.
import { type ChatSession, isGenericTargetHost, isRecord, type SessionConfig } from '@zorvanta/shared-types';
import type { TestedPlace } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { addressesIn, portsIn } from '../../scope/addressesInText.ts';
import { appAt } from '../../scope/navigationBoundary.ts';
import { withoutForbiddenPlaces } from '../../scope/userPlaces.ts';
import { keepTestedPlaces, keepWait } from '../chat/unfinishedWork.ts';
import type { LeadAgent } from '../lead.ts';
import { findOpenQuestion } from './openQuestion.ts';

export interface NamedAddresses {
  /** The one that takes the place of an address that nobody could reach: the user was asked for nothing else. */
  target?: string;
  /** Only the sense of the message tells whether the user wants to test at one of them. */
  others: string[];
}

export function readAddresses(
  { baseDeps, chat, turn }: Pick<LeadAgent, 'baseDeps' | 'chat' | 'turn'>,
  { config: { initialUrl, platform }, pauseState, unfinishedWork }: ChatSession,
  text: string,
): NamedAddresses {
  // A child waits for a link, a code or a value, and gets it from the reply.
  const isAwaited = !pauseState && (chat.wait ?? (isRecord(unfinishedWork) && unfinishedWork.wait));
  // An app on a phone has no address, and what the title of an issue names is part of the defect.
  if (isAwaited || platform === 'mobile' || text.startsWith('[retest:')) return { others: [] };

  const file = text.trim().startsWith('file:') && baseDeps.computerUseService?.allowsLocalFileUrls?.();
  const wanted = withoutForbiddenPlaces(text);
  const named = file ? [text.trim()] : [...new Set([...addressesIn(wanted), ...portsIn(wanted, initialUrl)])];
  if (pauseState?.reason === 'awaiting_url_correction' && named.length === 1 && /^\S+$/.test(text.trim())) {
    return { target: named[0], others: [] };
  }
  const app = appOf(initialUrl);
  // The reply to a question may be anything that the agent wanted to know. Another page of the app is no other app.
  const isReply = !pauseState && findOpenQuestion(turn.messages) !== undefined;
  const others = named.filter(url => url !== app && !(isReply && isSameSite(url, app)));
  // Who has an app of their own has others only in the story: "like on google.com"
  return { others: app ? others.filter(url => !isGenericTargetHost(url).matched) : others };
}

/** The user's own one, where there is one yet. */
const appOf = (initialUrl: string | undefined): string | undefined =>
  initialUrl && initialUrl !== 'about:blank' && !isGenericTargetHost(initialUrl).matched
    ? initialUrl
    : undefined;

export function isSameSite(one: string | undefined, other: string | undefined): boolean {
  const [host, otherHost] = [one ?? '', other ?? ''].map(url => URL.parse(url)?.host.replace(/^www\./, ''));
  return host !== undefined && host === otherHost;
}

// ---- The change itself

/** For the rest of the chat, whether it can be stored or not. The given session is changed, too. */
export async function changeTarget(
  runtime: LeadAgent,
  session: ChatSession,
  address: string | undefined,
  { isCorrection, isNewProduct = false }: { isCorrection: boolean; isNewProduct?: boolean },
): Promise<void> {
  const { config } = session;
  const isNew = address !== undefined && address !== config.initialUrl;
  // An agent that waits does so in the app at the old address.
  if (runtime.chat.wait && isNew) await keepWait(runtime, undefined);
  if (isNew) {
    const { replacedUrl = config.initialUrl } = config;
    session.config = { ...config, initialUrl: address, replacedUrl };
    await leaveApp(runtime, config, address, isNewProduct);
  }
  const { id, projectId, pauseState } = session;
  const { chatRepo, projectsRepo } = runtime.baseDeps;
  try {
    await chatRepo.updateSessionFields(id, { config: session.config, pauseState });
    if (isCorrection && address) await projectsRepo?.updateDefaultUrl?.(projectId, address);
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'failed to persist updated initialUrl', details);
  }
}

/** What agents have seen there says nothing of the new one. */
async function leaveApp(
  runtime: LeadAgent,
  { initialUrl = '' }: SessionConfig,
  address: string,
  isNewProduct: boolean,
): Promise<void> {
  const { chat } = runtime;
  if (appAt(initialUrl) === appAt(address)) return;
  chat.observedUrls.clear();
  const known = chat.unfinished?.testedPlaces ?? [];
  const left = placeOf(known, initialUrl) ?? { url: initialUrl, product: 0 };
  const products = new Set([left, ...known].map(place => place.product));
  // Whatever is no new product may be any of those before.
  const product = isNewProduct ? products.size : products.size === 1 ? left.product : undefined;
  const next = placeOf(known, address) ?? { url: address, product };
  const others = known.filter(({ url }) => ![appAt(left.url), appAt(address)].includes(appAt(url)));
  await keepTestedPlaces(runtime, [...others, left, next]);
}

const placeOf = (places: readonly TestedPlace[], address: string): TestedPlace | undefined =>
  places.find(({ url }) => appAt(url) === appAt(address));

/** Where this chat has tested before, the project's own address among it. */
export function leftPlaces(
  { chat }: Pick<LeadAgent, 'chat'>,
  { initialUrl = '', replacedUrl = '' }: SessionConfig,
): string[] {
  const left = [replacedUrl, ...(chat.unfinished?.testedPlaces ?? []).map(({ url }) => url)];
  const places = new Map(left.map(place => [appAt(place), place]));
  places.delete(appAt(initialUrl));
  places.delete('');
  return [...places.values()];
}

/** An app that has only moved to another port is still the same, and its defects are. */
export function isOfOtherProduct(
  { chat }: LeadAgent,
  { config: { initialUrl = '' } }: ChatSession,
  address: string,
): boolean {
  const { testedPlaces = [] } = chat.unfinished ?? {};
  const [place, own] = [address, initialUrl].map(url => placeOf(testedPlaces, url));
  return place?.product !== undefined && own?.product !== undefined && place.product !== own.product;
}
