/*
 * Checks how the user's words reach agents and saved plans: what survives shortening, in which
 * order it stands, and what an agent at work hears later. Most tests call the functions on plain
 * data; the last one plays a whole chat against scripted model replies.
 */
import { expect, test } from 'vitest';
import { textOf } from '../../runtime/runtime.fixture.ts';
import { callTool, newCoordinator, say } from '../coordinator.fixture.ts';
import { CoordinatorTurn } from '../turn.ts';
import { describeUserWords, laterWords, wordsBehindRun } from './userWords.ts';

const said = (texts: readonly string[]) => texts.map(text => ({ text }));

test('what was forbidden first is still heard after pasted logs', () => {
  // Each log has 400 lines of 23 characters, over 9,200 in all, so two of them exceed the 12,000
  // that fit and have to be cut. The limits stand at the edges, where a cut in the middle spares
  // them.
  const log = `This came up:\n${'at load (app.js:88:21)\n'.repeat(400)}\nNever delete an account for it.`;
  const userTexts = ['Test the shop, but place no orders', log, log.replace('This', 'That')];
  const told = describeUserWords({ userTexts: said(userTexts), goal: 'Now the search' }, 'Test the search');
  for (const words of ['place no orders', 'This came up', 'Never delete', 'Now the search'])
    expect(told).toContain(words);
  expect(wordsBehindRun({ userTexts: said(userTexts), goal: 'Run my plans' })).toMatch(
    /place no orders.*Run my plans$/s,
  );
});

test('after weeks, a limit in the middle of a sentence is still heard', () => {
  const first =
    'Please go through the whole checkout again, but never press "Order now", the warehouse ships for real';
  // About 19,400 characters in 201 short messages. That is too much for the first pass, but once
  // long messages are capped at 800 the room grows to 30,000, and the 101 characters of the first
  // message stay whole.
  const userTexts = [first, ...Array.from({ length: 200 }, (_, day) => `${day}: ${first.slice(0, 90)}`)];
  expect(
    describeUserWords({ userTexts: said(userTexts), goal: 'Now the search' }, 'Test the search'),
  ).toContain(first);
});

test('agents read all that was said in the order in which it was said, whatever the goal is made of', () => {
  const userTexts = [
    'Test the shop, and order what you like',
    'Place no orders from now on',
    'Now on a phone',
  ];
  // The goal is made of the first and third message. Taking both out leaves only a line break, so
  // it does not count as reworded and is not added at the end, where "order what you like" would
  // follow the ban.
  const goal = `${userTexts[0]}\n${userTexts[2]}`;
  const inOrder = new RegExp(userTexts.join('\\s+'));
  expect(describeUserWords({ userTexts: said(userTexts), goal }, 'Test the shop')).toMatch(inOrder);
  expect(wordsBehindRun({ userTexts: said(userTexts), goal })).toMatch(inOrder);
});

test('who has to keep to a time knows how late it is', () => {
  const turn = Object.assign(new CoordinatorTurn(), { messageAt: Date.now() - 11 * 60_000 });
  const later = laterWords(turn, true);
  expect(later()).toContain('11 min since');
  // The same minute is told once: 11 is no longer more than what was told last, and no new message
  // has come.
  expect(later()).toBe('');
  expect(laterWords(turn)()).toBe('');
});

test('what the user refuses in a whole sentence is heard by later agents with the question', async () => {
  const chat = newCoordinator({
    question: prompt => (prompt.includes('exactly one token') ? say('QA_TASK_CONTINUATION') : undefined),
  });
  const [question, reply] = [
    'Shall I mail all 4,000 readers?',
    'No, please never do that, they are real people',
  ];
  const send = callTool('spawn_agent', { type: 'explorer', label: 'Editor', prompt: 'Test the editor' });
  // `ask_user` ends the first turn, which makes the second message its reply. The agent goes out
  // only in the third turn, so the refusal has to outlast the turn in which it was given.
  chat.script(callTool('ask_user', { question }), say('All right.'), send, say('Done.'));
  for (const text of ['Test the newsletter', reply, 'Now its editor'])
    await chat.runtime.sendMessage(chat.session, text);
  const agent = chat.requests.find(({ tools }) => tools?.some(({ name }) => name === 'click_at'));
  expect(textOf(agent!.prompt)).toContain(`(asked: "${question}") ${reply}`);
});
