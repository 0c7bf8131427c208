import type { DesktopAPI } from '@zorvanta/shared/channels';
import type { ModelCallRequest } from '@zorvanta/shared/records';
import { type ChatSession, newId } from '@zorvanta/shared-types';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { modelAnswer } from '../../../engine-core/src/llm/fakeModel.fixture.ts';
import { FakeApp } from '../../../engine-core/src/runner/fakeApp.fixture.ts';
import { deleteProjectAction } from '../lifeCycle/deleteProject.ts';
import { startPlatform } from '../lifeCycle/startPlatform.ts';
import { DEFAULT_SESSION_CONFIG } from '../projects/chatSessionConfig.ts';
import { chatRepo } from '../records/index.ts';
import { getPlatform } from '../services/platformServices.ts';
import { appStore } from '../state/appStore.ts';
import { LocalAgents } from './agentOrchestrator.ts';

const getMemoryInfo = vi.fn(async () => ({ totalMemBytes: 16 * 1024 ** 3 }));
const cleanupSession = vi.fn(async () => {});
const getAllApiKeys = vi.fn(async () => ({ openai: 'key' }));

/** Its model answers with the mark that the user's message holds. */
async function doGenerate({ options }: ModelCallRequest) {
  const prompt = JSON.stringify(options);
  const mark = /chat [AB]/.exec(prompt.slice(prompt.lastIndexOf('greets')))?.[0];
  const text = prompt.includes('Classify the user') ? 'CAPABILITY_QUESTION' : `Hello ${mark}`;
  await new Promise(resolve => setTimeout(resolve, 5));
  return modelAnswer([{ type: 'text', text }]);
}

const host = {
  attachments: { deleteUnreferenced: async () => {} },
  computerUse: { cleanupSession, clearProjectProfile: async () => {} },
  device: {},
  extension: {},
  fileRead: {},
  llm: { doGenerate },
  screencast: { onFrame() {}, start: async () => {}, stop: async () => {} },
  secrets: { getAllApiKeys, listProjectCredentials: async () => [], setSiteSignIn: async () => {} },
  system: { getMemoryInfo },
  videoStorage: { deleteSession: async () => {} },
} as unknown as DesktopAPI;

let agents: LocalAgents;
beforeAll(async () => {
  await startPlatform();
  vi.stubGlobal('desktopAPI', host);
});
beforeEach(() => {
  agents = new LocalAgents(host);
  cleanupSession.mockClear();
});

async function newChat(): Promise<ChatSession> {
  const session = await chatRepo.createSession('p1', {
    ...DEFAULT_SESSION_CONFIG,
    initialUrl: 'https://shop.test/',
  });
  return { ...session, kind: 'assistant_v2' };
}

test('a chat that opens and sends at the same time has one agent, and it ends with its browsers', async () => {
  const { id } = await newChat();
  const [opened, sent] = await Promise.all([agents.getOrCreateAgent(id), agents.getOrCreateAgent(id)]);
  expect(sent).toBe(opened);
  expect(agents.getExistingAgent(id)).toBe(opened);
  const stop = vi.spyOn(opened, 'stop');

  agents.removeAgent(id);
  expect(agents.getExistingAgent(id)).toBeNull();
  await expect.poll(() => cleanupSession).toHaveBeenCalledWith(id);
  expect(stop).toHaveBeenCalled();
});

test('an agent that could not be made is made for the next message', async () => {
  const { id } = await newChat();
  getAllApiKeys.mockRejectedValueOnce(new Error('The keyring is locked'));
  await expect(agents.getOrCreateAgent(id)).rejects.toThrow('keyring');
  expect((await agents.getOrCreateAgent(id)).sessionId).toBe(id);
});

test('the more memory the machine has, the more agents work side by side', async () => {
  const limits: number[] = [];
  for (const gibibytes of [11.9, 12, 16, 20, 64]) {
    getMemoryInfo.mockResolvedValueOnce({ totalMemBytes: gibibytes * 1024 ** 3 });
    const { id } = await newChat();
    limits.push((await agents.getOrCreateAgent(id)).maxConcurrentChildren);
  }
  expect(limits).toEqual([1, 2, 2, 3, 4]);
});

