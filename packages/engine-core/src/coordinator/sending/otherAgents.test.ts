/*
 * Plays scripted chats and reads back, from the recorded model requests, what each agent was told
 * of the others before it began. Two tests go through sendMessage with fixed answers for
 * classifier and Explorers; the third fills a turn and the store by hand and calls
 * describeOtherAgents directly. What an agent hears depends on who went out before it, so the
 * order of the scripted calls is part of each case.
 */
import { expect, test, vi } from 'vitest';
import type { ChildState } from '../../contracts/coordinator.ts';
import type { ModelCallOptions } from '../../llm/modelClient.ts';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { CoordinatorTurn } from '../turn.ts';
import { describeOtherAgents } from './otherAgents.ts';

vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'error').mockImplementation(() => {});

/**
 * The typed name stays out of the list, since it comes without pressEnter or submit. The two
 * clicks share their words and are told as one entry, "Send the order (2 times)", although their
 * refs differ.
 */
const ORDERED = [
  callTool('type_text_at', { label: 'Name', text: 'Ann', intent: 'Enter a name' }),
  callTool('click_at', { ref: 'e5', intent: 'Send the order' }),
  callTool('click_at', { ref: 'e7', intent: 'Send the order' }),
  callTool('assistant_v2_report', { status: 'ok', summary: 'It works.', coverage: [] }),
];
const report = callTool('assistant_v2_report', { status: 'ok', summary: 'Done.' });

function newChat() {
  const chat = newCoordinator({
    explorer: task => (task.includes('Test the checkout') ? ORDERED : [report]),
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION') : undefined),
  });
  // Takes the first request that offers the report tool and contains the task, so what the agent
  // knew at its start. It is JSON, where a line break shows as a backslash and an n.
  const told = (task: string) => {
    const isTask = ({ prompt, tools }: ModelCallOptions) =>
      tools?.some(({ name }) => name === 'assistant_v2_report') && JSON.stringify(prompt).includes(task);
    return JSON.stringify(chat.requests.find(isTask)?.prompt);
  };
  return { ...chat, told };
}
const sendTo = (label: string) =>
  callTool('spawn_agent', { type: 'explorer', label, prompt: `Test the ${label.toLowerCase()}` });

test('an agent hears what others have done for the same request, also in the turn before', async () => {
  const chat = newChat();
  chat.script(sendTo('Checkout'), sendTo('Orders'), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test the shop, with one order at most');
  expect(chat.told('Test the checkout')).not.toMatch(/THE AGENTS OF THIS TASK|Other agents/);
  expect(chat.told('Test the orders')).toMatch(
    /- Checkout: Send the order \(2 times\)\\n- Orders: this is you/,
  );

  // From earlier messages only agents with input steps are carried over: Checkout is, while
  // Orders, which merely reported, is not.
  chat.script(sendTo('Coupons'), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'The coupons, too');
  expect(chat.told('Test the coupons')).toContain(
    "- Checkout, before the user's latest message: Send the order",
  );
});

test('who works beside others knows of them, and who is alone is told of nobody', async () => {
  const chat = newChat();
  const aside = (label: string) =>
    callTool('spawn_agent', {
      ...{ type: 'explorer', label, background: true },
      prompt: `Test the ${label.toLowerCase()}`,
    });
  // Both calls have to stand in one answer, because that is what isOneOfSeveral counts.
  chat.script([...aside('Orders'), ...aside('Checkout')], say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'Test the shop');
  // The first one as well, though nobody has begun yet: two that fill one cart would each report a wrong total.
  expect(chat.told('Test the orders')).toContain('Other agents work in the app at the same time');
  expect(chat.told('Test the checkout')).toMatch(
    /- Orders, at work now: nothing so far\\n- Checkout: this is you/,
  );

  chat.script(aside('Search'), say('Done.'));
  await chat.runtime.sendMessage(chat.session, 'The search, too');
  // Checkout's earlier click makes the list two entries long, so it is told. Finding it shows that
  // the warning is missing from a text that is there.
  expect(chat.told('Test the search')).toContain('this is you');
  expect(chat.told('Test the search')).not.toContain('Other agents work');
});

test('the last plan of a long suite has little to read of the others', async () => {
  const { runtime, store } = newChat();
  const turn = new CoordinatorTurn();
  const children = Array.from({ length: 100 }, (_, at) => ({ id: `${at}`, label: `Run: Plan ${at}` }));
  for (const childAgent of children) {
    turn.childStates.set(childAgent.id, { ...childAgent, endTime: 1 } as ChildState);
    const click = { actionName: 'click_at', actionArgs: { label: 'Send the order again. '.repeat(50) } };
    store.messages.push({ ...click, childAgent, sessionId: 'chat', timestamp: Date.now() } as never);
  }
  const told = await describeOtherAgents(runtime, turn, turn.childStates.get('99')!);
  // Each label has 1100 characters, about 110,000 for all. With 100 current agents the limit at an
  // end is min(1000, 10,000 / 2 / 100) = 50, which keeps the whole below 20,000.
  expect(told.length).toBeLessThan(20_000);
  expect(told).toContain('- Run: Plan 0: Send the order');
  turn.end();
});
