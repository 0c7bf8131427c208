// Talking about a plan between its runs.
import {
  type AttachmentMeta,
  type ChatMessage,
  type ChatSession,
  isExactLaunchCommand,
  type TestPlanRecord,
  type TracePart,
} from '@zorvanta/shared-types';
import { seedSessionCredentials } from '../../accounts/projectCredentials.ts';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import { messageOf } from '../../errors/errorText.ts';
import { postUserMessage } from '../../ground/postMessage.ts';
import { classifyRunnerMessage, type RunnerMessageIntent } from '../../plans/messageIntent.ts';
import { durableFileAssetsFromAttachments, giveFilesToPlan } from '../../plans/planFileAssets.ts';
import { buildAttachmentParts } from '../../runtime/attachments.ts';
import { emitSessionEnd, emitSessionStart } from '../../runtime/sessionRecords.ts';
import { readMobileStartState, readWebStartState, surfaceOf } from '../../runtime/startState.ts';
import { DEFAULT_MAX_ITERATIONS } from '../../sinks/sinkEvents.ts';
import { EXTENSION_HINT } from '../../supervision/supervisorPrompt.ts';
import { trimDanglingToolCalls } from '../../trace/upkeep.ts';
import { PlanChat, type PlanTurn, type Runner } from '../planRun.ts';
import { buildRunnerPrompt } from '../start/runnerPrompt.ts';
import { endsWithStop } from '../start/startRun.ts';
import { startAddress } from '../start/startStages.ts';
import { keepAccounts, withNamedAccounts } from '../start/toldAccounts.ts';
import { openQuestionIn } from '../start/userAnswers.ts';
import { settleFailedChat } from './chatFailure.ts';
import { asksForOtherAccount, mayHaveToAskForSignIn } from './oneRunRole.ts';

/**
 * What the user sent. From keepAccounts on, answerMessage works with a copy whose text is the one
 * that keepAccounts returned.
 */
interface Message {
  text: string;
  attachments: readonly AttachmentMeta[];
}

/** Never fails. */
export async function sendMessage(
  runtime: Runner,
  given: ChatSession,
  plan: TestPlanRecord,
  text: string,
  attachments: AttachmentMeta[],
): Promise<void> {
  const message = { text, attachments };
  // Noted before the ways part, so a later propose_update can name these files whether the message
  // joins a turn, starts a run or opens a chat.
  runtime.attachedFiles.push(...durableFileAssetsFromAttachments(attachments));
  // A run that has its verdict reads nothing any more.
  if (runtime.run?.isDecided) await runtime.runState._runFinished;
  // A run goes before a chat. This is read after the wait above, so a run that has ended by then
  // is not joined.
  const turn = runtime.run ?? runtime.chat;
  try {
    // The await matters here: without it, a failed join would pass by the catch below and reject
    // to the caller.
    if (turn && runtime.isRunning) return await join(turn, message);
    // Reached when no turn is in progress; a launch command sent during one is joined like other
    // words. The plan gets its files first, so the run starts from the record that has them.
    if (isExactLaunchCommand(text)) {
      return await runtime.startRun(given, await giveFiles(runtime, plan, attachments));
    }
  } catch (error) {
    // The screens show it, and the message is still in the user's hands.
    runtime.emit('session:error', { sessionId: given.id, error: messageOf(error) });
    return;
  }
  // The callback sets up the whole turn in one go. If admission does not let it begin, no
  // conversation starts and the message is not posted here. The signal is read after beginRun, so
  // PlanChat holds the one of this turn.
  const { hasBegun } = await runtime.admission.admit('send_message', () => {
    runtime.beginRun();
    runtime.unattendedRun = false;
    runtime.browserSessionId = given.id;
    runtime.chat = new PlanChat(runtime, { session: given, plan, signal: runtime.runAbortSignal! });
  });
  if (hasBegun) await converse(runtime.chat!, message);
}

/** The conversation in progress reads it before the model is asked again. */
function join(turn: PlanTurn, message: Message): Promise<void> {
  const { attachments } = message;
  // Taken before `joining` is replaced below, so it stands for the messages ahead of this one and
  // not for this one too.
  const earlier = turn.joining;
  const give = async () => {
    const posted = await postUserMessage(turn.messageHost, message.text, attachments);
    const text = await keepAccounts(turn, posted, { earlier });
    // The message counts as waiting only once it is posted and its accounts are read; the loop in
    // answerMessage looks at the length of this list.
    turn.userMessages.push([{ text }, ...(await showFiles(turn, attachments))]);
  };
  const giving = give();
  // allSettled never rejects, so whoever awaits `joining` is not stopped by one message that
  // failed; the sender learns of that through `giving`. With a second and a third message under
  // way, it settles when both are done.
  turn.joining = Promise.allSettled([turn.joining, giving]);
  return giving;
}

