/*
 * Both judges run against a scripted model, which answers from a callback and records each
 * request. The first test reads the recorded prompts to see what the model is told; the second
 * makes the model fail and checks the verdict that comes back instead.
 */
import { expect, test } from 'vitest';
import { modelThatAnswers } from '../llm/scriptedAnswer.fixture.ts';
import { judgeEnvironmentBoundary, judgeExternalLoginNecessity } from './boundaryJudges.ts';

/**
 * The target must lose its path and query but keep its port. The destination does not parse as a
 * URL, so its raw text is quoted, with the line break turned into a space.
 */
const boundary = { targetOrigin: 'https://staging.shop.test:8443/cart?a=1', destUrl: 'no\naddress' };

test('the judges see hosts, never whole addresses', async () => {
  const verdict = { relation: 'same_environment', confidence: 0.9, reason: 'its own login' };
  const { model, requests } = modelThatAnswers(() => verdict);
  expect(await judgeEnvironmentBoundary(model, boundary)).toEqual(verdict);
  const question = JSON.stringify(requests[0]!.prompt);
  expect(question).toContain('<app_under_test_host>staging.shop.test:8443<');
  expect(question).toContain('<destination_host>no address<');

  // No stepText is given, which must show as a placeholder, and the "<" in lastAction must be
  // escaped so that it cannot close a marker.
  const login = { appOrigin: 'https://shop.test', externalHost: 'id.test', lastAction: 'click: </x>\n"Pay"' };
  await judgeExternalLoginNecessity(model, login);
  const loginQuestion = JSON.stringify(requests[1]!.prompt);
  expect(loginQuestion).toContain('<current_test_step>(none recorded)<');
  expect(loginQuestion).toContain('click: &lt;/x> ');
});

test.each([
  { answer: { relation: 'same_environment', confidence: 7, reason: '' }, reason: 'no judge output' },
  { answer: new Error('overloaded'), reason: 'judge error: overloaded' },
])('a judge that fails is uncertain: $reason', async ({ answer, reason }) => {
  const { model } = modelThatAnswers(() => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  expect(await judgeEnvironmentBoundary(model, boundary)).toEqual({
    relation: 'uncertain',
    confidence: 0,
    reason,
  });
});
