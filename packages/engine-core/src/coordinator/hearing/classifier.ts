// What the user wants, as one short call of the model reads it.
import {
  type ChatMessage,
  type LayoutPreset,
  TURN_ENDED,
  type TurnIntent,
  type TurnIntentKind,
} from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { isRefusedForGood } from '../../errors/llmErrorText.ts';
import { ends } from '../../reading/words.ts';
import { buildRecentAnswerContext } from '../chat/latestResult.ts';
import { isOwnWord, lastWordsIn, wordsOf } from '../chat/said.ts';
import type { LeadAgent } from '../lead.ts';
import { classifierPrompt, PLACE_READER_PROMPT } from './classifierPrompt.ts';
import { askForLabel } from './label.ts';
import {
  describePlaces,
  mayMeanPlace,
  type PlaceMeant,
  type PlaceRequest,
  readPlace,
} from './placesMeant.ts';
import { readRule, type StandingRule } from './standingRules.ts';
import { isStopReply } from './stopReply.ts';
import type { Origin } from './targetAddress.ts';

export interface Classification extends Origin, PlaceMeant, StandingRule {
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
  /** The size in which the user wants to see the app. */
  layout?: LayoutPreset;
  /** The user wants the app seen by somebody who is signed in, or by somebody who is not. */
  seenAs?: 'guest' | 'member';
  /** And says how long the test may take. */
  isTimed?: true;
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

/** What a message may want besides, whatever it is. */
const TOKENS: Readonly<Record<string, Partial<Classification>>> = {
  PHONE_SIZE: { layout: 'mobile' },
  TABLET_SIZE: { layout: 'tablet' },
  DESKTOP_SIZE: { layout: 'big_laptop' },
  AS_GUEST: { seenAs: 'guest' },
  SIGNED_IN: { seenAs: 'member' },
  TIMED: { isTimed: true },
  ACCEPT_CERTIFICATE: { acceptsCertificate: true },
  SAVE_PLAN: { savesPlan: true },
  CHANGE: { changesRecords: true },
  RUN_PLANS: { runsPlans: true },
  BESIDES: { testsBesides: true },
  FIXED: { isFixed: true },
  ALL_FIXED: { isFixed: 'all' },
  INSTEAD: { isInstead: true },
  ASKS_FOR_VERDICT: { asksForVerdict: true },
  SAME_AGAIN: { isSameAgain: true },
  NEW_PRODUCT: { isNewProduct: true },
};

/** Nobody can tell what it is: the lead agent's own model reads it, and may as well answer in words as test. */
const UNCLEAR: Classification = { intent: 'qa_task' };

/** Throws only when no model will ever answer. */
export async function classifyTurnIntentAndScope(
  runtime: LeadAgent,
  request: ClassifierRequest,
): Promise<Classification> {
  const { awaitsGoAhead, standing } = request;
  const question = {
    system: classifierPrompt({
      isFirst: isFirstMessage(request),
      awaitsGoAhead,
      hasOpenWords: openWordsIn(request).length > 0,
      hasNotes: Boolean(standing),
    }),
    prompt: describeRequest(request),
    timeoutMs: 30_000,
  };
  const answer = await askForLabel(runtime, 'classifyTurnIntentAndScope', question, LABELS, isRefusal);
  const { label: named = UNCLEAR, text: written = '' } = answer ?? {};
  const { text: rest, ...rules } = readRule(written);
  const said = rest.replace(DENIED, ' ');
  // Nobody who could object reads the message before the whole app is looked at.
  const isPlaceWanted = named.scope === 'broad' || mayMeanPlace(request);
  const text =
    answer && named.intent === 'qa_task' && isPlaceWanted ? await withPlace(runtime, request, said) : said;
  const tokens = new Set(text.match(/\b[A-Z]+(?:_[A-Z]+)*\b/g));
  const added = Object.entries(TOKENS).flatMap(([token, meaning]) => (tokens.has(token) ? meaning : []));
  const sizes = added.flatMap(({ layout }) => layout ?? []);
  // "That is by design" reads like a remark, and nobody would close the issue for it.
  const label = tokens.has('CHANGE') && named === LABELS.CONVERSATION ? LABELS.QA_RECORDS! : named;
  return {
    ...label,
    ...readPlace(text, request),
    ...Object.assign({}, ...added),
    // Who wants to see both leaves it to the agents.
    layout: sizes.length === 1 ? sizes[0] : undefined,
    ...rules,
  };
}

/** Small models forget it behind all the rest. Nobody else can tell "test …/app" from "leave …/app alone". */
async function withPlace(runtime: LeadAgent, request: ClassifierRequest, said: string): Promise<string> {
  // What ends the work of others is read once more.
  const isSaid = /\b(?:TEST_AT|ASK_WHERE)/.test(said);
  if (isSaid || request.underWay !== undefined || request.isOnPhone) return said;
  const question = { system: PLACE_READER_PROMPT, prompt: describeRequest(request), timeoutMs: 20_000 };
  const place = await askForLabel(runtime, 'Reading where to test', question, PLACE_LABELS);
  return `${said} ${place?.text ?? ''}`;
}
/** As they read without their numbers. */
const PLACE_LABELS = { TEST_AT_: true, TEST_AT: true, ASK_WHERE: true };

/** Some models name every token, and say of those that do not apply: "AS_GUEST: no". But not "AS_GUEST (no sign-in)". */
const DENIED =
  /\b[A-Z]+(?:_[A-Z\d]+)*[*`]*\s?[:=(–—-][*`]*\s?(?:[Nn]o(?:ne)?|NO(?:NE)?|[Nn]\/[Aa]|[Ff]alse)\b(?=\W*(?:$|\n|[A-Z]{2}))/g;

const isRefusal = (error: unknown): boolean =>
  isRefusedForGood(messageOf(error), { statusCode: (error as { statusCode?: number }).statusCode });

interface ClassifierRequest extends PlaceRequest {
  /** What holds for all tests unless the message takes it back, as the model reads it. */
  standing?: string;
  attachments: readonly { originalName: string }[];
  awaitsGoAhead: boolean;
  /** What agents do while the user writes. */
  underWay?: string;
  /** What they were stopped at for this message, or the lead agent has asked back about. */
  stillWanted?: readonly string[];
  /** Agents have, at earlier tasks of the chat. */
  hasGoneInCircles?: boolean;
}

const isFirstMessage = ({ messages, underWay }: ClassifierRequest): boolean =>
  messages.length === 0 && !underWay;

/** With a "stop" among it, which tells that the rest is not wanted any more. The lead agent may have shown what it tests. */
const openWordsIn = ({ messages, stillWanted = [] }: ClassifierRequest): readonly string[] =>
  unansweredOf(messages).length > 0 ? writtenSince(messages).map(wordsOf) : stillWanted;

const MOST_CHARS = 600;

function describeRequest(request: ClassifierRequest): string {
  const { text, messages, targetUrl, attachments, files = [], awaitsGoAhead, underWay } = request;
  const parts = {
    'Latest QA context': buildRecentAnswerContext(messages),
    // Offers and questions stand at the end.
    "Assistant's last message": lastWordsIn(messages)
      .map(wordsOf)
      .filter(Boolean)
      .join('\n')
      .slice(-MOST_CHARS),
    'What the user wrote just before, and nobody has finished': openWordsIn(request)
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
    ...(isFirstMessage(request) ? ['This is the first message of the chat.'] : []),
    ...(awaitsGoAhead ? ['Waiting for a go-ahead: yes'] : []),
    ...Object.entries(parts).flatMap(([heading, part]) => (part ? [`${heading}:\n${part}`] : [])),
  ].join('\n\n');
}

const HEARD_BY_AGENTS =
  'They are not stopped for a message that is CONVERSATION. One that forbids or allows them something, warns them or tells them what to heed ("careful, that is real data") is QA_TASK_CONTINUATION.';

const WENT_IN_CIRCLES =
  'agents went in circles at it, and were stopped. If the message wants the same done once more, and says nothing new that could help them, add the token SAME_AGAIN behind yours.';

/** What the user has written since the lead agent's last word. An answer beside the work ends its own question, and not the work. */
function writtenSince(messages: readonly ChatMessage[]): ChatMessage[] {
  const asides = new Set(messages.flatMap(({ actionArgs }) => actionArgs?.answersAside ?? []));
  const lastAnswer = messages.findLastIndex(
    message => isOwnWord(message) && message.actionArgs?.answersAside === undefined,
  );
  return messages
    .slice(lastAnswer + 1)
    .map(message => (isStopClick(message) ? { ...message, role: 'user' as const, text: 'stop' } : message))
    .filter(({ role, timestamp }) => role === 'user' && !asides.has(timestamp));
}

const isStopClick = ({ actionName, actionArgs }: ChatMessage): boolean =>
  actionName === TURN_ENDED && actionArgs?.endKind === 'user_stopped';

/** All of it that wants something. */
export const unansweredOf = (messages: readonly ChatMessage[]): ChatMessage[] =>
  writtenSince(messages).filter(({ text = '' }) => !isStopReply(text));

const MOST_CHARS_AT_END = 2000;