/**
 * Takes one chat from the user's message to the end of the turn. Failures go to settleFailedChat,
 * and the clearing up below follows in either case.
 */
async function converse(chat: PlanChat, message: Message): Promise<void> {
  const { runtime, session } = chat;
  const { baseDeps } = runtime;
  // The question is read before the message is posted; afterwards the history would already hold
  // the answer to it.
  const answering = readOpenQuestion(chat)
    .then(() => postUserMessage(chat.messageHost, message.text, message.attachments))
    .then(posted => answerMessage(chat, message, posted));
  try {
    await endsWithStop(chat, answering);
  } catch (error) {
    await settleFailedChat(chat, error);
  }
  // From here on, sendMessage finds no chat to join, and the next message opens one of its own.
  runtime.chat = null;
  runtime.endRun();
  // What hung at the stop may yet hand passwords to the browser.
  const takeBack = () => void (runtime.isRunning || runtime.onEndRun());
  // The same function serves success and failure, so late work that rejects is taken care of too.
  // It leaves the runtime alone when a newer turn is already running, as onEndRun would then hit
  // that one.
  if (chat.signal.aborted) answering.then(takeBack, takeBack);
  const { id: sessionId, projectId } = session;
  emitSessionEnd({ sessionId, baseDeps, runState: runtime.runState });
  // Nobody waits for whoever collects the diagnostics.
  baseDeps.sink.flush().catch(() => {});
  if (projectId) runtime.emit('session:coverage-requested', { sessionId, projectId });
}

/** Only the question tells what a bare answer is. */
async function readOpenQuestion(chat: PlanChat): Promise<void> {
  const { runtime, session } = chat;
  const reading = runtime.baseDeps.chatRepo.listMessages(session.id, { withOutlines: false });
  // A history that cannot be read counts as an empty one, so the user still gets an answer.
  chat.openQuestion = openQuestionIn(await reading.catch(() => []));
}

/** With names in the place of passwords. */
function showFiles(turn: PlanTurn, attachments: readonly AttachmentMeta[]): Promise<TracePart[]> {
  const { runtime } = turn;
  // `log` is handed over as a loose function and would lose its runtime without the bind.
  const host = { runtimeName: runtime.runtimeName, log: runtime.log.bind(runtime) };
  return buildAttachmentParts({ ...host, baseDeps: withNamedAccounts(turn) }, [...attachments]);
}

/**
 * Prepares the conversation and then asks the model until no message is waiting. The order counts:
 * accounts are read out of the text first, then the plan gets its files, and after that come the
 * classification and the prompt, which both read the plan.
 */
async function answerMessage(chat: PlanChat, given: Message, posted: ChatMessage): Promise<void> {
  const { runtime } = chat;
  const reading = keepAccounts(chat, posted, { question: chat.openQuestion });
  // A message that arrives while this one is still being read then has it among its earlier ones.
  chat.joining = Promise.allSettled([chat.joining, reading]);
  const message = { ...given, text: await reading };
  // By now, the runtime may be at its next turn.
  chat.signal.throwIfAborted();
  // The next run has a chat of its own, and knows from now on where agents sign in.
  void runtime.readUserPlaces(chat.session).catch(() => {});
  chat.plan = await giveFiles(runtime, chat.plan, message.attachments);
  // The conversation opens with the accounts in them.
  const files = await showFiles(chat, message.attachments);
  // Neither needs the other's result, so they run side by side. What follows needs both:
  // openConversation also fills in the chat's accounts and memory, which showApp reads.
  const [intent] = await Promise.all([classify(chat, message), openConversation(chat)]);
  chat.wantsOtherAccount = asksForOtherAccount(chat, message.text);
  // A wish for another account is an edit, even where the classifier saw none.
  chat.isEdit = chat.wantsOtherAccount || intent === 'edit';
  chat.mayAnswerInWords = chat.openQuestion !== '' || mayHaveToAskForSignIn(chat, message.text);
  runtime.log('info', 'RunnerRuntime', 'Chat message classified', {
    intent: chat.isEdit ? 'edit' : 'explore',
  });
  // Who writes a change needs no browser for it.
  const parts: TracePart[] = chat.isEdit ? [{ text: `User: ${message.text}` }] : await showApp(chat, message);
  parts.push(...files);
  // Taken from the chat only now, because openConversation puts a new session there.
  const { session, signal } = chat;
  // A stop during the reads above ends it here, before the trace gets a user entry that nobody
  // will answer.
  signal.throwIfAborted();
  runtime.conversationTrace.push({ role: 'user', parts });
  await runtime.persistConversationTrace(session, runtime.conversationTrace);

  const { maxIterationsPerTurn, extensionPath } = session.config;
  do {
    signal.throwIfAborted();
    await runtime.runLoop({
      ...surfaceOf(session),
      session,
      maxIterations: maxIterationsPerTurn ?? DEFAULT_MAX_ITERATIONS,
      supervisorHints: extensionPath ? EXTENSION_HINT : undefined,
    });
    // The intent was found for the first message alone; those that joined later have not been
    // classified.
    chat.isEdit = false;
    // A message may still be on its way to the list when the model finishes. Without this wait the
    // list would look empty, the loop would end and the message would stay unanswered.
    await chat.joining;
    // What the user wrote while the last answer was on its way.
  } while (chat.userMessages.length > 0 && runtime.isRunning);
}

