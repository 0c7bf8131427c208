// A reply in words: nobody tests anything for it.
import type { ChatSession } from '@zorvanta/shared-types';
import { messageOf } from '../../errors/errorText.ts';
import { isOfDefect, isSettled, settlesSighting } from '../../issues/oneDefect.ts';
import { toReportedIssue } from '../../issues/reportIssue.ts';
import { dedupeReportedIssues, worstFirst } from '../../issues/sameIssues.ts';
import { generate } from '../../llm/modelClient.ts';
import { emitAuxiliaryLlmUsage } from '../../llm/usage.ts';
import { geminiToModelMessages } from '../../trace/messageAdapter.ts';
import { logLatency } from '../chat/latency.ts';
import { latestRuns } from '../chat/runsElsewhere.ts';
import { describeRuns } from '../chat/runsInWords.ts';
import { decisionsOnLastCard, recallOtherChats } from '../conversation/grounding.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { withoutOpenCall } from '../conversation/openConversation.ts';
import { askedInVain } from '../hearing/askedFor.ts';
import { isScopeOutRequest } from '../hearing/scopeOut.ts';
import type { AnswerMode } from '../hearing/wish.ts';
import type { LeadAgent } from '../lead.ts';
import { buildBoundaryRefusal, buildSafeCapabilitySummary } from './capability.ts';
import { currentResult } from './currentResult.ts';
import { PRODUCT_INFO } from './productInfo.ts';

/** The question stands in the conversation already. */
export async function startAnswerTurn(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
  mode: AnswerMode,
): Promise<void> {
  await emitCoordinatorMessage(runtime, session, await answerWords(runtime, session, text, mode));
}

/** People release by the answer, and a model is quick to say yes: what it rests on stands below. */
export async function tellLatestVerdict(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { forUser: latest } = await currentResult(runtime, session);
  const issues = await listOpenIssues(runtime, session);
  // A click on "Re-test issue" names it in its own way.
  const open = askedInVain(runtime).replace(/^\[retest:\S+\] /gm, '');
  const runs = await latestRuns(runtime, session);
  const words = [
    ...(latest || runtime.turn.earlierRuns.length === 0
      ? [latest ?? 'Nothing has been tested in this chat yet.']
      : []),
    ...(runs.length > 0 ? [describeRuns(runs)] : []),
    ...(latest && open ? [`You have since asked for "${open}", and there is no result of that yet.`] : []),
    ...(issues.length > 0 ? [`Open issues of the project:\n${issues.join('\n')}`] : []),
  ];
  await emitCoordinatorMessage(runtime, session, words.join('\n\n'));
}

/** `work` is what agents do meanwhile. Then the question stands in no conversation. */
export function answerWords(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
  mode: AnswerMode,
  work?: string,
): Promise<string> {
  const situation = work && `THE USER'S MESSAGE:\n${text}\n\n${work}`;
  switch (mode) {
    case 'trace':
      return answerAboutChat(runtime, session, situation);
    case 'safe_summary':
      return answerAboutProduct(runtime, session, text, situation);
    case 'boundary_refusal':
      return buildBoundaryRefusal(runtime, session, text);
  }
}

const NOTHING_KNOWN = 'I cannot tell that from this chat. If it can be tested, ask me to test it.';

const answerAboutChat = async (
  runtime: LeadAgent,
  session: ChatSession,
  situation: string | undefined,
): Promise<string> =>
  (await answerFromKnowledge(runtime, session, situation)) ||
  ((await currentResult(runtime, session)).forUser ?? NOTHING_KNOWN);

async function answerAboutProduct(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
  situation: string | undefined,
): Promise<string> {
  const summary = buildSafeCapabilitySummary(session, text);
  if (isScopeOutRequest(text)) return summary;
  try {
    const publicPages = await readPublicPages(runtime);
    return (await answerFromKnowledge(runtime, session, situation, publicPages)) || summary;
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
- Thanks get one sentence. A greeting gets two, and asks what to test. Anything else gets six at most, and only what was asked.
- Tell what this conversation and the records below say, as exactly as they do. If they do not tell, say so.
- Whether something is fine or can be released follows from its verdict, its open issues and what was not tested, and never from a summary alone.
- If something would have to be tested first, say what the user could write to have that done.`;

/**
 * One call knows both the chat and the product, since questions touch on both. The instruction comes last, so that the
 * provider finds the conversation before it in its cache.
 */
async function answerFromKnowledge(
  runtime: LeadAgent,
  session: ChatSession,
  situation: string | undefined,
  publicPages: string | null = null,
): Promise<string> {
  const { model, turn, conversationTrace, systemPromptText } = runtime;
  const occasion = situation ? OTHERS_WORK : NOBODY_WORKS;
  const instruction = [
    `${occasion}\n${HOW_TO_ANSWER}`,
    ...(await collectRecords(runtime, session)),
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

async function collectRecords(runtime: LeadAgent, session: ChatSession): Promise<string[]> {
  const appMap = await runtime.baseDeps.appMapRepo?.get(session.projectId);
  const { forModel: latest } = await currentResult(runtime, session);
  const earlier = await recallOtherChats(runtime, session, appMap);
  const decisions = decisionsOnLastCard(runtime) ?? [];
  const issues = await listOpenIssues(runtime, session);
  const runs = await latestRuns(runtime, session);
  return [
    ...(latest ? [`LATEST RESULT OF THIS CHAT:\n${[latest, ...decisions].join('\n')}`] : []),
    ...(runs.length > 0 ? [`LATEST RUNS OF SAVED PLANS:\n${describeRuns(runs)}`] : []),
    // A test that broke off has left its issues, and no result.
    ...(issues.length > 0 ? [`OPEN ISSUES OF THE PROJECT, from all its tests:\n${issues.join('\n')}`] : []),
    ...(earlier ? [earlier] : []),
  ];
}

/** Each defect once, as on a findings card, and nothing that the user has dismissed or that is mended. */
async function listOpenIssues({ baseDeps }: LeadAgent, { projectId }: ChatSession): Promise<string[]> {
  const stored = await baseDeps.issuesRepo.list(projectId);
  const settled = stored.filter(isSettled);
  const open = stored.filter(
    issue =>
      !isSettled(issue) &&
      !settled.some(
        other => settlesSighting(other, issue.detectedAt) && isOfDefect(toReportedIssue(other), issue),
      ),
  );
  const seen = open.map(issue => ({ ...toReportedIssue(issue), status: issue.status }));
  return worstFirst(dedupeReportedIssues(seen)).map(
    ({ severity, title, url, status }) =>
      `- [${severity}] ${title}${url ? ` (at ${url})` : ''}${status === 'confirmed' ? '' : ', not confirmed yet'}`,
  );
}
