// A reply in words: nobody tests anything for it.
import type { ChatSession, IssueRecord } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { isOpen } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { dedupeReportedIssues, worstFirst } from '../../issues/sameIssues.ts';
import { generate } from '../../llm/modelClient.ts';
import { emitAuxiliaryLlmUsage } from '../../llm/usage.ts';
import { currentDate } from '../../reading/currentDate.ts';
import { inSentences } from '../../reading/words.ts';
import { geminiToModelMessages } from '../../trace/messageAdapter.ts';
import { logLatency } from '../chat/latency.ts';
import { latestRuns } from '../chat/runsElsewhere.ts';
import { describeRuns, verdictOf } from '../chat/runsInWords.ts';
import { readIssues, UNREAD_ISSUES } from '../chat/storedIssues.ts';
import { decisionsOnLastCard, recallOtherChats } from '../conversation/grounding.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { addInstruction, asksUser, withoutOpenCall } from '../conversation/openConversation.ts';
import { askedInVain } from '../hearing/askedFor.ts';
import type { WishOf } from '../hearing/wish.ts';
import type { LeadAgent } from '../lead.ts';
import { buildBoundaryRefusal, buildSafeCapabilitySummary } from './capability.ts';
import { type CurrentResult, currentResult, tellDay } from './currentResult.ts';
import { PRODUCT_INFO } from './productInfo.ts';

/** What is known of the app, as things stand now. */
interface Records {
  result: CurrentResult;
  /** Each defect once, the worst first. */
  issues: readonly string[];
  runs: readonly ChildState[];
}

interface Answering extends Pick<WishOf<'answer'>, 'mode' | 'asksForVerdict'> {
  /** What agents do meanwhile. Then the question stands in no conversation. */
  work?: string;
}

/** The question stands in the conversation already. */
export async function startAnswerTurn(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
  answering: Answering,
): Promise<void> {
  for (const words of await answerWords(runtime, session, text, answering)) {
    await emitCoordinatorMessage(runtime, session, words);
  }
}

/** People release by the answer, and a model is quick to say yes: what it rests on comes behind it. */
export async function answerWords(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
  { mode, asksForVerdict, work }: Answering,
): Promise<string[]> {
  const situation = work && `THE USER'S MESSAGE:\n${text}\n\n${work}`;
  switch (mode) {
    case 'trace': {
      const records = await readRecords(runtime, session);
      const answer = await answerFromKnowledge(runtime, session, { situation, records, asksForVerdict });
      const facts = asksForVerdict
        ? tellRecords(runtime, records)
        : answer
          ? ''
          : (records.result.forUser ?? NOTHING_KNOWN);
      return [answer, facts].filter(Boolean);
    }
    case 'safe_summary':
      return [await answerAboutProduct(runtime, session, situation)];
    case 'boundary_refusal':
      return [await buildBoundaryRefusal(runtime, session, text)];
  }
}

/** "Run my plans, can we release then?" The lead agent knows what is confirmed, and nothing else of other chats. */
export async function prepareVerdict(runtime: LeadAgent, session: ChatSession): Promise<void> {
  if (!runtime.turn.asksForVerdict) return;
  const { issues } = await readRecords(runtime, session);
  await addInstruction(runtime, session, WORK_FIRST, [listOpen(issues)]);
}

/** For whoever asks that besides something else, and gets no card for it. */
export async function tellWhatIsKnown(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn } = runtime;
  if (!turn.asksForVerdict || turn.findingsPresented || asksUser(turn)) return;
  const records = await readRecords(runtime, session);
  // Those of this turn are told above. An older "All fine" must not be the last word on a failure.
  const ofTurn = Array.from(turn.childStates.values(), ({ run }) => run).filter(run => run !== undefined);
  const hasFailed = ofTurn.some(run => verdictOf(run) !== 'pass');
  const runs = records.runs.filter(({ run }) => !ofTurn.some(({ id }) => id === run?.id));
  const text = tellRecords(runtime, { ...records, runs, result: hasFailed ? {} : records.result });
  if (text) await emitCoordinatorMessage(runtime, session, text);
}