/** Files that can be had again later belong to the plan's uploads from now on. */
async function giveFiles(
  { baseDeps: { testPlanV2Repo: plans } }: Runner,
  plan: TestPlanRecord,
  attachments: readonly AttachmentMeta[],
): Promise<TestPlanRecord> {
  const files = durableFileAssetsFromAttachments(attachments);
  const withFiles = (given: TestPlanRecord): TestPlanRecord => {
    const steps = giveFilesToPlan(given.steps, files);
    // Compares by identity, so an unchanged plan comes back as the very same object and keeps its
    // updatedAt. The check below relies on that.
    const isSame = steps.every((step, position) => step === given.steps[position]);
    return isSame ? given : { ...given, steps, updatedAt: Date.now() };
  };
  const changed = withFiles(plan);
  if (!plans || changed === plan) return plan;
  // Passes the function and not the finished record, so the files are added to the record that the
  // repository hands in, instead of overwriting it with this copy.
  await plans.change(plan.id, withFiles);
  return changed;
}

function classify(
  { runtime, plan, signal: abortSignal }: PlanChat,
  { text }: Message,
): Promise<RunnerMessageIntent> {
  const call = { model: runtime.model, meter: runtime.sessionAuxMeter(), abortSignal };
  return classifyRunnerMessage(text, plan.steps, call);
}

/** The prompt is written anew for every message: the plan may have changed since the last one. */
async function openConversation(chat: PlanChat): Promise<void> {
  const { runtime } = chat;
  const { baseDeps, emailState } = runtime;
  const { id: sessionId, projectId } = chat.session;
  // The session is stored first if the repository does not have it yet.
  if (!(await baseDeps.chatRepo.getSession(sessionId))) await baseDeps.chatRepo.upsertSession(chat.session);
  chat.session = await emailState.ensureTestingEmailPolicyAttached(chat.session);
  const [memoryItems, knownIssues, accounts, runs] = await Promise.all([
    baseDeps.memoryRepo.list(projectId),
    baseDeps.issuesRepo.list(projectId, { status: ['confirmed', 'dismissed'] }),
    listTestAccounts(baseDeps, projectId),
    baseDeps.testPlanV2RunRepo.list?.(chat.plan.id),
  ]);
  Object.assign(chat, { memoryItems, accounts });
  await seedSessionCredentials(sessionId, projectId, baseDeps);
  emitSessionStart({ sessionId, baseDeps }, chat.session, { memoryItems, credentials: accounts });

  const trace = await runtime.ensureConversationTraceLoaded(chat.session);
  trimDanglingToolCalls(runtime, trace);
  // The first listed run that is no longer going on; undefined if there is none or the repository
  // cannot list runs.
  const lastRun = runs?.find(({ status }) => status !== 'running');
  const facts = { ...surfaceOf(chat.session), memoryItems, knownIssues, lastRun };
  runtime.systemPromptText = await buildRunnerPrompt(chat, facts);
  // Entry 0 belongs to the prompt. An empty trace grows to one entry, while a trace of five stays
  // at five with a new first one.
  trace.splice(0, 1, { role: 'user', parts: [{ text: runtime.systemPromptText }] });
}

async function showApp(chat: PlanChat, { text }: Message): Promise<TracePart[]> {
  const { runtime, session, plan, memoryItems } = chat;
  const { isMobile, snapshotOnly } = surfaceOf(session);
  // openConversation has put the prompt in and the user's message is not added yet, so a length of
  // 1 means that nothing was said before.
  const isFirstMessage = runtime.conversationTrace.length === 1;
  const opening = `User: ${text}\n`;
  const initialUrl = startAddress(session, plan);
  // The web reader gets a copy of the session with the derived address, so the chat's own config
  // stays as it is. Memory goes along only when there is no address to start from.
  const start = isMobile
    ? await readMobileStartState(runtime, session, { opening, isFirstMessage, task: text })
    : await readWebStartState(
        runtime,
        { ...session, config: { ...session.config, initialUrl } },
        { opening, sourceText: '', sourceLabel: 'step', isFirstMessage },
        { memoryItems: initialUrl ? [] : memoryItems, withSnapshot: true },
      );
  chat.startPage = start.page;
  const parts: TracePart[] = [{ text: start.contextText }];
  // A session that works with snapshots only gets the text without the picture.
  if (start.screenshot && !snapshotOnly) {
    parts.push({ inlineData: { mimeType: 'image/png', data: start.screenshot } });
  }
  return parts;
}
