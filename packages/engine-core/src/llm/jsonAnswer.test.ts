/*
 * Checks which value readJsonAnswer finds in fenced, chatty, nested and cut-off answers.
 */
import { expect, test } from 'vitest';
import { readJsonAnswer } from './jsonAnswer.ts';

// In the fourth row {braces} fails to parse, so the search goes on behind it.
test.each([
  ['```json\n{"title":"Offer"}\n```', { title: 'Offer' }],
  ['```\n[{"title":"Offer"}]\n```', [{ title: 'Offer' }]],
  ['Here you are: {"text":["{ and \\"}\\""]} Anything {else}?', { text: ['{ and "}"'] }],
  ['In {braces}: {"a":{"b":1}}', { a: { b: 1 } }],
  ['{"text":["Total', undefined],
  ['I cannot tell.', undefined],
  ['', undefined],
])('%j', (answer, value) => {
  expect(readJsonAnswer(answer)).toEqual(value);
});
