// An Explorer in the middle of a turn, with stores in memory, for tests of single tools.
import type { ChatMessage, ChatSession, IssueRecord, SessionConfig } from '@zorvanta/shared-types';
import type { ExplorerDeps } from '../contracts/explorer.ts';
import type { ToolCallContext, ToolResponse } from '../contracts/loop.ts';
import type { SinkEvent } from '../contracts/sink.ts';
import type { LanguageModel } from '../llm/modelClient.ts';
import { contextOf } from '../runtime/runtime.fixture.ts';
import { ExplorerRuntime } from './explorerRuntime.ts';

/**
 * Everything can be left out. An entry in deps replaces the whole service of that name and is not
 * merged with the one below, so with a chatRepo of its own a test finds the returned messages
 * empty.
 */
export function newExplorer({
  deps,
  config,
  sessionId = 'chat:child-1',
}: {
  deps?: Partial<ExplorerDeps>;
  config?: Partial<SessionConfig>;
  sessionId?: string;
} = {}) {
  const messages: ChatMessage[] = [];
  // Saving only appends: an issue saved twice is listed twice.
  const issues: IssueRecord[] = [];
  const sinkEvents: SinkEvent[] = [];
  // The model is an empty object, so a test whose tool asks the model has to pass one in deps.
  const runtime = new ExplorerRuntime(sessionId, {
    model: {} as LanguageModel,
    sink: { emit: event => void sinkEvents.push(event), flush: async () => {}, destroy() {} },
    chatRepo: {
      getSession: async () => null,
      upsertSession: async () => {},
      updateSessionFields: async () => {},
      addMessage: async message => void messages.push(message),
      listMessages: async id => messages.filter(message => message.sessionId === id),
    },
    authService: { isAuthRequired: () => false, ensureAuthenticated: async () => true },
    memoryRepo: {
      list: async () => [],
      upsert: async () => {},
      // Rejects rather than pretending to save; a tool that gets this far needs a memoryRepo from
      // the test.
      upsertUnique: () => Promise.reject(new Error('Not used here')),
      delete: async () => {},
    },
    issuesRepo: { list: async () => issues, upsert: async issue => void issues.push(issue) },
    isChildAgent: true,
    ...deps,
  });
  runtime.beginRun();
  // The turn starts with one deed on record, as if "Pay" had been clicked.
  runtime.deeds.add('click_at Pay');

  const session: ChatSession = {
    id: sessionId,
    projectId: 'p1',
    title: 'Shop',
    createdAt: 1,
    updatedAt: 1,
    isArchived: false,
    status: 'running',
    config: { model: 'test:model', screenWidth: 1280, screenHeight: 720, ...config },
  };
  // Both flags follow from the config given, so a test sets platform or snapshotOnly once and
  // session and context agree.
  const context: ToolCallContext = {
    ...contextOf(session),
    isMobile: config?.platform === 'mobile',
    snapshotOnly: config?.snapshotOnly === true,
  };
  const call = (name: string, args: Record<string, unknown> = {}) =>
    runtime.handleToolCall({ name, args }, context);
  return {
    runtime,
    session,
    messages,
    issues,
    sinkEvents,
    call,
    /** What the model reads of the call. */
    answerTo: async (name: string, args?: Record<string, unknown>): Promise<ToolResponse> =>
      (await call(name, args)).response,
  };
}
