/*
 * Drives ContextSummary through whole conversations, with a scripted model and a host held in
 * memory. Chat messages and trace entries grow side by side under a fake clock, because the code
 * under test matches the two by time. The tests then look at what is left in the trace, what the
 * model was asked, and what the session has noted. They cover when a summary is due, how one
 * fails, what a restart forgets, and what an edited message takes away.
 */
import type { ChatMessage, ChatSession, TraceEntry } from '@zorvanta/shared-types';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeModel } from '../llm/fakeModel.fixture.ts';
import type { ModelCallAnswer } from '../llm/modelClient.ts';
import { ContextSummary, type ContextSummaryHost } from './contextSummary.ts';

// Time stands still unless a test moves it, so arrival times and the pause after a failure are
// exact to the millisecond.
beforeEach(() => void vi.useFakeTimers({ now: 1000 }));
afterEach(() => void vi.useRealTimers());

/**
 * A finish reason of 'length' marks an answer as cut off, which makes summarizeContext ask a
 * second time with more room (8192 tokens instead of 2048).
 */
const says = (text: string, unified: 'stop' | 'length' = 'stop') =>
  ({
    content: [{ type: 'text', text }],
    finishReason: { unified, raw: unified },
    usage: { inputTokens: { total: 9 }, outputTokens: { total: 3 } },
    warnings: [],
  }) as unknown as ModelCallAnswer;

/** A runtime with as many iterations behind it; in each the user says something, and a click is made and seen. */
function createChat(iterations = 30) {
  // Answers are used up in order, and an Error in the queue is thrown instead. Once the queue is
  // empty, each request gets "Summary n", with n the number of prompts so far, so a test can tell
  // which request wrote a summary.
  const answers: (ModelCallAnswer | Error)[] = [];
  const prompts: string[] = [];
  const model = fakeModel(async ({ prompt }) => {
    prompts.push(JSON.stringify(prompt));
    const answer = answers.shift() ?? says(`Summary ${prompts.length}`);
    if (answer instanceof Error) throw answer;
    return answer;
  });

  const messages: ChatMessage[] = [];
  const session = { id: 's' } as ChatSession;
  const updateSessionFields = vi.fn(async () => {});
  // The first entry has the same text as systemPromptText below. That is how the summary knows it
  // as the prompt and begins cutting at index 1.
  const trace: TraceEntry[] = [{ role: 'user', parts: [{ text: 'You test.' }] }];
  const sink = { emit: vi.fn(), flush: async () => {}, destroy() {} };
  const host = {
    sessionId: 's',
    baseDeps: {
      sink,
      chatRepo: {
        listMessages: async () => [...messages],
        // The same object that the tests hold, so what the code assigns to the session is visible
        // both to them and to the next call.
        getSession: async () => session,
        updateSessionFields,
        addMessage: async () => {},
        upsertSession: async () => {},
      },
    },
    model,
    runAbortSignal: undefined,
    conversationTrace: trace,
    systemPromptText: 'You test.',
    tokenCount: 0,
    ensureConversationTraceLoaded: async () => trace,
    persistConversationTrace: vi.fn(async () => {}),
    // The notice that follows a successful summary arrives in this list too, which is why a test
    // can find it as the last message.
    persistMessage: async (message: ChatMessage) => void messages.push(message),
    emit: vi.fn(),
    log: vi.fn(),
    sessionAuxMeter: () => ({ sink, sessionId: 's' }),
  } satisfies ContextSummaryHost;
  const summary = new ContextSummary(host);

  let iteration = 0;
  const say = (role: ChatMessage['role'], text: string) => {
    // Each message gets a time of its own. With equal times, neither the messages that belong to
    // an entry nor the point of an edit could be told apart.
    vi.advanceTimersByTime(10);
    messages.push({ id: `m${messages.length}`, sessionId: 's', role, text, timestamp: Date.now() });
  };
  const work = async (tokenCount: number) => {
    const name = `<${++iteration}>`;
    say('user', `Ask ${name}`);
    // Read before the model's message moves the clock, so the turn carries exactly the timestamp
    // of the user's message. An edit finds its turn by that number.
    const _userTurnAt = Date.now();
    say('model', `Did ${name}`);
    host.conversationTrace.push(
      { role: 'user', parts: [{ text: `Ask ${name}` }], _userTurnAt },
      { role: 'model', parts: [{ text: `Did ${name}` }] },
    );
    // Even with a count of 0, which is far from due, this call matters: it notes when the new
    // entries arrived, and a later summary relies on that to choose its messages.
    return summary.maybeSummarizeContext(session, { source: 'BaseRuntime', iteration, tokenCount });
  };
  return {
    ...{ answers, prompts, messages, session, host, summary, say, work, updateSessionFields },
    summarize: (tokenCount: number) =>
      summary.maybeSummarizeContext(session, { source: 'BaseRuntime', iteration, tokenCount }),
    async grow() {
      while (iteration < iterations) await work(0);
    },
  };
}