test('two chats at work never hear of each other', async () => {
  const chats = await Promise.all(
    ['chat A', 'chat B'].map(async mark => {
      const session = await newChat();
      const agent = await agents.getOrCreateAgent(session.id);
      const heard = new Set<string>();
      for (const event of ['message:added', 'session:status-changed', 'context:updated'] as const) {
        agent.on(event, ({ sessionId }) => heard.add(sessionId));
      }
      return { mark, session, agent, heard };
    }),
  );
  await Promise.all(
    chats.map(({ agent, session, mark }) => agent.sendMessage(session, `${mark} greets ${mark}`)),
  );
  for (const { mark, session, heard } of chats) {
    expect([...heard]).toEqual([session.id]);
    const messages = await chatRepo.listMessages(session.id);
    expect(messages.map(({ text }) => text)).toEqual([`${mark} greets ${mark}`, `Hello ${mark}`]);
  }
});

test('an agent that wakes up after its project was deleted stores nothing', async () => {
  const session = await newChat();
  const { baseDeps } = await agents.getOrCreateAgent(session.id);
  const { projects, memory } = getPlatform().data;
  await projects.upsert({ id: 'p1', name: 'Shop', defaultUrl: '', createdAt: 1, updatedAt: 1 });
  await baseDeps.memoryRepo.upsertUnique('p1', 'Prices are in euros', 'agent');
  expect(await memory.list({ projectId: 'p1' })).toHaveLength(1);
  await appStore.set(deleteProjectAction, 'p1');

  const message = { id: 'late', sessionId: session.id, role: 'model', timestamp: 1 } as const;
  await expect(async () => baseDeps.chatRepo.addMessage(message)).rejects.toThrow();
  await expect(async () => baseDeps.memoryRepo.upsertUnique('p1', 'Late', 'agent')).rejects.toThrow();
  expect(await memory.list({ projectId: 'p1' })).toEqual([]);
});

test('saved plans that the user asks for run side by side, and each leaves a record of its own', async () => {
  const session = await newChat();
  const titles = ['Open the lamp', 'Open the fern'];
  const { data } = getPlatform();
  for (const title of titles) {
    const steps = [{ type: 'action' as const, text: title }];
    await data.testPlans.upsert({ id: title, projectId: 'p1', title, steps, createdAt: 1, updatedAt: 1 });
  }
  const call = (toolName: string, input: object) => ({
    ...{ type: 'tool-call' as const, toolCallId: newId('call') },
    ...{ toolName, input: JSON.stringify(input) },
  });
  const spawns = titles.map(id =>
    call('spawn_agent', { type: 'runner', test_plan_id: id, background: true }),
  );
  const allRun = Promise.withResolvers<void>();
  let begun = 0;
  vi.spyOn(host.llm, 'doGenerate').mockImplementation(async ({ options: { tools = [], prompt } }) => {
    const names = tools.map(({ name }) => name);
    const told = JSON.stringify(prompt);
    if (names.includes('spawn_agent')) {
      const results = told.match(/Run: Open the \w+.{0,20}completed.*?Run ID: [\w-]+/g);
      return modelAnswer(results ? [{ type: 'text', text: results.join('\n') }] : spawns);
    }
    if (!names.includes('run_complete')) return modelAnswer([{ type: 'text', text: 'QA_RECORDS' }]);
    const done = prompt.filter(({ role }) => role === 'assistant').length;
    // Each reads of the other, and so only their first calls tell them apart.
    if (done === 0 && ++begun === titles.length) allRun.resolve();
    await allRun.promise;
    const intent = 'Do the step';
    const stepResults = [{ stepIndex: 1, status: 'passed', note: 'It opens.' }];
    const work = [
      [call('signal_step', { stepIndex: 1 }), call('click_at', { label: 'Brass lamp', intent })],
      [call('run_complete', { status: 'passed', summary: 'It opens.', stepResults })],
    ];
    return modelAnswer(work[done] ?? work[1]!);
  });
  Object.assign(
    host.computerUse,
    new FakeApp({ '/': { outline: '- link "Brass lamp" [ref=e1]' } }).browser(async () => {}),
  );

  const agent = await agents.getOrCreateAgent(session.id);
  await agent.sendMessage(session, 'Run my saved plans');
  const told = (await chatRepo.listMessages(session.id)).map(({ text }) => text).join('\n');
  for (const testPlanId of titles) {
    const [run, ...others] = await data.testPlanRuns.list({ testPlanId });
    expect(others).toEqual([]);
    expect(run!.status).toMatch(/passed|failed/);
    expect(told).toMatch(new RegExp(`${testPlanId}.*completed: ${run!.status}.*${run!.id}`));
  }
  expect(told).toMatch(/^Saved plans: 2 .*shop\.test/m);
});
