// What the user wants, as one short call of the model reads it.
import type { ChatMessage, LayoutPreset, TurnIntent, TurnIntentKind } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { isRefusedForGood } from '../../errors/llmErrorText.ts';
import { clipped, ends, plainWords } from '../../reading/words.ts';
import { addressesIn } from '../../scope/addressesInText.ts';
import { ensureUrlProtocol, stripUrlTrailingPunctuation } from '../../scope/navigationScope.ts';
import { cardsOf } from '../chat/cards.ts';
import { buildRecentAnswerContext } from '../chat/latestResult.ts';
import type { LeadAgent } from '../lead.ts';
import { hasNonRootHttpPath } from '../project/webAddresses.ts';
import { INTENT_CLASSIFIER_SYSTEM_PROMPT, PLACE_READER_PROMPT } from './classifierPrompt.ts';
import { askForLabel } from './label.ts';
import type { NotedPlaces } from './notedPlaces.ts';
import { isOwnWord, lastWordsIn } from './openQuestion.ts';
import { readRule, type StandingRule } from './standingRules.ts';
import { isStopReply } from './stopReply.ts';
import { isSameSite, type Origin } from './targetAddress.ts';

export interface Classification extends Origin, StandingRule {
  intent: TurnIntentKind;
  scope?: TurnIntent['scope'];
  coveragePlanning?: boolean;
  /** Goes on with what was done before. */
  taskMode?: 'continuation';
  /** Needs no testing, but the lead agent's own tools. */
  concernsRecords?: boolean;
  /** Agrees to the test that waits for it, and wants nothing else. */
  isGoAhead?: boolean;
  /** Wants to see what is to be tested before anything is. */
  showsFirst?: true;
  /** Where the tests are to run, if that is another address than until now. */
  testsAt?: string;
  /** Further places in which the user wants the same tested, or compared. */
  alsoAt?: readonly string[];
  /** The message means a place that has no address. */
  isPlaceUnclear?: boolean;
  /** Where the user wants nothing tested. */
  forbidden?: readonly string[];
  /** The size in which the user wants to see the app. */
  layout?: LayoutPreset;
  /** The user wants the app seen by somebody who is signed in, or by somebody who is not. */
  seenAs?: 'guest' | 'member';
  acceptsCertificate?: true;
  /** What is tested is to be saved as a plan, too. */
  savesPlan?: true;
  /** Something that is kept, such as a saved plan, is to be another one afterwards. */
  changesRecords?: true;
  /** Saved plans are to be run. */
  runsPlans?: true;
  /** Something else is to be tested, too. */
  testsBesides?: true;
  /** The user has mended something, or wants to know whether it is. */
  isFixed?: true | 'all';
  /** Takes back what nobody has finished. */
  isInstead?: boolean;
  /** Wants to know in words whether the app is good, or can be released. */
  asksForVerdict?: boolean;
  /** Agents went in circles, and the message gives them nothing new to go by. */
  isSameAgain?: boolean;
  answerMode?: 'boundary_refusal';
}

const BROAD: Classification = { intent: 'qa_task', scope: 'broad' };
export const CONTINUATION: Classification = {
  intent: 'qa_task',
  scope: 'specific',
  taskMode: 'continuation',
};

const LABELS: Readonly<Record<string, Classification>> = {
  QA_TASK_BROAD: BROAD,
  QA_TASK_COVERAGE_PLAN: { ...BROAD, coveragePlanning: true },
  QA_TASK_PREVIEW: { ...BROAD, showsFirst: true },
  QA_TASK_SPECIFIC: { intent: 'qa_task', scope: 'specific' },
  QA_TASK_CONTINUATION: CONTINUATION,
  QA_RECORDS: { intent: 'qa_task', scope: 'specific', concernsRecords: true },
  GO_AHEAD: { ...CONTINUATION, isGoAhead: true },
  CONVERSATION: { intent: 'conversation' },
  CAPABILITY_QUESTION: { intent: 'capability_question' },
  BOUNDARY_REFUSAL: { intent: 'capability_question', answerMode: 'boundary_refusal' },
  CONTROL: { intent: 'control' },
  INTERNAL_INFO_REQUEST: { intent: 'internal_info_request' },
};

/** Nobody can tell what it is: the lead agent's own model reads it, and may as well answer in words as test. */
const UNCLEAR: Classification = { intent: 'qa_task' };