const textsOf = (trace: TraceEntry[]) =>
  trace.flatMap(({ parts }) => parts.flatMap(part => ('text' in part ? [part.text] : [])));

// The prompt and 30 iterations make 61 entries. The last 24 stay, so entries 1 to 36, iterations 1
// to 18, give way to one summary: 61 - 36 + 1 = 26. Each iteration adds two messages, counted from
// m0, so the last one covered is m35.
test('every piece of work is in the summary or in the conversation, and next to nothing in both', async () => {
  const chat = createChat();
  await chat.grow();
  chat.say('user', 'And now this');
  const trace = chat.host.conversationTrace;
  expect(await chat.summarize(200_001)).toBe(true);

  expect(trace).toBe(chat.host.conversationTrace);
  expect(trace).toHaveLength(26);
  expect(textsOf(trace).slice(0, 3)).toEqual([
    'You test.',
    '[CONTEXT SUMMARY from earlier in conversation]\nSummary 1\n[END SUMMARY]',
    'Ask <19>',
  ]);
  const [prompt = ''] = chat.prompts;
  // Prompts are recorded as JSON, so a line break shows up as a backslash and an n.
  expect(prompt).toContain('User: Ask <1>\\nAssistant: Did <1>');
  expect(prompt).toContain('Did <18>');
  expect(prompt).not.toContain('Did <19>');
  expect(prompt).not.toContain('And now this');
  expect(chat.session).toMatchObject({ contextSummary: 'Summary 1', summarizedUpToMessageId: 'm35' });
  expect(chat.messages.at(-1)).toMatchObject({ role: 'system', actionName: 'context_summarized' });
});

test('after a restart, when nobody knows what belongs together, the summary covers all', async () => {
  const chat = createChat();
  await chat.grow();
  // A new instance has no arrival times, so it takes every entry as arriving now and covers all 60
  // messages. Without a known prompt, it accepts the first text of the user as one and leaves it
  // in place.
  const restarted = new ContextSummary({ ...chat.host, systemPromptText: null });
  const options = { source: 'ExplorerRuntime', iteration: 0 };
  // The options below bring no token count, so the session's last one decides.
  chat.session.lastTokenCount = 300_000;
  expect(await restarted.maybeSummarizeContext(chat.session, options)).toBe(true);
  expect(chat.prompts[0]).toContain('Did <30>');
  // The agent is about to learn its prompt from there.
  expect(textsOf(chat.host.conversationTrace)[0]).toBe('You test.');
});

test('a conversation that the model refuses gets shorter at once, and the agent keeps its task', async () => {
  const chat = createChat(1);
  await chat.grow();
  const { conversationTrace: trace } = chat.host;
  const refused = { source: 'BaseRuntime', iteration: 2, isRefused: true };
  // Three entries all fit into the 24 that stay, so there is nothing to take out, refused or not.
  expect(await chat.summary.maybeSummarizeContext(chat.session, refused)).toBe(false);

  const work = Array.from({ length: 40 }, (_, index): TraceEntry => {
    return { role: 'model', parts: [{ text: `Step ${index}` }] };
  });
  trace.push(...work);
  // A refusal overrides the token count, which is 0 here, and the small number of messages. Of 43
  // entries, those from index 19 on stay, and the first of them is Step 16. The request at index 1
  // would be lost, so a copy follows the summary.
  expect(await chat.summary.maybeSummarizeContext(chat.session, refused)).toBe(true);
  expect(textsOf(trace).slice(0, 4)).toEqual([
    'You test.',
    expect.stringContaining('Summary 1'),
    'Ask <1>',
    'Step 16',
  ]);
});

