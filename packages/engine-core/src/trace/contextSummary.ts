// Long conversations outgrow their model. The older part then gives way to a summary that the model writes itself.
import { type ChatMessage, type ChatSession, newId, type TraceEntry } from '@zorvanta/shared-types';
import type { MeteringContext } from '../contracts/metering.ts';
import type { BaseDeps, ContextSummaryOptions } from '../contracts/runtime.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { messageOf } from '../errors/errorText.ts';
import { addMessage, type MessageHost } from '../ground/postMessage.ts';
import { generateText, type LanguageModel, type ModelAnswer } from '../llm/modelClient.ts';
import { emitAuxiliaryLlmUsage } from '../llm/usage.ts';
import { CONTEXT_SUMMARIZATION_THRESHOLD } from '../sinks/sinkEvents.ts';
import { isFunctionResponsePart, isTextPart } from './parts.ts';
import { summaryPrompt, toTranscript } from './summaryPrompt.ts';
import { countUserMessages } from './upkeep.ts';

/** By how much a conversation has to grow before it is summarised again. */
const RETRIGGER_TOKENS = Math.floor(CONTEXT_SUMMARIZATION_THRESHOLD * 0.25);
export const WORKING_MEMORY_USER_MESSAGES = 12;
const WORKING_MEMORY_CHAT_MESSAGES = WORKING_MEMORY_USER_MESSAGES * 3;
const WORKING_MEMORY_ENTRIES = WORKING_MEMORY_USER_MESSAGES * 2;
/** A model that cannot answer now would hold up every iteration. */
const PAUSE_AFTER_FAILURE_MS = 60_000;
/** Some 100,000 tokens. */
const MAX_TRANSCRIPT_CHARS = 400_000;

export interface ContextSummaryHost extends MessageHost {
  readonly baseDeps: Pick<BaseDeps, 'sink' | 'chatRepo'>;
  readonly model: LanguageModel;
  readonly runAbortSignal: AbortSignal | undefined;
  readonly conversationTrace: TraceEntry[];
  readonly systemPromptText: string | null;
  readonly tokenCount: number;
  ensureConversationTraceLoaded(session: ChatSession): Promise<TraceEntry[]>;
  persistConversationTrace(session: ChatSession, trace: TraceEntry[]): Promise<void>;
  log(level: LogLevel, source: string, msg: string, data?: unknown): void;
  sessionAuxMeter(): MeteringContext;
}

export class ContextSummary {
  lastContextSummaryTokenCount = 0;
  lastContextSummaryMessageId: string | undefined;
  readonly #host: ContextSummaryHost;
  #pausedUntil = 0;
  /** By when an entry and the chat messages that belong to it were there. */
  readonly #arrivedBy = new WeakMap<TraceEntry, number>();

  constructor(host: ContextSummaryHost) {
    this.#host = host;
  }

  /** Called after every iteration. Nothing leaves the conversation before its summary is there. */
  async maybeSummarizeContext(session: ChatSession, options: ContextSummaryOptions): Promise<boolean> {
    const host = this.#host;
    const { conversationTrace: trace, baseDeps } = host;
    this.#noteArrivals(trace);
    const tokenCount = options.tokenCount ?? session.lastTokenCount ?? host.tokenCount;
    const isLong = this.#isDue(tokenCount) && countUserMessages(trace) > WORKING_MEMORY_USER_MESSAGES;
    if (!isLong && !options.isRefused) return false;
    const firstEntry = startsWithSystemPrompt(trace, host.systemPromptText) ? 1 : 0;
    const firstKept = Math.max(firstEntry, trace.length - WORKING_MEMORY_ENTRIES);
    const messages = await baseDeps.chatRepo.listMessages(session.id, { withOutlines: false });
    // What the model has refused must lose something, even when few words were exchanged.
    if (options.isRefused ? firstKept === firstEntry : messages.length <= WORKING_MEMORY_CHAT_MESSAGES) {
      return false;
    }

    host.log('info', options.source, 'Token count exceeds threshold', {
      tokenCount,
      iteration: options.iteration,
    });
    baseDeps.sink.emit({
      kind: 'agent_lifecycle',
      event: 'context_summarized',
      ts: Date.now(),
      sessionId: host.sessionId,
      iteration: options.iteration,
      details: `tokenCount=${tokenCount}`,
    });

    const covered = this.#messagesUpTo(trace.slice(firstEntry, firstKept).at(-1), messages);
    const summary = await this.summarizeContext(session, covered);
    if (!summary) {
      this.#pausedUntil = Date.now() + PAUSE_AFTER_FAILURE_MS;
      return false;
    }

    const fields = { contextSummary: summary, summarizedUpToMessageId: covered.at(-1)?.id };
    // On the record too: a runtime that stores its whole session would write the old summary back.
    Object.assign(session, fields);
    await baseDeps.chatRepo.updateSessionFields(session.id, fields);
    const request = requestBefore(trace, firstKept);
    trace.splice(firstEntry, firstKept - firstEntry, summaryEntry(summary), ...request);
    this.lastContextSummaryTokenCount = tokenCount;
    this.lastContextSummaryMessageId = fields.summarizedUpToMessageId;
    await host.persistConversationTrace(session, trace);
    await this.#announce(session);
    return true;
  }

