// What a message wants that is no reply. Mostly only a model can tell.
import type { ChatSession, TurnLane } from '@zorvanta/shared-types';
import type { AskedFor, ForbiddenPlace } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { isAppDiscovered } from '../../memory/appMap.ts';
import { keepIntent } from '../chat/keepIntent.ts';
import { logLatency } from '../chat/latency.ts';
import { askedJustNow } from '../chat/said.ts';
import { keepForbidden, keepPlaces } from '../chat/unfinishedWork.ts';
import type { TaskRelation } from '../conversation/grounding.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { ask, askBeside, askedBefore, hasAskedBack, placesFor, stillWanted } from './askedFor.ts';
import { readAttached } from './attachedFiles.ts';
import { acceptCertificate, refusedHost } from './certificate.ts';
import { type Classification, CONTINUATION, classifyTurnIntentAndScope } from './classifier.ts';
import { foundInSize } from './foundInSize.ts';
import { refusedGenericTarget } from './genericTarget.ts';
import { scopeThatWaits } from './goAhead.ts';
import { asksToGoOn } from './goOn.ts';
import { goesInCircles } from './guardrails.ts';
import { notedPlaces } from './notedPlaces.ts';
import { meaningOfOffer } from './offeredTests.ts';
import { findOpenQuestion } from './openQuestion.ts';
import { goWhereProposed, taskOfOtherChat } from './otherChats.ts';
import { describeNotes, heedRules, ownNotes } from './standingRules.ts';
import { isStopReply } from './stopReply.ts';
import { changeTarget, isSameSite, keepAlsoTested, leftPlaces } from './targetAddress.ts';
import type { AnswerMode, Incoming, Wish } from './wish.ts';

export async function newTask(message: Incoming): Promise<Wish | undefined> {
  await goWhereProposed(message);
  const isFresh = !hasResults(message);
  // What agrees in plain words was taken before.
  const scope = scopeThatWaits(message.runtime, 'approved');
  const decision = await decideTurn(message, { isFresh, awaitsGoAhead: scope !== undefined });
  const { runtime, turn, session } = message;
  if (decision.intent === 'qa_task') await takeUpRequest(message, decision, addedTo(message, decision));
  if (decision.isSameAgain) return { kind: 'circles' };
  if (decision.taskMode === 'continuation') turn.asksForTest = 'further';
  else if (decision.scope && !decision.concernsRecords) turn.asksForTest = 'anew';
  if (decision.intent === 'qa_task') {
    const host = decision.concernsRecords ? undefined : refusedGenericTarget(runtime, session);
    if (host) return { kind: 'generic_target', host };
    if (decision.taskMode === 'continuation' && turn.messages.length === 0)
      return earlierTask(message, decision);
    const notes = turn.isPlaceUnclear && decision.concernsRecords ? [] : notesOnPlace(message);
    if (notes.length > 0) return { kind: 'task', notes: notesFor(message, decision) };
  }
  switch (decision.lane) {
    case 'control':
      // "Forget it", after "Where?"
      if (message.otherAddresses?.length === 0) await keepPlaces(runtime, undefined);
      return undefined;
    case 'refuse':
      return { kind: 'refuse' };
    case 'answer':
      return {
        kind: 'answer',
        mode: decision.answerMode ?? 'trace',
        asksForVerdict: decision.asksForVerdict,
      };
    case 'explorer_direct':
      return { kind: 'direct_task' };
    case 'coordinator':
      if (decision.isGoAhead && scope) return scope;
      if (decision.showsFirst) return previewedTask(message);
      if (isFresh && decision.scope === 'broad') return broadTask(message);
      return { kind: 'follow_up', relation: relationOf(message, decision) };
  }
}

/** "Same as yesterday, but on production" says where only to those who know where that was. */
async function earlierTask(message: Incoming, decision: TurnPreflightDecision): Promise<Wish> {
  const { initialUrl } = message.session.config;
  const notes = await taskOfOtherChat(message, decision);
  if (message.session.config.initialUrl !== initialUrl) await askModel(message);
  return { kind: 'task', notes: [...notes, ...notesFor(message, decision)] };
}