function tellRecords(runtime: LeadAgent, { result: { forUser: latest }, issues, runs }: Records): string {
  // A click on "Re-test issue" names it in its own way.
  const open = askedInVain(runtime).replace(/^\[retest:\S+\] /gm, '');
  const saved = runs.length > 0 && tellRuns(runs);
  const isFailing = runs.some(({ run }) => run && verdictOf(run) === 'fail');
  // Who reads "All fine" first may read no further.
  const results = [
    open && `You have asked for "${open}", and there is no result of that yet.`,
    isFailing && saved,
    latest,
    !isFailing && saved,
  ].filter(Boolean);
  return [
    ...(results.length > 0 || runtime.turn.runCounts
      ? results
      : ['Nothing has been tested in this chat yet.']),
    ...(issues.length > 0 ? [`Open issues of the project:\n${issues.join('\n')}`] : []),
  ].join('\n\n');
}

const tellRuns = (runs: readonly ChildState[]): string => {
  const endedAt = runs.map(({ startTime, endTime = startTime }) => endTime);
  return inSentences([describeRuns(runs), tellDay(Math.min(...endedAt), 'The oldest of these runs')]);
};

const NOTHING_KNOWN = 'I cannot tell that from this chat. If it can be tested, ask me to test it.';

async function answerAboutProduct(
  runtime: LeadAgent,
  session: ChatSession,
  situation: string | undefined,
): Promise<string> {
  const summary = buildSafeCapabilitySummary(session);
  try {
    const publicPages = await readPublicPages(runtime);
    const records = await readRecords(runtime, session);
    return (await answerFromKnowledge(runtime, session, { situation, records, publicPages })) || summary;
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    runtime.log('error', 'CoordinatorRuntime', 'safe_summary_llm_failed', { error: messageOf(error) });
    return summary;
  }
}