/** Throws only when no model will ever answer. */
export async function classifyTurnIntentAndScope(
  runtime: LeadAgent,
  request: ClassifierRequest,
): Promise<Classification> {
  const question = {
    system: INTENT_CLASSIFIER_SYSTEM_PROMPT,
    prompt: describeRequest(request),
    timeoutMs: 30_000,
  };
  const answer = await askForLabel(runtime, 'classifyTurnIntentAndScope', question, LABELS, isRefusal);
  const { label: named = UNCLEAR, text: written = '' } = answer ?? {};
  const { text: tokens, ...rules } = readRule(written);
  const said = tokens.replace(DENIED, ' ');
  const text = answer && named.intent === 'qa_task' ? await withPlace(runtime, request, said) : said;
  const changesRecords = /\bCHANGE\b/.test(text);
  // "That is by design" reads like a remark, and nobody would close the issue for it.
  const label = changesRecords && named === LABELS.CONVERSATION ? LABELS.QA_RECORDS! : named;
  const isSameAgain = request.hasGoneInCircles === true && /\bSAME_AGAIN\b/.test(text);
  const [size = '', ...others] = new Set(text.match(/\b(?:PHONE|TABLET|DESKTOP)_SIZE\b/g));
  return {
    ...label,
    ...readPlace(text, request),
    // Who wants to see both leaves it to the agents.
    ...(size && others.length === 0 && { layout: SIZES[size] }),
    ...(isSameAgain && { isSameAgain }),
    ...(/\bNEW_PRODUCT\b/.test(text) && { isNewProduct: true }),
    ...(/\bAS_GUEST\b/.test(text) && { seenAs: 'guest' }),
    ...(/\bSIGNED_IN\b/.test(text) && { seenAs: 'member' }),
    ...(/\bACCEPT_CERTIFICATE\b/.test(text) && { acceptsCertificate: true }),
    ...(/\bSAVE_PLAN\b/.test(text) && { savesPlan: true }),
    ...(changesRecords && { changesRecords }),
    ...(/\bRUN_PLANS\b/.test(text) && { runsPlans: true }),
    ...(/\bBESIDES\b/.test(text) && { testsBesides: true }),
    ...(/\bFIXED\b/.test(text) && { isFixed: true }),
    ...(/\bALL_FIXED\b/.test(text) && { isFixed: 'all' }),
    ...(/\bINSTEAD\b/.test(text) && { isInstead: true }),
    ...(label === LABELS.CONVERSATION && /\bASKS_FOR_VERDICT\b/.test(text) && { asksForVerdict: true }),
    ...rules,
  };
}

/** Small models forget it behind all the rest. Nobody else can tell "test …/app" from "leave …/app alone". */
async function withPlace(runtime: LeadAgent, request: ClassifierRequest, said: string): Promise<string> {
  // What ends the work of others is read once more.
  const isSaid = /\b(?:TEST_AT|ASK_WHERE)/.test(said);
  if (isSaid || request.underWay !== undefined || !describePlaces(request)) return said;
  const question = { system: PLACE_READER_PROMPT, prompt: describeRequest(request), timeoutMs: 20_000 };
  const place = await askForLabel(runtime, 'Reading where to test', question, PLACE_LABELS);
  return `${said} ${place?.text ?? ''}`;
}
/** As they read without their numbers. */
const PLACE_LABELS = { TEST_AT_: true, TEST_AT: true, ASK_WHERE: true };

/** Some models name every token, and say of those that do not apply: "AS_GUEST: no". But not "AS_GUEST (no sign-in)". */
const DENIED =
  /\b[A-Z]+(?:_[A-Z\d]+)*[*`]*\s?[:=(–—-][*`]*\s?(?:[Nn]o(?:ne)?|NO(?:NE)?|[Nn]\/[Aa]|[Ff]alse)\b(?=\W*(?:$|\n|[A-Z]{2}))/g;

const SIZES: Readonly<Record<string, LayoutPreset>> = {
  PHONE_SIZE: 'mobile',
  TABLET_SIZE: 'tablet',
  DESKTOP_SIZE: 'big_laptop',
};

function readPlace(
  answer: string,
  request: ClassifierRequest,
): Pick<Classification, 'testsAt' | 'alsoAt' | 'movedFrom' | 'isPlaceUnclear' | 'forbidden'> {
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
  { targetUrl, otherAddresses, avoided = [], isPlaceOpen }: ClassifierRequest,
  forbidden: readonly string[],
): string | undefined {
  const isAllowed = (place: string) => !isAmong([...avoided, ...forbidden], place);
  const others = otherAddresses.filter(isAllowed);
  const places = [...(targetUrl && isAllowed(targetUrl) ? [targetUrl] : []), ...others];
  const isOneApp = places.every(place => place === places[0] || isSameSite(place, places[0]));
  return isOneApp && (!isPlaceOpen || others.length > 0) ? places[0] : undefined;
}

