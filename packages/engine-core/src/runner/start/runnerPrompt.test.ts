/*
 * Checks the text of the Runner's prompt against the tools that go with it, for runs and for
 * conversations about a plan. The prompt is built from a `PlanRun` or a `PlanChat` plus a few
 * facts, and the tool set from the same facts, so that each name in backticks can be looked up.
 * Further tests compare how the plan, the memory and the last run are printed, and when the tool
 * for reading mail is offered.
 */
import type { PlanStep, SessionConfig, TestPlanV2Run } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { PlanChat } from '../planRun.ts';
import { LAMP_STEPS, newRunner } from '../runner.fixture.ts';
import { toolSetFor } from '../toolSet.ts';
import { buildRunnerPrompt } from './runnerPrompt.ts';

/** The names of all members that a schema has, at any depth. */
function membersOf(schema: unknown): string[] {
  // Ends the descent at plain values such as the `type` of a field.
  if (typeof schema !== 'object' || schema === null) return [];
  const { properties = {} } = schema as { properties?: object };
  // Takes the names under `properties` and then walks through all values, lists included, so that
  // members inside array items and alternatives are found too. A field `a` that holds a field `b`
  // gives both names.
  return [...Object.keys(properties), ...Object.values(schema).flatMap(membersOf)];
}

const web = { isMobile: false, snapshotOnly: false, memoryItems: [], knownIssues: [] };
/** What actions answer with, and the schemas of tools do not tell. */
const ANSWERS = [
  'events',
  'pendingRequests',
  'clickTarget',
  'isHeldBack',
  'unmetRequiredFields',
  'suggestedFiles',
];

const inbox = {
  ...{ enabled: true, canCheckInbox: true, source: 'environment' as const },
  ...{ canonicalEmail: 'qa+1@inbox.test', inboxEmail: 'qa@inbox.test' },
};

