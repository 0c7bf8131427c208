/*
 * Checks which plan steps the schemas of the three writers accept, and that parsing drops nothing
 * a saved plan holds. Most cases run through all three schemas by variant name, so a rule that
 * holds for some of them only shows in the expected list. Two tests go through the whole inputs of
 * `saveTestPlan` and `proposeUpdate` instead, where steps are nested in a plan or an edit.
 */
import { expect, test } from 'vitest';
import { saveTestPlan } from './coordinatorToolDefs.ts';
import { saved_step_schema, step_schema, step_with_criteria_schema } from './planStepSchemas.ts';
import { proposeUpdate } from './runnerToolDefs.ts';

const schemas = { draft: step_schema, edit: step_with_criteria_schema, saved: saved_step_schema };
type Variant = keyof typeof schemas;
const everywhere: Variant[] = ['draft', 'edit', 'saved'];

/**
 * `matchType`, `grounding` and `basis` are declared in no criteria schema. A plain `z.object`
 * would strip them, and the comparison with the input would fail.
 */
const pinned = {
  check: 'The total is 42',
  strict: true,
  expectedValue: '42',
  matchType: 'number',
  grounding: { value: '42', status: 'confirmed', greens: 3 },
  basis: { compiled: ['total'] },
};

test.each(everywhere)('a criterion keeps what earlier runs learned (%s)', variant => {
  const step = { text: 'Check the total', type: 'verify', criteria: [pinned] };
  expect(schemas[variant].parse(step)).toEqual(step);
});

test('a saved plan that is loaded, changed and saved again keeps its criteria and files', () => {
  const fileAssets = [{ storedPath: 'files/1', originalName: 'invoice.pdf' }];
  const plan = {
    id: 'plan-1',
    title: 'Cart',
    steps: [
      { text: 'Upload the invoice', type: 'action', fileAssets },
      { text: 'Check', type: 'verify', criteria: [pinned] },
    ],
  };
  // `fileAssets` is not declared either, so the step itself has to be loose, not just its
  // criteria.
  expect(saveTestPlan.inputSchema.parse(plan)).toEqual(plan);
});

const login = { text: 'Sign in', type: 'setup', authRole: 'login' };

test.each<{ fault: string; step: object; path?: string; refusedBy: Variant[] }>([
  {
    fault: 'a role without sign-in',
    step: { text: 'Open', type: 'setup', credentialRole: 'admin' },
    path: 'credentialRole',
    refusedBy: everywhere,
  },
  {
    fault: 'a blank role',
    step: { ...login, credentialRole: ' ' },
    path: 'credentialRole',
    refusedBy: everywhere,
  },
  { fault: 'nothing: a role that signs in', step: { ...login, credentialRole: 'admin' }, refusedBy: [] },
  { fault: 'nothing: signing in as an action', step: { ...login, type: 'action' }, refusedBy: [] },
  {
    fault: 'a check without criteria',
    step: { text: 'Check', type: 'verify', criteria: [] },
    path: 'criteria',
    refusedBy: ['draft'],
  },
  { fault: 'no type', step: { text: 'Open' }, path: 'type', refusedBy: ['draft', 'edit'] },
  {
    fault: 'an invented type',
    step: { text: 'Open', type: 'verify-setup' },
    path: 'type',
    refusedBy: everywhere,
  },
])('$fault is refused by $refusedBy', ({ step, path, refusedBy }) => {
  for (const variant of everywhere) {
    const issues = schemas[variant].safeParse(step).error?.issues ?? [];
    // Compares the whole list, so an additional issue fails too. For "no type", draft and edit
    // must give `['type']` and saved `[]`.
    expect(issues.map(issue => issue.path.join('.'))).toEqual(refusedBy.includes(variant) ? [path] : []);
  }
});

// In the last case `authRole: undefined` overrides the "login" spread in before it, which leaves
// the role without a sign-in.
test.each([
  ['one step for one', { action: 'update', stepIndex: 1, newSteps: [login] }, true],
  ['two steps for one', { action: 'update', stepIndex: 1, newSteps: [login, login] }, false],
  ['two more steps', { action: 'add', stepIndex: 1, newSteps: [login, login] }, true],
  [
    'a role without sign-in',
    { action: 'add', stepIndex: 1, newStep: { ...login, authRole: undefined, credentialRole: 'admin' } },
    false,
  ],
])('a proposal of %s, by itself or among others', (_, edit, isValid) => {
  const { inputSchema } = proposeUpdate;
  expect(inputSchema.safeParse({ reason: 'Changed', ...edit }).success).toBe(isValid);
  expect(inputSchema.safeParse({ reason: 'Changed', updates: [edit] }).success).toBe(isValid);
});
