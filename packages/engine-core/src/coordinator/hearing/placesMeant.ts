// Where the user wants the tests to run. A model tells, out of a list of all places that a message may mean.
import type { ChatMessage } from '@zorvanta/shared-types';
import { escapeForPattern } from '../../accounts/testingEmailPolicy.ts';
import { around, clipped, plainWords } from '../../reading/words.ts';
import { addressesIn } from '../../scope/addressesInText.ts';
import { ensureUrlProtocol, stripUrlTrailingPunctuation } from '../../scope/navigationScope.ts';
import { cardsOf } from '../chat/cards.ts';
import { hasNonRootHttpPath } from '../project/webAddresses.ts';
import type { NotedPlaces } from './notedPlaces.ts';
import { isSameSite, type Origin } from './targetAddress.ts';

export interface PlaceRequest {
  text: string;
  /** The chat before it. */
  messages: readonly ChatMessage[];
  targetUrl: string | undefined;
  /** The app is where it is, and has a name in place of an address. */
  isOnPhone?: boolean;
  /** In the message, and not of the site that is tested. */
  otherAddresses: readonly string[];
  /** Of other apps that were tested in this chat before. */
  leftPlaces?: readonly string[];
  /** When the chat went on to where the app is tested now. */
  movedAt?: number | undefined;
  /** The project's own address, where the chat has left it. */
  projectUrl?: string;
  /** Where the same is to be tested until now. */
  alsoAt?: readonly string[];
  /** What the user has noted for the project, as long as the chat has no place of its own. */
  noted?: NotedPlaces;
  /** Where the user wanted nothing tested so far. */
  avoided?: readonly string[];
  /** Nobody knew before the message where the user wants the tests. */
  isPlaceOpen?: boolean;
  /** Texts that the user has attached, with their names. */
  files?: readonly string[];
}

export interface PlaceMeant {
  /** Where the tests are to run, if that is another address than until now. */
  testsAt?: string;
  movedFrom?: Origin['movedFrom'];
  /** Further places in which the user wants the same tested, or compared. */
  alsoAt?: readonly string[];
  /** The message means a place that has no address. */
  isPlaceUnclear?: boolean;
  /** Where the user wants nothing tested. */
  forbidden?: readonly string[];
}

// ---- The question

interface Place {
  url: string | undefined;
  /** How the user may speak of it. */
  about: string;
}

/** All that a message may mean, under the numbers that the model gives back. */
function placesOf(request: PlaceRequest): Place[] {
  const { targetUrl, otherAddresses, leftPlaces = [], projectUrl, noted, messages, files = [] } = request;
  const storyOf = (url: string) =>
    isSameSite(url, projectUrl) ? "the project's own address" : 'earlier in this chat';
  const known: Place[] = [
    // Who comes back to an app calls it by its name, and not by its address.
    ...leftPlaces.map(url => ({
      url,
      about: [storyOf(url), ...areasAt(messages, url), ...namedAs(messages, url)].join(', '),
    })),
    // A ticket or a test plan often says where. Most files do not, and leave the app where it is.
    ...addressesInFiles(files).map(url => ({ url, about: `in an attached file${besideIt(url, files)}` })),
    ...(noted?.addresses ?? []).map(url => ({ url, about: 'in a note of the user' })),
  ];
  const named = new Map(otherAddresses.map(url => [URL.parse(url)?.href, url]));
  const places: Place[] = [
    { url: targetUrl, about: ['the target product surface', ...saidSinceMove(request)].join(', ') },
    ...[...named.values()].map(url => ({ url, about: `in the message${besideIt(url, [request.text])}` })),
  ];
  for (const place of known) {
    const same = places.find(({ url }) => isSameSite(url, place.url));
    if (same) same.about += `, ${place.about}`;
    else places.push(place);
  }
  return places;
}

/** "On localhost:3000, that's our staging": from then on it is "staging". */
function namedAs(messages: readonly ChatMessage[], place: string): string[] {
  const { host = '' } = URL.parse(place) ?? {};
  // "staging.shop.test" and "anna@shop.test" say nothing of shop.test.
  const isNamedIn = (text: string) =>
    text.includes(host) && addressesIn(text).some(url => isSameSite(url, place));
  const text = messages.find(({ role, text = '' }) => role === 'user' && isNamedIn(text))?.text;
  return text ? [`of which the user wrote: ${quoted(text)}`] : [];
}