/** What the product says of itself in public, where an installation names such pages. */
async function readPublicPages(runtime: LeadAgent): Promise<string | null> {
  try {
    return (await runtime.baseDeps.getProductInfo?.()) ?? null;
  } catch (error) {
    runtime.turn.signal.throwIfAborted();
    const details = { error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', 'safe_summary_product_info_unavailable', details);
    return null;
  }
}

// ---- What the model answers from

const NOBODY_WORKS = `[The user's message ends here. What follows comes from Zorvanta itself.]
ADDITIONAL TURN INSTRUCTION: answer that message in words. No agent works in this turn, so never say that a test has begun or is about to begin.`;
const OTHERS_WORK = `[What follows comes from Zorvanta itself.]
ADDITIONAL INSTRUCTION: the user writes while work is under way, which goes on. Answer the message below in words, with what is known of the work where it asks for that. Promise nothing.`;
const HOW_TO_ANSWER = `\
- Use the language of the message.
- Thanks get one sentence. A greeting gets two, and asks what to test. Anything else gets six at most, and only what was asked, unless it is a text for somebody else, such as a ticket with its steps.
- Tell what this conversation and the records below say, as exactly as they do. If they do not tell, say so.
- Whether something is fine or can be released follows from its verdict, its open issues and what was not tested, and never from a summary alone.
- If something would have to be tested first, say what the user could write to have that done.`;
const RECORDS_FOLLOW =
  '- Below your words the user reads the latest result and the list of all open issues. Say in a sentence or two what follows from them, and do not list them again.';

/** A model takes what it reads last for all that it has to do. */
const WORK_FIRST =
  '[Now do all that the message wants done. Only then say in a sentence or two what follows for a release from what came of it and from these issues. Do not list them again: the user reads them below your words.]';

interface Knowledge extends Pick<Answering, 'asksForVerdict'> {
  situation?: string;
  records: Records;
  publicPages?: string | null;
}

/**
 * One call knows both the chat and the product, since questions touch on both. The instruction comes last, so that the
 * provider finds the conversation before it in its cache.
 */
async function answerFromKnowledge(
  runtime: LeadAgent,
  session: ChatSession,
  { situation, records, publicPages, asksForVerdict }: Knowledge,
): Promise<string> {
  const { model, turn, conversationTrace, systemPromptText } = runtime;
  const occasion = situation ? OTHERS_WORK : NOBODY_WORKS;
  const instruction = [
    [occasion, HOW_TO_ANSWER, ...(asksForVerdict ? [RECORDS_FOLLOW] : [])].join('\n'),
    ...(await describeKnowledge(runtime, session, records)),
    `PRODUCT CONTEXT:\n${PRODUCT_INFO}`,
    ...(publicPages ? [`THE PRODUCT'S PUBLIC PAGES:\n${publicPages}`] : []),
    ...(situation ? [situation] : []),
  ].join('\n\n');
  const startedAt = Date.now();
  const answer = await generate({
    model,
    system: systemPromptText ?? undefined,
    messages: geminiToModelMessages([
      ...withoutOpenCall(conversationTrace.slice(1)),
      { role: 'user', parts: [{ text: instruction }] },
    ]),
    // Some providers refuse a conversation with tool calls in it when the tools are missing.
    tools: runtime.getToolSet(),
    toolChoice: 'none',
    temperature: 0,
    maxOutputTokens: 2048,
    abortSignal: turn.signal,
    providerOptions: { google: { thinkingConfig: { thinkingBudget: 0 } } },
  });
  const durationMs = Date.now() - startedAt;
  emitAuxiliaryLlmUsage(runtime.sessionAuxMeter(), model, answer, { durationMs });
  logLatency(runtime, 'answer_generation_completed', { lane: turn.lane, answerGenerationMs: durationMs });
  return answer.text.trim();
}

async function describeKnowledge(
  runtime: LeadAgent,
  session: ChatSession,
  { result: { forModel: latest }, issues, runs }: Records,
): Promise<string[]> {
  const appMap = await runtime.baseDeps.appMapRepo?.get(session.projectId);
  const earlier = await recallOtherChats(runtime, session, appMap);
  const decisions = decisionsOnLastCard(runtime) ?? [];
  return [
    `TODAY: ${currentDate()}`,
    ...(latest ? [`LATEST RESULT OF THIS CHAT:\n${[latest, ...decisions].join('\n')}`] : []),
    ...(runs.length > 0 ? [`LATEST RUNS OF SAVED PLANS:\n${tellRuns(runs)}`] : []),
    // A test that broke off has left its issues, and no result.
    listOpen(issues),
    ...(earlier ? [earlier] : []),
  ];
}

const listOpen = (issues: Records['issues']): string =>
  `OPEN ISSUES OF THE PROJECT, from all its tests:\n${issues.join('\n') || NONE_OPEN}`;

/** Earlier results are told as they were on their day. */
const NONE_OPEN = 'None. The issues that earlier runs list were dismissed or are mended.';

async function readRecords(runtime: LeadAgent, session: ChatSession): Promise<Records> {
  const { stored, isUnread } = await readIssues(runtime, session.projectId);
  // While others go on, some plans of this turn may have failed already.
  const ended = runtime.chat.unfinished?.children.filter(({ type }) => type === 'runner');
  const runs = await latestRuns(runtime, session, ended);
  const issues = isUnread ? [UNREAD_ISSUES] : describeOpen(stored);
  return { result: await currentResult(runtime, stored, runs), issues, runs };
}

/** Each defect once, as on a findings card, and nothing that the user has dismissed or that is mended. */
function describeOpen(stored: readonly IssueRecord[]): string[] {
  const open = stored.filter(issue => isOpen(issue, stored));
  const seen = open.map(issue => ({ ...toReportedIssue(issue), status: issue.status }));
  return worstFirst(dedupeReportedIssues(seen)).map(({ severity, title, url, status }) => {
    const details = [severity, url && `at ${url}`, status !== 'confirmed' && 'not confirmed yet'];
    return `- ${title} (${details.filter(Boolean).join(', ')})`;
  });
}
