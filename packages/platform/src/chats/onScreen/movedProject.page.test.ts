/*
 * Drives a real chat controller against a fake agent that notes the address in each session it is
 * handed. The project is stored and loaded with its old address, the chat is resolved and opened,
 * and only then does the project record change. The message sent afterwards has to carry the new
 * address, which depends on the sender renewing the session before it delivers.
 */
import { TypedEmitter } from '@zorvanta/engine-core';
import type { ChatSession, ProjectRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { startPlatform } from '../../lifeCycle/startPlatform.ts';
import { loadProjectsAction } from '../../projects/projects.ts';
import { getPlatform } from '../../services/platformServices.ts';
import { appStore } from '../../state/appStore.ts';
import type { ChatAgent, ChatAgentEvents } from '../turns/chatAgent.ts';
import { setAgentOrchestrator } from '../turns/chatAgents.ts';
import { AssistantSessionController } from './assistantSessionController.ts';
import { resolveChatSession } from './resolveChatSession.ts';

test('what is asked for in an open chat is tested at the address that somebody else has given the project since', async () => {
  const tested: unknown[] = [];
  const agent: ChatAgent = Object.assign(new TypedEmitter<ChatAgentEvents>(), {
    isRunning: false,
    // Notes the address at the moment of the call, so a later change to the session could not hide
    // what the agent was really given.
    sendMessage: async ({ config }: ChatSession) => void tested.push(config.initialUrl),
    stop: async () => {},
    truncateBeforeResubmit: async () => {},
  });
  setAgentOrchestrator({
    getOrCreateAgent: async () => agent,
    getExistingAgent: () => null,
    removeAgent: () => {},
  });
  await startPlatform();
  const { projects } = getPlatform().data;
  const project = { id: 'moved', name: 'Shop', createdAt: 1, updatedAt: 1 } as ProjectRecord;
  await projects.upsert({ ...project, defaultUrl: 'https://old.test' });
  await appStore.set(loadProjectsAction);
  const { id } = await resolveChatSession(project.id);
  const chat = new AssistantSessionController(project.id, id, async () => {});
  const close = chat.open();
  await chat.ready();
  // Goes straight to the records, with no `loadProjectsAction` after it as there was above: the
  // test does not refresh the open chat itself.
  await projects.upsert({ ...project, defaultUrl: 'https://new.test', updatedAt: 2 });
  await chat.sender.say('Test the checkout');
  close();
  expect(tested).toEqual(['https://new.test']);
});