/** Of a long text the model reads no more than its beginning and its end. */
function besideIt(url: string, texts: readonly string[]): string {
  // "staging.shop.test" says nothing of shop.test.
  const name = new RegExp(`(?<![\\w.@-])${escapeForPattern(URL.parse(url)?.host ?? '')}`, 'i');
  const text = texts.find(each => name.test(each)) ?? '';
  const isRead = text.length <= MOST_READ_WHOLE;
  return isRead ? '' : `, where it says ${quoted(around(text, text.search(name), MOST_SAID))}`;
}
const MOST_READ_WHOLE = 1200;

const quoted = (text: string): string => `"${clipped(text.replace(/\s+/g, ' '), MOST_SAID)}"`;
const MOST_SAID = 150;

/** "What does it cost in production?" leads there, too. Whoever has tested elsewhere before may want to go on there. */
function saidSinceMove({ messages, movedAt = 0 }: PlaceRequest): string[] {
  const said = messages.filter(({ role }) => role === 'user');
  const since = said.filter(({ timestamp }) => timestamp >= movedAt).map(({ text = '' }) => quoted(text));
  if (since.length === said.length || since.length === 0) return [];
  const [first, ...later] = since;
  return [`${SINCE}: ${[first, ...later.slice(-MOST_LATER)].join(' ')}`];
}
const SINCE = 'where the app is tested since the user wrote';
const MOST_LATER = 2;

const addressesInFiles = (files: readonly string[]): string[] =>
  files
    .flatMap(addressesIn)
    .filter((url, index, all) => all.findIndex(each => isSameSite(each, url)) === index)
    .slice(0, MOST_IN_FILES);
const MOST_IN_FILES = 8;

function areasAt(messages: readonly ChatMessage[], place: string): string[] {
  const areas = cardsOf(messages, 'findings')
    .filter(({ data }) => data.places?.some(shown => isSameSite(`http://${shown}`, place)))
    .flatMap(({ data }) => data.tested_areas.map(({ name }) => name));
  return [...new Set(areas)].slice(-MOST_AREAS);
}
const MOST_AREAS = 6;

export function describePlaces(request: PlaceRequest): string {
  const { targetUrl, otherAddresses, alsoAt = [], noted, isPlaceOpen, isOnPhone } = request;
  if (isOnPhone) return '';
  const places = placesOf(request);
  const untilNow = places.flatMap(({ url = '' }, index) =>
    index === 0 || isAmong(alsoAt, url) ? `TEST_AT_${index}` : [],
  );
  return [
    ...places.flatMap(({ url, about }, index) => (url ? `TEST_AT_${index}: ${url} (${about})` : [])),
    ...(noted?.notes ?? []).map(text => `Note of the user: ${text}`),
    WHERE,
    targetUrl && !isPlaceOpen
      ? `If nothing tells where, it is ${untilNow.join(' and ')}. If ${UNKNOWN}, add ASK_WHERE instead.`
      : `If nothing tells where, or ${UNKNOWN}, add ASK_WHERE instead.`,
    ...(saidSinceMove(request).length > 0 ? [AFTER_LOOK] : []),
    ...(targetUrl && otherAddresses.length > 0 ? [WHICH_APP] : []),
  ].join('\n');
}

const WHERE = `Always add the TEST_AT token of the place where the user wants tests to run, now or later. Add several only if all of those places are to be tested, or compared with each other.
What is only to be typed in, linked to or read is no such place, nor is a ticket, a document, a file, a link that works only once or somebody else's site.
For a place that the message names, but so that it is not listed, because it is mistyped or written in words, add TEST_AT and its address, as in "TEST_AT http://localhost:3000".`;
const UNKNOWN =
  'a place is meant for which neither this list nor the message has an address, such as "our staging" or "my own machine", and the target product surface is not that place';
const AFTER_LOOK =
  'If the user has wanted no more than to know something from the target product surface since then ("what does it cost in production?"), and the message wants a real test without saying where, add ASK_WHERE as well: it may be meant for the place before. Whoever asked whether that surface is up or ready means tests there.';
