// The tests of the agents themselves. A run goes on while its page is not shown.
import { childBrowserOf } from '@zorvanta/engine-core';
import { appStore, type ChatAgent, chatRepo, getAgentOrchestrator, getDesktopApi } from '@zorvanta/platform';
import type { ChatMessage, ChatSession } from '@zorvanta/shared-types';
import { atom } from 'jotai';
import { findFailure } from './checkAssertions.ts';
import { fetchTests, SELF_TEST_CONFIG, type SelfTestCase } from './testList.ts';

export type SelfTestStatus = 'running' | 'pass' | 'fail' | 'error';

interface SelfTestResult {
  status: SelfTestStatus;
  /** Where it ran: the page shows the results of all projects. */
  projectId: string;
  /**
   * Set once the session exists, which may be never if creating it fails.
   */
  sessionId?: string;
  /**
   * Steps whose assertions held, counted from the first; the step that failed is not included.
   */
  passedSteps: number;
  durationMs?: number;
  /** Of the conversation at its end. */
  tokenCount: number;
  /** What did not hold, or what went wrong. */
  failure?: string;
}

export interface SelfTestEntry {
  test: SelfTestCase;
  isSelected: boolean;
  /** Absent before the test has run. */
  result?: SelfTestResult;
}

interface SelfTests {
  baseUrl: string;
  /** Agents see no screenshots. */
  snapshotOnly: boolean;
  entries: readonly SelfTestEntry[];
  isLoading: boolean;
  isRunning: boolean;
  error?: string;
}

export const selfTestsAtom = atom<SelfTests>({
  baseUrl: 'http://localhost:3001',
  snapshotOnly: false,
  entries: [],
  isLoading: false,
  isRunning: false,
});

/**
 * Merges into the state as it is at that moment, so fields not named here keep their values.
 */
export const changeSelfTests = (changes: Partial<SelfTests>): void =>
  appStore.set(selfTestsAtom, state => ({ ...state, ...changes }));

/**
 * An id that is no longer in the list changes nothing.
 */
const changeEntry = (id: string, changes: Partial<SelfTestEntry>): void =>
  appStore.set(selfTestsAtom, state => ({
    ...state,
    entries: state.entries.map(entry => (entry.test.id === id ? { ...entry, ...changes } : entry)),
  }));

export const selectTest = (id: string, isSelected: boolean): void => changeEntry(id, { isSelected });

export async function loadSelfTests(): Promise<void> {
  // Read once, so the error below names the address that was tried even if the field has changed
  // since.
  const { baseUrl } = appStore.get(selfTestsAtom);
  changeSelfTests({ isLoading: true, error: undefined });
  try {
    const tests = await fetchTests(baseUrl);
    // Replaces the whole list; earlier selections and results go with it.
    changeSelfTests({ entries: tests.map(test => ({ test, isSelected: false })) });
  } catch (error) {
    console.error('[self-test]', error);
    const message = `Could not connect to self-testing app at ${baseUrl}. Is it running?`;
    changeSelfTests({ entries: [], error: message });
  }
  // Reached after success and failure alike, since the catch above does not throw again.
  changeSelfTests({ isLoading: false });
}

/**
 * Replaced at the start of each run, because an aborted controller cannot be used again.
 */
let stopping = new AbortController();
/**
 * The agent of the test under way, kept here so that stopSelfTests can reach it; undefined between
 * tests.
 */
let agent: ChatAgent | undefined;

/** One after the other. */
export async function runSelfTests(projectId: string, tests: readonly SelfTestCase[]): Promise<void> {
  // No await lies between this check and setting isRunning, so two quick calls cannot both start a
  // run.
  if (appStore.get(selfTestsAtom).isRunning || tests.length === 0) return;
  stopping = new AbortController();
  const { signal } = stopping;
  changeSelfTests({ isRunning: true, error: undefined });
  // Clears the chosen tests up front, so they read as pending until their turn; results of the
  // others stay.
  for (const { id } of tests) changeEntry(id, { result: undefined });
  for (const test of tests) {
    if (!signal.aborted) await runTest(projectId, test, signal);
  }
  changeSelfTests({ isRunning: false });
}

