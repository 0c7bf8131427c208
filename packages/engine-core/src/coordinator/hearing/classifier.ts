// What the user wants, as one short call of the model reads it.
import type { ChatMessage, LayoutPreset, TurnIntent, TurnIntentKind } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { isRefusedForGood } from '../../errors/llmErrorText.ts';
import { cardsOf } from '../chat/cards.ts';
import { buildRecentAnswerContext } from '../chat/latestResult.ts';
import type { LeadAgent } from '../lead.ts';
import { INTENT_CLASSIFIER_SYSTEM_PROMPT } from './classifierPrompt.ts';
import { askForLabel } from './label.ts';
import { isOwnWord, lastWordsIn } from './openQuestion.ts';
import { isStopReply } from './stopReply.ts';
import { isSameSite, type Origin } from './targetAddress.ts';

export interface Classification extends Origin {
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
  showsFirst?: boolean;
  /** Where the tests are to run, if that is another address than until now. */
  testsAt?: string;
  /** The message names several places, or one that has no address. */
  isPlaceUnclear?: boolean;
  /** The size in which the user wants to see the app. */
  layout?: LayoutPreset;
  /** The user wants the app seen by somebody who is signed in, or by somebody who is not. */
  seenAs?: 'guest' | 'member';
  acceptsCertificate?: true;
  /** What is tested is to be saved as a plan, too. */
  savesPlan?: true;
  /** The user has mended something, or wants to know whether it is. */
  isFixed?: boolean;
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
  const { label = UNCLEAR, text = '' } = answer ?? {};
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
    ...(/\bFIXED\b/.test(text) && { isFixed: true }),
    ...(/\bINSTEAD\b/.test(text) && { isInstead: true }),
    ...(/\bASKS_FOR_VERDICT\b/.test(text) && { asksForVerdict: true }),
  };
}

const SIZES: Readonly<Record<string, LayoutPreset>> = {
  PHONE_SIZE: 'mobile',
  TABLET_SIZE: 'tablet',
  DESKTOP_SIZE: 'big_laptop',
};

/** A model that says nothing of it leaves the app where it is only if the message names no other one. */
function readPlace(
  answer: string,
  { targetUrl, otherAddresses, leftPlaces = [] }: ClassifierRequest,
): Pick<Classification, 'testsAt' | 'movedFrom' | 'isPlaceUnclear'> {
  const named = [targetUrl, ...otherAddresses];
  const offered = [...named, ...leftPlaces];
  const [, number = ''] = /TEST_AT_(\d+)/.exec(answer) ?? [];
  const isNowhere = /\bASK_WHERE\b/.test(answer);
  const places = named.filter(place => place !== undefined);
  const isOneApp = places.every(place => place === places[0] || isSameSite(place, places[0]));
  // The message may name a page of the app, and says more than the project does.
  const likeliest = otherAddresses.length === 1 ? otherAddresses[0] : places[0];
  const place = (number && offered[Number(number)]) || (isOneApp && !isNowhere && likeliest);
  if (!place) return { isPlaceUnclear: true };
  const [, former = ''] = /SAME_APP_AS_(\d+)/.exec(answer) ?? [];
  const movedFrom = former && offered[Number(former)];
  return place === targetUrl ? {} : { testsAt: place, ...(movedFrom && { movedFrom }) };
}

const isRefusal = (error: unknown): boolean =>
  isRefusedForGood(messageOf(error), { statusCode: (error as { statusCode?: number }).statusCode });

interface ClassifierRequest {
  text: string;
  /** The chat before it. */
  messages: readonly ChatMessage[];
  targetUrl: string | undefined;
  /** In the message, and not of the site that is tested. */
  otherAddresses: readonly string[];
  /** Of other apps that were tested in this chat before. */
  leftPlaces?: readonly string[];
  attachments: readonly { originalName: string }[];
  awaitsGoAhead: boolean;
  /** What agents do while the user writes. */
  underWay?: string;
  /** Agents have, at earlier tasks of the chat. */
  hasGoneInCircles?: boolean;
}

const MOST_CHARS = 600;