const WHICH_APP =
  'For an address in the message, also tell which app is there, if anything says so: SAME_APP_AS_ with a number of this list, such as SAME_APP_AS_0, if it is that app on another port, machine or environment, or NEW_PRODUCT if it is none of these.';

/** Something speaks of a place. "Not on shop.test" names only the app's own. */
export const mayMeanPlace = (request: PlaceRequest): boolean =>
  request.isOnPhone !== true &&
  (placesOf(request).length > 1 ||
    request.isPlaceOpen === true ||
    (request.noted?.notes.length ?? 0) > 0 ||
    addressesIn(request.text).length > 0);

// ---- The answer

export function readPlace(answer: string, request: PlaceRequest): PlaceMeant {
  const { targetUrl } = request;
  if (request.isOnPhone) return {};
  const offered = placesOf(request);
  const placesBehind = (token: string): string[] =>
    [...answer.matchAll(new RegExp(`\\b${token}_(\\d+)`, 'g'))].flatMap(
      ([, number]) => offered[Number(number)]?.url || [],
    );
  const written = /\bTEST_AT\s+(\S+)/.exec(answer)?.[1];
  const said = [...placesBehind('TEST_AT'), ...(written ? placeWritten(request, written) : [])];
  // "Never open shop.test/admin" leaves the rest of the app, and every agent reads it.
  const isPage = (place: string) =>
    hasNonRootHttpPath(place) &&
    [targetUrl, ...said].some(other => other !== place && isSameSite(other, place));
  const forbidden = placesBehind('NOT_AT').filter(place => place === targetUrl || !isPage(place));
  // What contradicts itself tells neither.
  if (said.some(place => isAmong(forbidden, place))) return { isPlaceUnclear: true };
  const avoids = forbidden.length > 0 && { forbidden };
  if (/\bASK_WHERE\b/.test(answer) || (written && said.length === 0))
    return { isPlaceUnclear: true, ...avoids };

  // Whoever compares the app with another place does not leave it.
  const own = said.find(place => place === targetUrl) ?? said[0];
  const place = own ?? placeUnsaid(request, forbidden);
  if (!place) return { isPlaceUnclear: true, ...avoids };
  const [movedFrom] = placesBehind('SAME_APP_AS');
  return {
    ...avoids,
    ...(place !== targetUrl && { testsAt: place, ...(movedFrom && { movedFrom }) }),
    // Without a word of it they stay as they are.
    ...(own && { alsoAt: said.filter((each, index) => !isAmong([own, ...said.slice(0, index)], each)) }),
  };
}

/** Where nobody has told it, the app stays where it is only if the message names no other one. */
function placeUnsaid(
  { targetUrl, otherAddresses, avoided = [], isPlaceOpen }: PlaceRequest,
  forbidden: readonly string[],
): string | undefined {
  const isAllowed = (place: string) => !isAmong([...avoided, ...forbidden], place);
  const others = otherAddresses.filter(isAllowed);
  const places = [...(targetUrl && isAllowed(targetUrl) ? [targetUrl] : []), ...others];
  const isOneApp = places.every(place => place === places[0] || isSameSite(place, places[0]));
  return isOneApp && (!isPlaceOpen || others.length > 0) ? places[0] : undefined;
}

/** "http//beta dot shop dot test": a model knows what is meant. All parts of the name have to be the user's own. */
function placeWritten(request: PlaceRequest, written: string): string[] {
  const address = ensureUrlProtocol(stripUrlTrailingPunctuation(written));
  const listed = placesOf(request).find(({ url }) => isSameSite(url, address))?.url;
  if (listed) return [listed];
  const { text, targetUrl = '' } = request;
  const words = plainWords(text).split(' ');
  const { host = '', hostname, port = '' } = URL.parse(address) ?? {};
  // "Take 4810" leaves the machine as it is.
  const isSameMachine = hostname === URL.parse(targetUrl)?.hostname;
  const parts = plainWords(isSameMachine ? port : host).split(' ');
  return parts.every(part => part && words.includes(part)) ? [address] : [];
}

const isAmong = (places: readonly string[], place: string): boolean =>
  places.some(each => isSameSite(each, place));
