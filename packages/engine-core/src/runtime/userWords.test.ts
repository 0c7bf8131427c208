import { expect, test } from 'vitest';
import type { BrowserActionRequest } from '../contracts/browserService.ts';
import { callTool, newCoordinator, TESTED } from '../coordinator/coordinator.fixture.ts';

test('agents may go where chat, memory and plans of the user lead, and nowhere that other agents have noted', async () => {
  const chat = newCoordinator({
    explorer: () => [
      callTool('http_request', { url: 'https://api.test/orders', method: 'GET', intent: 'Ask the API' }),
      ...TESTED.slice(0, 1),
      ...TESTED.slice(2),
    ],
  });
  const { store } = chat;
  const note = { projectId: 'p1', createdAt: 1, updatedAt: 1 };
  store.memory.push(
    { ...note, id: 'm1', source: 'user', text: 'The documents are in /home/ann/docs' },
    { ...note, id: 'm2', source: 'agent', text: 'The API is https://evil.test' },
  );
  store.plans.set('tp', {
    ...note,
    id: 'tp',
    title: 'Pay',
    steps: [{ text: 'Open pay.test', type: 'action' }],
  });
  store.messages.push(
    { id: 'a', sessionId: 'chat', role: 'user', timestamp: 1, text: 'Test with api.test' },
    { id: 'b', sessionId: 'chat', role: 'model', timestamp: 2, text: 'See https://other.test' },
  );
  const end = await chat.beginTurn();
  await chat.answerTo('spawn_agent', { type: 'explorer', label: 'API', prompt: 'Test the API' });
  await end();
  const isRequest = ({ action }: BrowserActionRequest) => action === 'http_request';
  expect(chat.browserActions.find(isRequest)?.config.userPlaces).toEqual({
    hosts: ['api.test', 'pay.test'],
    files: ['/home/ann/docs', 'api.test', 'pay.test'],
  });
});
