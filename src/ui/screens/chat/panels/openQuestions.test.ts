/*
 * Checks which questions count as open by running short made-up chats through `findOpenQuestions`.
 * Each case lists the messages and the texts expected back, in order. The helpers build the
 * messages, and a running counter gives them distinct ids and rising times.
 */
import type { ChatMessage } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { findOpenQuestions } from './openQuestions.ts';

let count = 0;
const say = (role: ChatMessage['role'], fields: Partial<ChatMessage> = {}): ChatMessage => {
  count += 1;
  return { id: `m${count}`, sessionId: 'chat', role, timestamp: count, text: 'Text', ...fields };
};
/**
 * The question stands in `actionArgs`, which is what gets read; fields passed in replace the
 * defaults, also the arguments as a whole.
 */
const ask = (question: string, fields: Partial<ChatMessage> = {}) =>
  say('model', { text: question, actionName: 'ask_user', actionArgs: { question }, ...fields });
/**
 * All its questions carry the same id on purpose, so the last check fails if ids are taken over
 * from the agent.
 */
const present = (...texts: string[]) =>
  say('model', {
    actionName: 'present_checkpoint',
    actionArgs: {
      type: 'questions',
      data: { questions: texts.map(text => ({ id: 'same', text, options: [{ label: 'Yes' }] })) },
    },
  });

/**
 * 40 characters, above the 30 from which a common beginning counts as a repetition. Addresses are
 * evened out before comparing, so a different one does not matter, while "Yes?" is too short and
 * stays twice.
 */
const LONG = 'Which of the two accounts at the address';

test.each<[string, ChatMessage[], string[]]>([
  [
    'all of a turn, in their order',
    [ask('Old'), say('user'), ask('One'), present('Two', 'Three')],
    ['One', 'Two', 'Three'],
  ],
  ['none when the user has written on', [ask('One'), say('user')], []],
  ['those behind an answer', [say('user'), ask('One'), say('model'), ask('Two')], ['Two']],
  [
    'those of the lead agent alone',
    [
      say('user'),
      ask('One'),
      ask('Child', { childAgent: { id: 'c1', label: 'Cart', type: 'explorer' } }),
      say('system'),
    ],
    ['One'],
  ],
  [
    'none that nobody waits for',
    [say('user'), ask('One', { actionArgs: { question: 'One', autoApproved: true } })],
    [],
  ],
  [
    'a repeated one in its latest words',
    [say('user'), ask(`${LONG} a@shop.test? Say it`), ask('Yes?'), ask(`${LONG} b@shop.test!`), ask('Yes?')],
    ['Yes?', `${LONG} b@shop.test!`, 'Yes?'],
  ],
])('open questions are %s', (_case, messages, texts) => {
  // No group at all counts as no questions.
  const questions = findOpenQuestions(messages)?.questions ?? [];
  expect(questions.map(({ text }) => text)).toEqual(texts);
  // Each has an answer of its own.
  expect(new Set(questions.map(({ id }) => id)).size).toBe(texts.length);
});