/** All that the model has read in a message, whether that is a reply or not. Nothing for what stands beside the tests. */
export async function takeUpRequest(
  message: Incoming,
  read: Omit<Classification, 'answerMode'>,
  before: readonly AskedFor[] | undefined,
): Promise<void> {
  const { turn, session } = message;
  const {
    concernsRecords = false,
    runsPlans = false,
    testsBesides,
    savesPlan,
    changesRecords,
    isFixed,
  } = read;
  // A saved plan has a size of its own.
  if (isFixed && read.scope === 'specific' && !concernsRecords)
    turn.layout ??= foundInSize(turn, session.config);
  await (before ? ask({ ...message, ...read }, before) : askBeside(message));
  turn.asksForRuns = runsPlans;
  turn.asksBesidesRuns = runsPlans && testsBesides === true;
  turn.savesEarlier = concernsRecords && savesPlan === true;
  turn.asksForChange ||= changesRecords === true;
  turn.isAfterFix ||= isFixed !== undefined;
  turn.isTimed = read.isTimed === true;
  turn.asksForVerdict = read.asksForVerdict === true;
}

function addedTo(
  { runtime }: Incoming,
  decision: Omit<Classification, 'answerMode'>,
): readonly AskedFor[] | undefined {
  if (decision.concernsRecords) return undefined;
  if (decision.taskMode === 'continuation') return askedBefore(runtime);
  return decision.isInstead ? [] : stillWanted(runtime);
}

/** What the lead agent has to know of the places that the message means, where it is not just the chat's own. */
function notesOnPlace({ turn, session }: Pick<Incoming, 'turn' | 'session'>): string[] {
  if (turn.isPlaceUnclear) return [ASK_WHERE];
  if (!turn.alsoAt?.length) return [];
  const places = [session.config.initialUrl, ...turn.alsoAt].join(', ');
  return [
    `[The user means more than one place: ${places}. Tell each agent in \`scope\` the address of the one where it is to work.]`,
  ];
}

export const notesFor = (message: Incoming, { showsFirst }: Pick<Classification, 'showsFirst'>): string[] => [
  ...notesOnPlace(message),
  ...(showsFirst ? [SHOW_FIRST] : []),
];

const ASK_WHERE =
  '[It is not clear at which address the user wants this tested. If the message, the chat or the project memory says it, send your agents there, with that address in `scope`. Otherwise ask the user with ask_user, and send out nobody before.]';

/** Something came of an earlier message, or the user has added to one before anybody could finish with it. */
const hasResults = ({ runtime, turn }: Incoming): boolean =>
  runtime.chat.isInterrupted ||
  hasAskedBack(runtime) ||
  isAddition(turn) ||
  turn.messages.some(({ actionName = '' }) => RESULTS.has(actionName));
const RESULTS = new Set(['present_checkpoint', 'task_result', 'ask_user']);

/** To a message that nobody has answered yet. */
function isAddition({ messages }: CoordinatorTurn): boolean {
  const { role, text = '' } = messages.at(-1) ?? {};
  return role === 'user' && !isStopReply(text);
}

function relationOf({ turn }: Incoming, decision: TurnPreflightDecision): TaskRelation {
  if (decision.taskMode === 'continuation' || decision.concernsRecords) return 'continuation';
  if (decision.isInstead) return 'fresh';
  // Of what agents were stopped at for this message, the user still wants the rest.
  return isAddition(turn) || turn.asked.length > 1 ? 'addition' : 'fresh';
}

async function broadTask({ runtime, session, text }: Incoming): Promise<Wish> {
  const { initialUrl: url } = session.config;
  const isUnknown = url && url !== 'about:blank' && !(await isKnown(runtime, session, text));
  return { kind: 'broad_task', ...(isUnknown && { unknownUrl: url }) };
}

/** The scope waits for the user, and nobody tests anything before. */
async function previewedTask(message: Incoming): Promise<Wish> {
  const task = await broadTask(message);
  return 'unknownUrl' in task ? task : { kind: 'task', notes: [SHOW_FIRST] };
}
const SHOW_FIRST =
  '[The user wants to see what will be tested before anything is. Present a scope now, with all that the message names, or else with the areas of the app. Send out no agent.]';

