/*
 * Checks both outcomes of reading a tool call: arguments as the schema outputs them, or a refusal
 * that tells the model what to correct. Real tool definitions serve as input, so their limits are
 * tested along with the wording.
 */
import { expect, test } from 'vitest';
import { logObservation, reportIssue, selectCredentialRole } from './agentToolDefs.ts';
import { presentCheckpoint } from './coordinatorToolDefs.ts';
import type { DefinedTool } from './defineTool.ts';
import { readToolArgs } from './readToolArgs.ts';

// The role comes back trimmed and the unknown key is dropped, so a handler sees the schema's
// output and not what was written.
test('a handler gets the arguments as the schema completes them', () => {
  expect(readToolArgs(selectCredentialRole, { role: ' admin ', invented: true })).toEqual({
    args: { role: 'admin' },
  });
});

/**
 * At 240 characters this fact is just short enough. The rows below therefore fail only through the
 * one fact of 241, at index 7 after seven good ones, or through the ninth entry.
 */
const fact = { fact: 'x'.repeat(240), purpose: 'context_only' };

// The last column holds fragments that the refusal must contain, so it may say more. For the
// checkpoint, the union reports errors for each form, and the form with the fewest is explained,
// with its inner path joined to the outer one. The megabyte of text is refused by its JSON length
// before the schema sees it.
test.each<[string, DefinedTool, Record<string, unknown>, string[]]>([
  ['nothing', reportIssue, {}, ['- title: is missing', '- reproSteps: is missing']],
  [
    'wrong types',
    reportIssue,
    { title: ['x'], severity: 'urgent', reproSteps: 'Click' },
    [
      '- title: Invalid input: expected string, received array',
      '- severity: Invalid option: expected one of "high"',
    ],
  ],
  [
    'a fact that is too long',
    logObservation,
    { decision: 'capture', observations: [...Array(7).fill(fact), { ...fact, fact: 'x'.repeat(241) }] },
    ['- observations.7.fact: Too big'],
  ],
  [
    'one fact too many',
    logObservation,
    { decision: 'capture', observations: Array(9).fill(fact) },
    ['- observations: Too big: expected array to have <=8 items'],
  ],
  [
    'one of three forms, incomplete',
    presentCheckpoint,
    { type: 'plan', title: 'Cart', data: { plans: [{ area: 'Cart', focus: [] }] } },
    ['- data.plans.0.url: is missing'],
  ],
  ['a megabyte of text', reportIssue, { title: 'x'.repeat(1_000_000) }, ['and 200000 are allowed']],
])('%s is answered with what to correct', (_, tool, written, expected) => {
  const { refusal } = readToolArgs(tool, written);
  for (const text of expected) expect(refusal).toContain(text);
  // The refusal goes back into the conversation, so it has to stay short even when the call was
  // huge.
  expect(refusal!.length).toBeLessThan(2000);
});