/** The limits are a fifth above what is needed today: every request of a run pays for these words. */
test.each([
  { name: 'run', facts: web, isRun: true, maxTokens: 2100 },
  { name: 'run with outlines', facts: { ...web, snapshotOnly: true }, isRun: true, maxTokens: 2100 },
  {
    name: 'run on a phone',
    facts: { ...web, isMobile: true, devicePlatform: 'ios' },
    isRun: true,
    maxTokens: 2100,
  },
  { name: 'conversation', facts: web, isRun: false, maxTokens: 2400 },
])(
  '$name: names no tool and no field that is not there, and stays short',
  async ({ facts, isRun, maxTokens }) => {
    // The inbox is configured so that the tools for it, and what the prompt says of them, are
    // covered as well.
    const config: Partial<SessionConfig> = { testingEmailPolicy: inbox };
    const { runtime, beginRun, store, plan } = newRunner({ config });
    const run = beginRun();
    const signal = new AbortController().signal;
    const chat = new PlanChat(runtime, { session: store.session, plan, signal });
    const prompt = await buildRunnerPrompt(isRun ? run : chat, facts);
    // Takes the same facts as the prompt; with others, the prompt could be measured against tools
    // that its reader doesn't get.
    const tools = toolSetFor(isRun ? { run, chat: null } : { run: null, chat }, facts);
    // The input side of each schema is what a model has to write when it calls the tool.
    const fields = Object.values(tools).flatMap(({ inputSchema }) =>
      membersOf(z.toJSONSchema(inputSchema as z.ZodObject, { io: 'input' })),
    );
    const known = new Set([...Object.keys(tools), ...fields, ...ANSWERS]);
    const named = [...prompt.matchAll(/`([^`]+)`/g)].map(([, name]) => name!);
    // Keeps the next check from passing on an empty list, should the prompt ever stop using
    // backticks.
    expect(named.length).toBeGreaterThan(8);
    expect(named.filter(name => !known.has(name))).toEqual([]);
    // Reckons four characters to a token, so a limit of 2100 leaves room for just under 8400
    // characters.
    expect(prompt.length / 4).toBeLessThan(maxTokens);
  },
);

test('the plan stands there as it is graded and typed', async () => {
  // Each step tries one rule: an account role, a criterion on an action, which must not be
  // printed, a text to enter whose double space must survive, and a check without criteria, which
  // gets one from its own words.
  const steps: PlanStep[] = [
    { type: 'setup', text: 'Sign in', authRole: 'login', credentialRole: 'admin' },
    { type: 'action', text: 'Enter {{timestamp}} as the name', criteria: [{ check: 'Never printed' }] },
    { type: 'action', text: 'Enter the given message', verbatimInput: 'Where  is my fern?' },
    { type: 'verify', text: 'Verify the name is {{timestamp}}' },
    ...LAMP_STEPS,
  ];
  const { beginRun } = newRunner({ steps });
  const userWords = 'Run my tests, but place no orders';
  const run = beginRun({ initialMemory: { 'order number': 'BW-1204' }, userWords });
  run.accounts = [{ name: 'admin', login: 'ann@shop.test' }];
  run.beganSignedIn = true;
  // Set by hand, because `beginRun` is used here without the start that would open the app and
  // leave steps out.
  run.steps[0]!.isSkipped = true;
  const prompt = await buildRunnerPrompt(run, web);
  expect(prompt).toContain(userWords);
  // Taken from the run, since each `{{timestamp}}` has to show the very same value: what step 2
  // enters is what step 4 looks for.
  const stamp = run.timestamp;
  expect(prompt).toContain(
    `1. [SETUP] Sign in (account role: "admin") (already satisfied — session is authenticated; do NOT perform)
2. [ACTION] Enter ${stamp} as the name
3. [ACTION] Enter the given message
   [text to enter] Where  is my fern?
4. [VERIFY] Verify the name is ${stamp}
   1. • the name is ${stamp}
5. [ACTION] Click "Brass lamp"`,
  );
  expect(prompt).toContain('- order number: BW-1204\n');
});

test('who talks about a plan sees it as it is saved, and how its last run ended', async () => {
  const [look] = LAMP_STEPS.slice(1);
  // Unlike in a run, the placeholder must stay as it is and the criteria keep their fields, since
  // here the plan is talked about as something to edit.
  const steps: PlanStep[] = [
    { type: 'setup', text: 'Sign in', authRole: 'login' },
    { type: 'action', text: 'Enter {{unique}} as the name' },
    { ...look!, criteria: [{ check: 'The lamp costs €435.00', expectedValue: '€435.00', strict: true }] },
  ];
  const { runtime, store, plan } = newRunner({ steps });
  const chat = new PlanChat(runtime, { session: store.session, plan, signal: new AbortController().signal });
  // Step 2 passed and is only summed up, while step 3 failed and is printed with its criterion and
  // note.
  const lastRun: TestPlanV2Run = {
    ...{ id: 'run', testPlanId: plan.id, projectId: 'p1', sessionId: 'chat', createdAt: 1, updatedAt: 1 },
    status: 'failed',
    summary: 'The price is wrong.',
    stepResults: [
      { stepIndex: 2, status: 'passed' },
      {
        stepIndex: 3,
        status: 'failed',
        step: look,
        criteriaResults: [
          { check: 'The lamp costs €435.00', strict: true, passed: false, note: 'It costs "€4.35"' },
        ],
      },
    ],
  };
  const prompt = await buildRunnerPrompt(chat, { ...web, lastRun });
  expect(prompt).toContain(`1. [SETUP] Sign in (authRole: "login")
2. [ACTION] Enter {{unique}} as the name
3. [VERIFY] Check the price
   1. The lamp costs €435.00 (expectedValue: "€435.00", strict: true)
`);
  expect(prompt).toContain(`ended as "failed". The price is wrong.
- Step 3 "Check the price": failed.
  - The lamp costs €435.00: It costs "€4.35"
All other steps passed.
`);
  expect(prompt).not.toContain('numbers of that time');
  // Without its first step the plan no longer matches the run: the failed step 3 is now step 2.
  // The prompt then has to say that the results use the old numbers.
  chat.plan = { ...plan, steps: steps.slice(1) };
  expect(await buildRunnerPrompt(chat, { ...web, lastRun })).toContain('numbers of that time');
});

// Two things take the tool away: a policy whose inbox cannot be checked, and an address that the
// user has provided, even if the policy's own inbox could be read.
test.each<[Partial<SessionConfig>, boolean]>([
  [{ testingEmailPolicy: inbox }, true],
  [{ testingEmailPolicy: { ...inbox, canCheckInbox: false } }, false],
  [{ testingEmailPolicy: inbox, userProvidedTestEmail: 'ann@shop.test' }, false],
])('a run is offered an inbox only where it can be read: %j', (config, isOffered) => {
  const tools = toolSetFor({ run: newRunner({ config }).beginRun(), chat: null }, web);
  expect('check_email' in tools).toBe(isOffered);
});