export async function stopSelfTests(): Promise<void> {
  // Aborting comes first: when the stopped agent lets sendMessage return, playSteps must already
  // find the signal aborted.
  stopping.abort();
  await agent?.stop();
}

/**
 * Errors from the session or the steps end up in the result instead of being thrown, so one broken
 * test does not keep the next from running.
 */
async function runTest(projectId: string, test: SelfTestCase, signal: AbortSignal): Promise<void> {
  const startedAt = Date.now();
  const result: SelfTestResult = { status: 'running', projectId, passedSteps: 0, tokenCount: 0 };
  // Stores a copy, as result goes on being changed while the test runs. Step and token counts
  // noted by playSteps therefore show only with the next call.
  const show = () => changeEntry(test.id, { result: { ...result } });
  show();
  try {
    const session = await createSession(projectId, test);
    result.sessionId = session.id;
    show();
    result.failure = await playSteps(session, test, result, signal);
    result.status = result.failure ? 'fail' : 'pass';
  } catch (error) {
    result.status = 'error';
    result.failure = error instanceof Error ? error.message : String(error);
  }
  // A test that had already passed keeps its result; otherwise the stop replaces whatever reason
  // was noted.
  if (signal.aborted && result.status !== 'pass') result.failure = 'Stopped by user';
  result.durationMs = Date.now() - startedAt;
  show();
}

function createSession(projectId: string, { label }: SelfTestCase): Promise<ChatSession> {
  const { snapshotOnly } = appStore.get(selfTestsAtom);
  // Read for each session, and added to the config only when it is on.
  const config = { ...SELF_TEST_CONFIG, ...(snapshotOnly && { snapshotOnly }) };
  return chatRepo.createSession(projectId, config, { title: `Self-Test: ${label}`, kind: 'self_test' });
}

/** Gives the first failure. What comes after it is not sent. */
async function playSteps(
  session: ChatSession,
  { url, steps }: SelfTestCase,
  result: SelfTestResult,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { id: sessionId } = session;
  const agents = getAgentOrchestrator();
  if (!agents) throw new Error('No agents can run here.');
  const current = await agents.getOrCreateAgent(sessionId);
  agent = current;
  // The lead agent has no pages of its own; what it tests is open in the browser of those that it sends out.
  const browserId = childBrowserOf(sessionId);
  // Without the desktop API the agent's own evaluate is asked, if it has one.
  const evaluate = async (expression: string) =>
    getDesktopApi()?.computerUse.evaluate(browserId, expression) ?? current.evaluate?.(expression);

  let messages: ChatMessage[] = [];
  let failure: string | undefined;
  // Refers to the variable, not to one array, so after the reset in the loop it fills the new one.
  const hear = (event: { message: ChatMessage }) => void messages.push(event.message);
  const hearFailure = ({ error }: { error: string }) => {
    failure = error;
  };
  const count = ({ tokenCount }: { tokenCount: number }) => {
    result.tokenCount = tokenCount;
  };
  current.on('message:added', hear);
  current.on('session:error', hearFailure);
  current.on('context:updated', count);
  try {
    for (const { send, assert } of steps) {
      // Catches a stop that came while the agent was still being created, or between two steps.
      signal.throwIfAborted();
      // Each assertion sees only the messages of its own turn; an issue reported in step one does
      // not count for step two.
      messages = [];
      // The URL is given through a function so that a "$" in it is not read as a replacement
      // pattern.
      await current.sendMessage(
        session,
        send.replaceAll('{{url}}', () => url),
      );
      // Errors of the session arrive as an event. Throwing makes the test end as "error", whereas
      // a returned text makes it "fail".
      if (failure) throw new Error(failure);
      // Where a turn breaks off, nothing tells that all of it would have gone well.
      signal.throwIfAborted();
      // Must run before the agent is removed below, as it looks at the page the turn has left
      // open. A step without assertions passes once its turn has ended.
      const missed = assert && (await findFailure(assert, messages, evaluate));
      if (missed) return missed;
      result.passedSteps += 1;
    }
    return undefined;
  } finally {
    // Runs after success, failure and stop alike, and keeps a later stop from reaching an agent
    // that has been removed.
    agent = undefined;
    agents.removeAgent(sessionId);
  }
}