async function isKnown(
  runtime: LeadAgent,
  { projectId, config }: ChatSession,
  text: string,
): Promise<boolean> {
  if (text.includes('!DISCOVERY!')) return false;
  try {
    return isAppDiscovered(await runtime.baseDeps.appMapRepo?.get(projectId), config.initialUrl);
  } catch (error) {
    runtime.log('warn', 'QAModel', 'App map unreadable', { error: messageOf(error) });
    return false;
  }
}

// ---- Who takes care of it

interface TurnPreflightDecision extends Omit<Classification, 'answerMode'> {
  lane: TurnLane;
  /** On the answer lane only. */
  answerMode?: AnswerMode;
}

interface ChatPosition {
  /** Nothing has come of this chat yet. */
  isFresh: boolean;
  /** A scope, or the rest of one, is tested as soon as the user says so. */
  awaitsGoAhead: boolean;
}

/** Keeps the decision with the turn and with the session, which children add theirs to. */
async function decideTurn(message: Incoming, position: ChatPosition): Promise<TurnPreflightDecision> {
  const { runtime, turn, session, text } = message;
  const startedAt = Date.now();
  const decision = await resolveTurnPreflightDecision(message, position);
  const { intent, lane, scope, coveragePlanning = false } = decision;
  const intentClassificationMs = Date.now() - startedAt;
  logLatency(runtime, 'turn_lane_selected', {
    lane,
    intent,
    scope,
    coveragePlanning,
    intentClassificationMs,
  });
  turn.lane = lane;
  turn.scope = scope;
  await keepIntent(runtime, turn, session, {
    turnId: runtime.runState.getCurrentRunId() ?? '',
    statedIntent: text,
    kind: intent,
    lane,
    scope,
    coveragePlanning,
    childIntents: [],
    provenance: { routing: 'turn_preflight' },
  });
  return decision;
}

async function resolveTurnPreflightDecision(
  message: Incoming,
  position: ChatPosition,
): Promise<TurnPreflightDecision> {
  const classification = decideWithoutModel(message) ?? (await askModel(message, position.awaitsGoAhead));
  const { intent, scope, taskMode, answerMode, asksForVerdict } = classification;
  const concernsRecords = classification.concernsRecords || classification.changesRecords;
  switch (intent) {
    case 'control':
      // Plain words were understood before. Where the model only thinks so, the user hears that nobody works any more.
      return isStopReply(message.text)
        ? { intent, lane: 'control' }
        : { intent, lane: 'answer', answerMode: 'trace' };
    case 'internal_info_request':
      return { intent, lane: 'refuse' };
    case 'capability_question':
      return { intent, lane: 'answer', answerMode: answerMode ?? 'safe_summary' };
    case 'conversation':
      return { intent, lane: 'answer', answerMode: 'trace', asksForVerdict };
    case 'qa_task': {
      // An agent that is sent out with nothing but "yes" would know nothing.
      const isAlone = !concernsRecords && addedTo(message, classification)?.length === 0;
      const isWholeTask = scope === 'specific' && !taskMode && isAlone;
      const lane = position.isFresh && isWholeTask ? 'explorer_direct' : 'coordinator';
      return { ...classification, answerMode: undefined, lane };
    }
  }
}

function decideWithoutModel({ turn, text, otherAddresses = [] }: Incoming): Classification | undefined {
  // Also when no model answers.
  if (isStopReply(text, askedJustNow(turn.messages))) return { intent: 'control' };
  // Whether an address is a place to test only the model can tell.
  if (otherAddresses.length > 0) return undefined;
  return turn.messages.length > 0 && (asksToGoOn(text) || meaningOfOffer(text)) ? CONTINUATION : undefined;
}

/** Whoever wants a test in a place does not forbid it any more. */
async function forbidPlaces(
  { runtime, turn, session }: Incoming,
  {
    intent,
    testsAt = session.config.initialUrl,
    alsoAt = [],
    isPlaceUnclear,
    forbidden = [],
  }: Classification,
): Promise<void> {
  const earlier = runtime.chat.unfinished?.forbiddenPlaces ?? [];
  const at = turn.messageAt ?? turn.startedAt;
  const all = [...earlier, ...forbidden.map(url => ({ url, at }))];
  const isWanted = ({ url }: ForbiddenPlace) =>
    intent === 'qa_task' && !isPlaceUnclear && [testsAt, ...alsoAt].some(place => isSameSite(url, place));
  await keepForbidden(
    runtime,
    all.filter(place => !isWanted(place)),
  );
}