test('a summary that fails changes nothing, and is tried again a little later', async () => {
  const chat = createChat();
  await chat.grow();
  const before = structuredClone(chat.host.conversationTrace);
  // A request that throws, an answer of nothing but blanks, and one that is cut off on both tries.
  // That makes 1 + 1 + 2 = 4 prompts in all.
  const failures = [[new Error('busy')], [says(' ')], [says('1. Sess', 'length'), says('1. Sess', 'length')]];
  for (const failure of failures) {
    chat.answers.push(...failure);
    expect(await chat.summarize(250_000)).toBe(false);
    // This call falls into the pause of 60,000 ms and must not reach the model; otherwise it would
    // use up an answer or add a prompt.
    expect(await chat.summarize(250_000)).toBe(false);
    expect(chat.answers).toEqual([]);
    vi.advanceTimersByTime(60_000);
  }
  expect(chat.prompts).toHaveLength(4);
  expect(chat.host.conversationTrace).toEqual(before);
  expect(chat.session).toEqual({ id: 's' });
  expect(chat.updateSessionFields).not.toHaveBeenCalled();
  expect(chat.messages).toHaveLength(60);

  expect(await chat.summarize(250_000)).toBe(true);
});

test('a summary waits for a long conversation, and the next one for a longer one', async () => {
  const short = createChat(11);
  await short.grow();
  // These reach the chat but not the trace. With 42 messages, more than the required 36, only the
  // number of user entries still holds the summary back: eleven requests and the prompt are not
  // more than 12.
  for (let step = 0; step < 20; step++) short.say('model', 'A child did something');
  expect(await short.summarize(300_000)).toBe(false);
  expect(await short.work(300_000)).toBe(true);

  const chat = createChat();
  await chat.grow();
  expect(await chat.summarize(200_000)).toBe(false);
  // The next summary is measured from this count. It has to grow by a quarter of the threshold,
  // 50,000 tokens, so 279,999 is too early and 280,000 is enough.
  expect(await chat.summarize(230_000)).toBe(true);
  expect(await chat.summarize(279_999)).toBe(false);
  expect(await chat.summarize(280_000)).toBe(true);
  // By now the trace has 26 entries and only the old summary makes way, so its content has to
  // reach the new one through the session.
  expect(chat.prompts[1]).toContain('EXISTING SUMMARY (merge with new information):\\nSummary 1');
});

test('an edited message takes its turn and all later ones out of the conversation', async () => {
  const chat = createChat(5);
  await chat.grow();
  // Three iterations take m0 to m5, so the first message removed is "Ask <4>". Its turn starts at
  // entry 7, and everything from there on goes.
  const [edited] = chat.messages.splice(6);
  await chat.summary.truncateBeforeResubmit(chat.session, edited?.timestamp ?? 0);
  expect(textsOf(chat.host.conversationTrace).slice(-2)).toEqual(['Ask <3>', 'Did <3>']);
  expect(chat.host.persistConversationTrace).toHaveBeenCalledWith(chat.session, chat.host.conversationTrace);
  // No turn starts that late, so the cut falls at the end of the trace and removes nothing.
  await chat.summary.truncateBeforeResubmit(chat.session, Date.now() + 1);
  expect(chat.host.conversationTrace).toHaveLength(7);
});

test('a summary that tells of an edited message gives way to what the chat still has', async () => {
  const chat = createChat();
  await chat.grow();
  await chat.summarize(250_000);
  // The summary reaches up to m35, but only m0 to m3 are left. Since its last message is gone, the
  // prompt stays and a transcript of those four replaces all the rest.
  const [edited] = chat.messages.splice(4);
  await chat.summary.truncateBeforeResubmit(chat.session, edited?.timestamp ?? 0);
  expect(textsOf(chat.host.conversationTrace)).toEqual([
    'You test.',
    expect.stringContaining('\nUser: Ask <1>\nAssistant: Did <1>\nUser: Ask <2>\nAssistant: Did <2>\n'),
  ]);
  expect(chat.session.contextSummary).toBe('');

  await chat.work(0);
  // The transcript was noted as reaching up to m3, so removing m2 and later shows that it, too,
  // tells of something gone. Without that note only the newest turn would be cut, and <2> would
  // remain.
  const [earlier] = chat.messages.splice(2);
  await chat.summary.truncateBeforeResubmit(chat.session, earlier?.timestamp ?? 0);
  expect(textsOf(chat.host.conversationTrace).join()).toContain('Did <1>');
  expect(textsOf(chat.host.conversationTrace).join()).not.toMatch(/<2>|<31>/);
});