function describeRequest(request: ClassifierRequest): string {
  const {
    text,
    messages,
    targetUrl,
    otherAddresses,
    leftPlaces = [],
    attachments,
    awaitsGoAhead,
    underWay,
    hasGoneInCircles,
  } = request;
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
    'Agents are at work on this, and go on': ends(underWay ?? ''),
    'Addresses in the message': describeAddresses(targetUrl, otherAddresses),
    'Other apps and places that this chat was about before': describeLeftPlaces(
      leftPlaces,
      messages,
      otherAddresses.length + 1,
    ),
    'Earlier work': hasGoneInCircles ? WENT_IN_CIRCLES : '',
    'Attached files': attachments.map(({ originalName }) => originalName).join(', '),
    Message: ends(text) || '(empty)',
  };
  return [
    `Target product surface: ${targetUrl ? `present (${targetUrl})` : 'none'}`,
    ...(messages.length === 0 && !underWay ? ['This is the first message of the chat.'] : []),
    ...(awaitsGoAhead ? ['Waiting for a go-ahead: yes'] : []),
    ...Object.entries(parts).flatMap(([heading, part]) => (part ? [`${heading}:\n${part}`] : [])),
  ].join('\n\n');
}

const WENT_IN_CIRCLES =
  'agents went in circles at it, and were stopped. If the message wants the same done once more, and says nothing new that could help them, add the token SAME_AGAIN behind yours.';

const describeAddresses = (target: string | undefined, addresses: readonly string[]): string =>
  addresses.length > 0
    ? [
        ...(target ? [`TEST_AT_0: ${target} (the target product surface)`] : []),
        ...addresses.map((address, index) => `TEST_AT_${index + 1}: ${address}`),
        `Always add one TEST_AT token behind yours: of the place where the user wants the app tested, now or later. A place that is to be typed in, linked to, compared with or read about, a ticket, a document, a link that works only once, a file and the name of a product are no such place. ${target ? WITH_TARGET : WITHOUT_TARGET}`,
      ].join('\n')
    : '';

const WITHOUT_TARGET = 'If several are meant, or none, add ASK_WHERE instead.';
const WITH_TARGET = `If the message says nothing of where to test, it is TEST_AT_0. If it means several places, or one that has no address here, add ASK_WHERE instead.
Behind any other token, also say which app is there, if anything tells: SAME_APP_AS_ with the number of its former place, such as SAME_APP_AS_0, when it is one of the apps listed here on another port, machine or environment, or NEW_PRODUCT when it is none of them.`;

/** Who comes back to an app calls it by its name, and not by its address. */
function describeLeftPlaces(
  places: readonly string[],
  messages: readonly ChatMessage[],
  firstNumber: number,
): string {
  const cards = cardsOf(messages, 'findings').map(({ data }) => data);
  const lines = places.map((place, index) => {
    const areas = cards
      .filter(card => card.places?.some(shown => isSameSite(`http://${shown}`, place)))
      .flatMap(({ tested_areas }) => tested_areas.map(({ name }) => name));
    const about = areas.length > 0 ? ` (${[...new Set(areas)].slice(-MOST_AREAS).join(', ')})` : '';
    return `TEST_AT_${firstNumber + index}: ${place}${about}`;
  });
  return lines.length > 0 ? [...lines, GOES_BACK].join('\n') : '';
}
const MOST_AREAS = 6;
const GOES_BACK =
  'Tests stay at the target product surface. Only when the message itself says that it goes back to one of these apps or places ("now on production"), add its token behind yours.';

const lastAnswer = (messages: readonly ChatMessage[]): number => messages.findLastIndex(isOwnWord);

/** What the user has written since the lead agent's last word. */
const writtenSince = (messages: readonly ChatMessage[]): ChatMessage[] =>
  messages.slice(lastAnswer(messages) + 1).filter(({ role }) => role === 'user');

/** All of it that wants something. */
export const unansweredOf = (messages: readonly ChatMessage[]): ChatMessage[] =>
  writtenSince(messages).filter(({ text = '' }) => !isStopReply(text));

const MOST_CHARS_AT_END = 2000;

/** Around a pasted text stands what is to be done with it. */
const ends = (text: string): string =>
  text.length <= 2 * MOST_CHARS_AT_END
    ? text
    : `${text.slice(0, MOST_CHARS_AT_END)}\n[…]\n${text.slice(-MOST_CHARS_AT_END)}`;

/** A card tells its content in the QA context; its text is only the title. */
function textOf(message: ChatMessage): string {
  if (!message.text || message.actionName === 'present_checkpoint') return '';
  const options = message.actionArgs?.options;
  return [message.text, ...(Array.isArray(options) ? options : [])].join('\n');
}