/** "http//beta dot shop dot test": a model knows what is meant. All parts of the name have to be the user's own. */
function placeWritten(request: ClassifierRequest, written: string): string[] {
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

const isRefusal = (error: unknown): boolean =>
  isRefusedForGood(messageOf(error), { statusCode: (error as { statusCode?: number }).statusCode });

interface ClassifierRequest {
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
  /** The project's own address, where the chat has left it. */
  projectUrl?: string;
  /** Where the same is to be tested until now. */
  alsoAt?: readonly string[];
  /** What the user has noted for the project, as long as the chat has no place of its own. */
  noted?: NotedPlaces;
  /** What holds for all tests unless the message takes it back, as the model reads it. */
  standing?: string;
  /** Where the user wanted nothing tested so far. */
  avoided?: readonly string[];
  /** Nobody knew before the message where the user wants the tests. */
  isPlaceOpen?: boolean;
  /** Texts that the user has attached, with their names. */
  files?: readonly string[];
  attachments: readonly { originalName: string }[];
  awaitsGoAhead: boolean;
  /** What agents do while the user writes. */
  underWay?: string;
  /** Agents have, at earlier tasks of the chat. */
  hasGoneInCircles?: boolean;
}

const MOST_CHARS = 600;

function describeRequest(request: ClassifierRequest): string {
  const { text, messages, targetUrl, attachments, files = [], awaitsGoAhead, underWay } = request;
  // With a "stop" among it, which tells that the rest is not wanted any more.
  const open = unansweredOf(messages).length > 0 ? writtenSince(messages) : [];
  const parts = {
    'Latest QA context': buildRecentAnswerContext(messages),
    // Offers and questions stand at the end.
    "Assistant's last message": lastWordsIn(messages)
      .map(textOf)
      .filter(Boolean)
      .join('\n')
      .slice(-MOST_CHARS),
    'What the user wrote just before, and nobody has finished': open
      .map(textOf)
      .join('\n')
      .slice(-MOST_CHARS),
    'Agents are at work on this, and go on': underWay
      ? `${ends(underWay, MOST_CHARS_AT_END)}\n${HEARD_BY_AGENTS}`
      : '',
    Places: describePlaces(request),
    'Notes of the user on this product': request.standing,
    'Earlier work': request.hasGoneInCircles ? WENT_IN_CIRCLES : '',
    'Attached files': attachments.map(({ originalName }) => originalName).join(', '),
    'What stands in them': files.map(text => ends(text, MOST_CHARS)).join('\n'),
    Message: ends(text, MOST_CHARS_AT_END) || '(empty)',
  };
  return [
    `Target product surface: ${targetUrl ? `present (${targetUrl})` : 'none'}`,
    ...(messages.length === 0 && !underWay ? ['This is the first message of the chat.'] : []),
    ...(awaitsGoAhead ? ['Waiting for a go-ahead: yes'] : []),
    ...Object.entries(parts).flatMap(([heading, part]) => (part ? [`${heading}:\n${part}`] : [])),
  ].join('\n\n');
}

const HEARD_BY_AGENTS =
  'They are not stopped for a message that is CONVERSATION. One that forbids or allows them something, warns them or tells them what to heed ("careful, that is real data") is QA_TASK_CONTINUATION.';

const WENT_IN_CIRCLES =
  'agents went in circles at it, and were stopped. If the message wants the same done once more, and says nothing new that could help them, add the token SAME_AGAIN behind yours.';

interface Place {
  url: string | undefined;
  /** How the user may speak of it. */
  about: string;
}

/** All that a message may mean, under the numbers that the model gives back. */
function placesOf({
  targetUrl,
  otherAddresses,
  leftPlaces = [],
  projectUrl,
  noted,
  messages,
  files = [],
}: ClassifierRequest): Place[] {
  const storyOf = (url: string) =>
    isSameSite(url, projectUrl) ? "the project's own address" : 'earlier in this chat';
  return [
    { url: targetUrl, about: 'the target product surface' },
    ...otherAddresses.map(url => ({ url, about: 'in the message' })),
    // Who comes back to an app calls it by its name, and not by its address.
    ...leftPlaces.map(url => ({
      url,
      about: [storyOf(url), ...areasAt(messages, url), ...namedAs(messages, url)].join(', '),
    })),
    // A ticket or a test plan often says where. Most files do not, and leave the app where it is.
    ...addressesInFiles(files, targetUrl).map(url => ({ url, about: 'in an attached file' })),
    ...(noted?.addresses ?? [])
      .filter(url => !isSameSite(url, targetUrl))
      .map(url => ({ url, about: 'in a note of the user' })),
  ];
}

/** "On localhost:3000, that's our staging": from then on it is "staging". */
function namedAs(messages: readonly ChatMessage[], place: string): string[] {
  const { host = '' } = URL.parse(place) ?? {};
  const text = messages.find(({ role, text = '' }) => role === 'user' && text.includes(host))?.text;
  return text && host ? [`of which the user wrote: "${clipped(text.replace(/\s+/g, ' '), MOST_SAID)}"`] : [];
}
const MOST_SAID = 150;

const addressesInFiles = (files: readonly string[], targetUrl: string | undefined): string[] =>
  [...new Set(files.flatMap(addressesIn))]
    .filter(
      (url, index, all) =>
        !isSameSite(url, targetUrl) && all.findIndex(each => isSameSite(each, url)) === index,
    )
    .slice(0, MOST_IN_FILES);
const MOST_IN_FILES = 8;

function areasAt(messages: readonly ChatMessage[], place: string): string[] {
  const areas = cardsOf(messages, 'findings')
    .filter(({ data }) => data.places?.some(shown => isSameSite(`http://${shown}`, place)))
    .flatMap(({ data }) => data.tested_areas.map(({ name }) => name));
  return [...new Set(areas)].slice(-MOST_AREAS);
}
const MOST_AREAS = 6;

/** Nothing where the message speaks of no place. "Not on shop.test" names only the app's own. */
function describePlaces(request: ClassifierRequest): string {
  const { text, targetUrl, otherAddresses, alsoAt = [], noted, isPlaceOpen } = request;
  const places = placesOf(request);
  const notes = noted?.notes ?? [];
  const isOnlyApp = places.length === 1 && notes.length === 0 && addressesIn(text).length === 0;
  if (request.isOnPhone || (isOnlyApp && !(targetUrl && isPlaceOpen))) return '';
  const untilNow = places.flatMap(({ url = '' }, index) =>
    index === 0 || isAmong(alsoAt, url) ? `TEST_AT_${index}` : [],
  );
  return [
    ...places.flatMap(({ url, about }, index) => (url ? `TEST_AT_${index}: ${url} (${about})` : [])),
    ...notes.map(text => `Note of the user: ${text}`),
    WHERE,
    targetUrl && !isPlaceOpen
      ? `If nothing tells where, it is ${untilNow.join(' and ')}. If a place is meant that neither this list nor the message has an address for, add ASK_WHERE instead.`
      : 'If nothing tells where, or a place is meant that neither this list nor the message has an address for, add ASK_WHERE instead.',
    ...(targetUrl && otherAddresses.length > 0 ? [WHICH_APP] : []),
  ].join('\n');
}

const WHERE = `Always add the TEST_AT token of the place where the user wants tests to run, now or later. Add several only if all of those places are to be tested, or compared with each other.
What is only to be typed in, linked to or read is no such place, nor is a ticket, a document, a file, a link that works only once or somebody else's site.`;
const WHICH_APP =
  'For an address in the message, also tell which app is there, if anything says so: SAME_APP_AS_ with a number of this list, such as SAME_APP_AS_0, if it is that app on another port, machine or environment, or NEW_PRODUCT if it is none of these.';

/** What the user has written since the lead agent's last word. An answer beside the work ends its own question, and not the work. */
function writtenSince(messages: readonly ChatMessage[]): ChatMessage[] {
  const asides = new Set(messages.flatMap(({ actionArgs }) => actionArgs?.answersAside ?? []));
  const lastAnswer = messages.findLastIndex(
    message => isOwnWord(message) && message.actionArgs?.answersAside === undefined,
  );
  return messages
    .slice(lastAnswer + 1)
    .filter(({ role, timestamp }) => role === 'user' && !asides.has(timestamp));
}

/** All of it that wants something. */
export const unansweredOf = (messages: readonly ChatMessage[]): ChatMessage[] =>
  writtenSince(messages).filter(({ text = '' }) => !isStopReply(text));

const MOST_CHARS_AT_END = 2000;

/** A card tells its content in the QA context; its text is only the title. */
function textOf(message: ChatMessage): string {
  if (!message.text || message.actionName === 'present_checkpoint') return '';
  const options = message.actionArgs?.options;
  return [message.text, ...(Array.isArray(options) ? options : [])].join('\n');
}