  /** The new summary, merged with the session's last one. Empty when the model gave none, or only half of it. */
  async summarizeContext(session: ChatSession, messages: ChatMessage[]): Promise<string> {
    const host = this.#host;
    host.log('info', 'BaseRuntime', 'Summarizing context', { sessionId: session.id });
    const prompt = summaryPrompt(session.contextSummary, transcriptFor(session, messages));
    try {
      let answer = await this.#ask(prompt, 2048);
      // Models that think first may have had little left to write with.
      if (answer.finishReason === 'length') answer = await this.#ask(prompt, 8192);
      if (answer.finishReason === 'length') throw new Error('The summary was cut off');
      const summary = answer.text.trim();
      if (!summary) throw new Error('The model gave no summary');
      return summary;
    } catch (error) {
      host.log('error', 'BaseRuntime', 'Summarization failed', { error: messageOf(error) });
      return '';
    }
  }

  /** The chat no longer has the message of that time, nor any later one: the model must not remember them either. */
  async truncateBeforeResubmit(session: ChatSession, messageTimestamp: number): Promise<void> {
    const host = this.#host;
    const { chatRepo } = host.baseDeps;
    const trace = await host.ensureConversationTraceLoaded(session);
    if (trace.length === 0) return;
    const { summarizedUpToMessageId: coveredId } = (await chatRepo.getSession(session.id)) ?? session;
    const messages = (await chatRepo.listMessages(session.id, { withOutlines: false })).filter(
      ({ timestamp }) => timestamp < messageTimestamp,
    );
    if (coveredId && !messages.some(({ id }) => id === coveredId)) {
      // The summary tells of what is gone, and nobody can cut it. What the chat still has takes its place.
      const transcript = toTranscript(messages);
      trace.splice(1, trace.length, ...(transcript ? [summaryEntry(transcript)] : []));
      // Noted like a summary's: the next edit may reach into this text, too.
      const fields = { contextSummary: '', summarizedUpToMessageId: messages.at(-1)?.id ?? '' };
      Object.assign(session, fields);
      await chatRepo.updateSessionFields(session.id, fields);
      this.lastContextSummaryTokenCount = 0;
      this.lastContextSummaryMessageId = undefined;
    } else {
      const earlierTurns = messages.filter(({ role }) => role === 'user').length;
      trace.splice(startOfTurn(trace, messageTimestamp, earlierTurns));
    }
    await host.persistConversationTrace(session, trace);
  }

  #isDue(tokenCount: number): boolean {
    if (tokenCount <= CONTEXT_SUMMARIZATION_THRESHOLD || Date.now() < this.#pausedUntil) return false;
    const { lastContextSummaryMessageId: lastId, lastContextSummaryTokenCount: lastCount } = this;
    return !lastId || tokenCount >= lastCount + RETRIGGER_TOKENS;
  }

  #noteArrivals(trace: TraceEntry[]): void {
    const now = Date.now();
    for (let index = trace.length - 1; index >= 0; index--) {
      const entry = trace[index] as TraceEntry;
      if (this.#arrivedBy.has(entry)) return;
      this.#arrivedBy.set(entry, now);
    }
  }