/** From then on the tests run at the address that the user wants them to. */
export async function askModel(message: Incoming, awaitsGoAhead = false): Promise<Classification> {
  const { runtime, turn, session, text, attachments, halted, otherAddresses = [] } = message;
  const { initialUrl, mobileConfig, platform } = session.config;
  const { forbiddenPlaces = [], moves = [] } = runtime.chat.unfinished ?? {};
  const phoneApp = platform === 'mobile' && (mobileConfig?.appIdentifier || 'an app on a phone');
  const [standing, noted, files] = await Promise.all([
    ownNotes(message),
    phoneApp ? undefined : notedPlaces(runtime, session),
    phoneApp ? [] : readAttached(runtime, attachments),
  ]);
  const reading = classifyTurnIntentAndScope(runtime, {
    text: text.trim(),
    messages: turn.messages,
    isOnPhone: platform === 'mobile',
    targetUrl: phoneApp || (initialUrl === 'about:blank' ? undefined : initialUrl),
    otherAddresses,
    leftPlaces: phoneApp ? [] : leftPlaces(runtime, session.config),
    movedAt: moves.at(-1)?.at,
    projectUrl: session.config.replacedUrl,
    alsoAt: placesFor(runtime, askedBefore(runtime)),
    noted,
    standing: describeNotes(message, standing),
    avoided: forbiddenPlaces.map(({ url }) => url),
    isPlaceOpen: turn.wasPlaceOpen,
    attachments,
    files,
    awaitsGoAhead,
    hasGoneInCircles: goesInCircles(runtime),
    stillWanted: stillWanted(runtime).map(({ text }) => text),
  });
  message.whileRead?.();
  const classification = await reading;
  const { testsAt, alsoAt, isNewProduct, movedFrom, layout, scope, intent } = classification;
  const isPlaceUnclear = classification.isPlaceUnclear === true;
  turn.isPlaceUnclear = isPlaceUnclear;
  turn.wasPlaceUnclear = isPlaceUnclear;
  turn.alsoAt = isPlaceUnclear && initialUrl ? [initialUrl] : alsoAt;
  // What wants nothing tested leaves open what was open before: "Rename the staging plan"
  const wantsTest = intent === 'qa_task' && (!classification.concernsRecords || classification.runsPlans);
  if (wantsTest) await keepPlaces(runtime, isPlaceUnclear ? otherAddresses : undefined);
  else if (!turn.wasPlaceOpen) await keepPlaces(runtime, undefined);
  await forbidPlaces(message, classification);
  // "Test staging, and never order anything in the live shop" is about another place than the one that is tested.
  const staysHere =
    (!testsAt || isSameSite(testsAt, initialUrl)) && !alsoAt?.length && !classification.isPlaceUnclear;
  await heedRules(message, classification, standing, staysHere);
  turn.layout ??= layout;
  if (classification.acceptsCertificate) {
    // The app may have led to another host.
    const refused = testsAt ? undefined : refusedHost(halted);
    await acceptCertificate(runtime, session, refused ?? URL.parse(testsAt ?? initialUrl ?? '')?.hostname);
  }
  const isCorrection = findOpenQuestion(turn.messages)?.actionName === 'pause_for_url_correction';
  // Whoever wants one thing tested names its page, and the app stays what it was. What follows a "?" may choose its version.
  const isPage = scope === 'specific' && isSameSite(testsAt, initialUrl) && !URL.parse(testsAt!)?.search;
  if (isPage && !isCorrection) session.config = { ...session.config, initialUrl: testsAt };
  else if (testsAt) {
    await changeTarget(runtime, session, testsAt, { isCorrection, isNewProduct, movedFrom });
    // Other chats and plans may go on there, and know from now on that agents sign in.
    void runtime.readUserPlaces(session).catch(() => {});
  }
  if (alsoAt) await keepAlsoTested(runtime, session, alsoAt);
  return classification;
}
