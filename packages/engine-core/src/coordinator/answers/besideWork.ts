// "How far are you?", asked while agents work, is answered beside them: nobody stops for it.
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { within } from '../../ground/abort.ts';
import { postModelMessage } from '../../ground/postMessage.ts';
import { textOf } from '../../reading/words.ts';
import { tellsSecret } from '../chat/judgedWords.ts';
import { withoutTypedSecrets } from '../chat/typedCredentials.ts';
import type { UserRequest } from '../chatState.ts';
import { addRemark, asksUser } from '../conversation/openConversation.ts';
import { type Classification, classifyTurnIntentAndScope } from '../hearing/classifier.ts';
import { asksToGoOn } from '../hearing/goOn.ts';
import { isStopReply } from '../hearing/stopReply.ts';
import { leftPlaces, readAddresses } from '../hearing/targetAddress.ts';
import type { LeadAgent } from '../lead.ts';
import { answerWords } from './answer.ts';
import { NO_INTERNALS } from './capability.ts';

/** False when the message wants something done, and so needs a turn of its own. Never fails. */
export async function answeredBesideWork(
  runtime: LeadAgent,
  session: ChatSession,
  { timestamp }: ChatMessage,
  request: UserRequest,
): Promise<boolean> {
  const { turn, chat } = runtime;
  const { text } = request;
  if (!isAtWork(runtime) || !mayBeQuestion(request)) return false;
  const { promise, resolve: letGoOn } = Promise.withResolvers<void>();
  // A quick "thanks" does not overtake the warning ahead of it, and a lost request holds up nobody for long.
  turn.beingRead = Promise.all([turn.beingRead, within(LONGEST_PAUSE_MS, promise)]);
  try {
    // An account is taken up with the next turn, and no model reads it before that.
    if (await tellsSecret(runtime, text)) return false;
    const answer = await answerQuestion(runtime, session, text, letGoOn);
    if (!answer || turn.signal.aborted) return false;
    await postModelMessage(runtime, { text: answer, actionArgs: { answersAside: timestamp } });
    chat.newRequests.delete(request);
    // Whoever is sent out later in this turn hears it.
    turn.userTexts = [...turn.userTexts, { text: withoutTypedSecrets(runtime, text) }];
    await addRemark(
      runtime,
      session,
      timestamp,
      `The user asked in between: "${text}"\nThe reply was: "${answer}"`,
    );
    return true;
  } catch (error) {
    const details = { error: messageOf(error) };
    if (!turn.signal.aborted) runtime.log('warn', 'CoordinatorRuntime', 'No answer beside the work', details);
    return false;
  } finally {
    // If the message ends the turn, that happens before.
    setTimeout(letGoOn);
  }
}

/** Longer than a model takes that answers at all. */
const LONGEST_PAUSE_MS = 60_000;

/** On something that a new turn would end, and not on a question of its own to the user. */
function isAtWork({ turn, chat }: LeadAgent): boolean {
  const { signal, lane, findingsPresented, isConcluded, isHalted } = turn;
  const isWorking = lane === 'coordinator' || lane === 'explorer_direct';
  if (signal.aborted || !isWorking || findingsPresented || isConcluded || isHalted) return false;
  return !asksUser(turn) || (chat.wait !== undefined && turn.hasAgentsAtWork);
}

const mayBeQuestion = ({ text, attachments, smartActionEntryId }: UserRequest): boolean =>
  attachments.length === 0 &&
  smartActionEntryId === undefined &&
  !isStopReply(text) &&
  !text.startsWith('[retest:');

async function answerQuestion(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
  letGoOn: () => void,
): Promise<string | undefined> {
  const { turn, baseDeps } = runtime;
  // The turn may have moved the chat since the message was written.
  const now = (await baseDeps.chatRepo.getSession(session.id).catch(() => null)) ?? session;
  const { intent, answerMode, forbidden, testsAt, standingRule, asksForVerdict }: Classification = asksToGoOn(
    text,
  )
    ? { intent: 'conversation' }
    : await classifyTurnIntentAndScope(runtime, {
        text,
        messages: turn.messages,
        targetUrl: now.config.initialUrl,
        isOnPhone: now.config.platform === 'mobile',
        otherAddresses: readAddresses(runtime, now, text).others,
        leftPlaces: leftPlaces(runtime, now.config),
        attachments: [],
        awaitsGoAhead: false,
        underWay: turn.goal,
      });
  // "Never on the live site!", while they are there, "Sorry, it's on port 3001", or "Careful, those are real customers"
  if (forbidden || testsAt || standingRule !== undefined) return undefined;
  switch (intent) {
    case 'internal_info_request':
      letGoOn();
      return NO_INTERNALS;
    case 'capability_question':
    case 'conversation': {
      letGoOn();
      const answering = {
        mode: answerMode ?? ('trace' as const),
        asksForVerdict,
        work: await describeWork(runtime),
      };
      return (await answerWords(runtime, session, text, answering)).join('\n\n');
    }
    default:
      return undefined;
  }
}

async function describeWork({ turn, sessionId, baseDeps }: LeadAgent): Promise<string> {
  const newest = await baseDeps.chatRepo.listMessages(sessionId, {
    withOutlines: false,
    newest: MOST_MESSAGES,
  });
  const children = [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier);
  return [
    `AT WORK NOW, on "${turn.goal}", for ${inMinutes(turn.startedAt)}. It goes on while you answer:`,
    ...children.map(child =>
      describeChild(
        child,
        newest.filter(({ childAgent }) => childAgent?.id === child.id),
      ),
    ),
  ].join('\n');
}
const MOST_MESSAGES = 100;

function describeChild(
  { label, status, startTime, result }: ChildState,
  messages: readonly ChatMessage[],
): string {
  if (status === 'pending') return `- ${label}: waits for a free place`;
  if (status === 'running') {
    const steps = messages.flatMap(({ actionArgs }) => textOf(actionArgs?.intent) || []).slice(-3);
    // The card that the user saw of it is a copy, and stays when its agent has taken the report back.
    const issues = messages.filter(
      ({ role, actionName }) => role === 'model' && actionName === 'report_issue',
    );
    const reported = issues.flatMap(({ actionArgs }) => textOf(actionArgs?.title) || []);
    return [
      `- ${label}: an agent has been testing it for ${inMinutes(startTime)}`,
      ...(steps.length > 0 ? [`Its latest steps: ${steps.join('; ')}`] : []),
      ...(reported.length > 0 ? [`It has reported: ${reported.join('; ')}`] : []),
    ].join('. ');
  }
  const issues = result?.issues.map(({ title }) => title) ?? [];
  return `- ${label}: ${status}${issues.length > 0 ? `, with these issues: ${issues.join('; ')}` : ''}`;
}

const inMinutes = (since: number): string => {
  const seconds = Math.round((Date.now() - since) / 1000);
  return seconds < 60 ? `${seconds} seconds` : `${Math.round(seconds / 60)} min`;
};