  /** All that the remaining entries do not tell. Where that is not known exactly, rather too much than too little. */
  #messagesUpTo(lastToGo: TraceEntry | undefined, messages: ChatMessage[]): ChatMessage[] {
    const arrivedBy = lastToGo ? (this.#arrivedBy.get(lastToGo) ?? Number.POSITIVE_INFINITY) : 0;
    let end = messages.findLastIndex(({ timestamp }) => timestamp <= arrivedBy) + 1;
    // What the user has just asked for is not part of the past yet.
    if (end === messages.length) end = messages.findLastIndex(({ role }) => role !== 'user') + 1;
    return messages.slice(0, Math.max(end, messages.length - WORKING_MEMORY_CHAT_MESSAGES));
  }

  async #ask(prompt: string, maxOutputTokens: number): Promise<ModelAnswer> {
    const { model, runAbortSignal: abortSignal } = this.#host;
    const startedAt = Date.now();
    const answer = await generateText({
      model,
      prompt,
      temperature: 0.1,
      maxOutputTokens,
      maxRetries: 2,
      abortSignal,
    });
    const durationMs = Date.now() - startedAt;
    emitAuxiliaryLlmUsage(this.#host.sessionAuxMeter(), model, answer, { durationMs });
    return answer;
  }

  async #announce(session: ChatSession): Promise<void> {
    await addMessage(this.#host, {
      id: newId('msg'),
      sessionId: session.id,
      role: 'system',
      actionName: 'context_summarized',
      text: 'Chat context summarized',
      timestamp: Date.now(),
    });
  }
}

function startsWithSystemPrompt([first]: TraceEntry[], systemPromptText: string | null): boolean {
  const part = first?.role === 'user' ? first.parts[0] : undefined;
  if (!part || !isTextPart(part)) return false;
  // After a restart, agents learn their prompt from this very entry, once the conversation is summarised.
  return systemPromptText === null || part.text === systemPromptText;
}

const SUMMARY_OPENING = '[CONTEXT SUMMARY from earlier in conversation]';

const summaryEntry = (summary: string): TraceEntry => ({
  role: 'user',
  parts: [{ text: `${SUMMARY_OPENING}\n${summary}\n[END SUMMARY]` }],
});

/** The entry stands for all that was said before it. */
export function isSummaryEntry({ parts: [first] }: TraceEntry): boolean {
  return first !== undefined && isTextPart(first) && first.text.startsWith(SUMMARY_OPENING);
}

/** What the agent is working on stays word for word: a summary may lose what exactly was asked. */
function requestBefore(trace: TraceEntry[], firstKept: number): TraceEntry[] {
  const index = trace.findLastIndex(({ _userTurnAt }) => _userTurnAt !== undefined);
  const request = trace[index];
  // A copy, since the time at which the original arrived does not tell any more what stands before it.
  return request && index < firstKept ? [{ ...request }] : [];
}

/** Chats that go on for weeks outgrow the summary's own request. The last summary knows their beginning. */
function transcriptFor(session: ChatSession, messages: ChatMessage[]): string {
  const transcript = toTranscript(messages);
  if (transcript.length <= MAX_TRANSCRIPT_CHARS) return transcript;
  const { contextSummary, summarizedUpToMessageId } = session;
  const firstNew = contextSummary ? messages.findIndex(({ id }) => id === summarizedUpToMessageId) + 1 : 0;
  // A request that is still too long would fail every time, and the conversation would never get shorter.
  return toTranscript(messages.slice(firstNew)).slice(-MAX_TRANSCRIPT_CHARS);
}

/** The length of the conversation when it does not reach that turn. */
function startOfTurn(trace: TraceEntry[], messageTimestamp: number, earlierTurns: number): number {
  const isMarked = trace.some(entry => entry._userTurnAt !== undefined);
  const starts = trace.flatMap((entry, index) => {
    if (isMarked) return (entry._userTurnAt ?? 0) >= messageTimestamp ? [index] : [];
    return index > 0 && isPlainText(entry) ? [index] : [];
  });
  return starts[isMarked ? 0 : earlierTurns] ?? trace.length;
}

const isPlainText = ({ role, parts }: TraceEntry): boolean =>
  role === 'user' && parts.some(isTextPart) && !parts.some(isFunctionResponsePart);
