/*
 * Checks that one tool definition yields two forms: a declaration for hosts without the model
 * library, and an entry in the library's tool set. Most tests share one large schema and the tool
 * `report` built on it, whose declaration differs from the schema on purpose. The first test
 * compares that declaration in full; the second sends a call through `generate` with a mock model
 * and looks at both the parsed arguments and the schema the model was given. The rest use small
 * tools or faulty differences to pin down order, absence and errors.
 */
import { MockLanguageModelV3 } from 'ai/test';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { generate } from '../llm/modelClient.ts';
import { defineTool, toToolSet, withIntentFields } from './defineTool.ts';
import { toDeclaration, toDeclarations } from './functionDeclarations.ts';

/**
 * Loose, so unknown keys survive parsing. The expected declaration has no keyword for that.
 */
const criterion = z.looseObject({
  criterionIndex: z.number().int().describe('Printed number'),
  check: z.string(),
  strict: z.boolean().optional(),
});

/**
 * The trimming, the minimum length and the rule between fields below leave no trace in the
 * expected declaration, where `credentialRole` is a plain string. They take effect only when
 * arguments are parsed.
 */
const step = z
  .object({
    text: z.string().describe('What to do'),
    type: z.enum(['setup', 'verify']),
    criteria: z.array(criterion).max(8).optional(),
    credentialRole: z.string().trim().min(1).optional(),
  })
  .superRefine((value, context) => {
    // Catches an absent list and an empty one alike, since undefined and 0 are both falsy. A setup
    // step passes without criteria.
    if (value.type === 'verify' && !value.criteria?.length) {
      context.addIssue({ code: 'custom', path: ['criteria'], message: 'needs criteria' });
    }
  });

/** Holds every kind of field that the agents' tools use. */
const schema = z.object({
  reason: z.string().max(200),
  stepIndex: z.number().int().min(1).optional().describe('From 1'),
  inputRole: z.enum(['payload', 'other']).catch('other').default('other').describe('Why it is typed'),
  pressEnter: z.boolean().optional(),
  question: z.string().nullable().optional(),
  steps: z.array(step).describe('In order'),
  draft: z.object({ title: z.string(), first: step.optional() }).nullable().optional(),
  headers: z.record(z.string(), z.string()).optional(),
  purpose: z.literal('verification_code').optional(),
  data: z.union([z.object({ areas: z.array(z.string()) }), z.object({ plans: z.array(z.string()) })]),
});

/**
 * Paths run through lists without an index: `steps.criteria.strict` means that field in each
 * criterion of each step. `data` has to be omitted because a union has no single type to declare.
 * The description replaces "Report the work" in the declaration only.
 */
const tool = defineTool('report', 'Report the work', schema, {
  declaration: {
    omit: ['data', 'steps.criteria.criterionIndex'],
    required: ['stepIndex', 'steps.criteria.strict'],
    defaults: { pressEnter: false },
    description: 'Report',
  },
});

test('a declaration follows from the schema, with its differences and the shared keywords only', () => {
  const type = { type: 'string', enum: ['setup', 'verify'] };
  const text = { type: 'string', description: 'What to do' };
  // The criteria are expected in two shapes: under `steps` with the differences applied, under
  // `draft.first` as the schema has them. Both use the same `step`, so this shows that a
  // difference belongs to a path and not to the shared schema.
  const criteriaOf = (properties: object, required: string[]) => ({
    type: 'array',
    maxItems: 8,
    items: { type: 'object', properties, required },
  });
  const check = { type: 'string' };
  const strict = { type: 'boolean' };
  const criterionIndex = { type: 'number', description: 'Printed number' };
  const credentialRole = { type: 'string' };

  // Strict equality also fails on a key that is present but undefined, so dropped keywords must
  // really be absent. `maxLength` and `maxItems` stay, while the minimum of `stepIndex` goes and
  // its integer becomes a number. `inputRole` is not required because it has a default.
  expect(toDeclaration(tool)).toStrictEqual({
    name: 'report',
    description: 'Report',
    parameters: {
      type: 'object',
      properties: {
        reason: { type: 'string', maxLength: 200 },
        stepIndex: { type: 'number', description: 'From 1' },
        inputRole: {
          type: 'string',
          enum: ['payload', 'other'],
          default: 'other',
          description: 'Why it is typed',
        },
        pressEnter: { type: 'boolean', default: false },
        question: { type: 'string', nullable: true },
        steps: {
          type: 'array',
          description: 'In order',
          items: {
            type: 'object',
            properties: {
              text,
              type,
              criteria: criteriaOf({ check, strict }, ['check', 'strict']),
              credentialRole,
            },
            required: ['text', 'type'],
          },
        },
        draft: {
          type: 'object',
          nullable: true,
          properties: {
            title: { type: 'string' },
            // The same record elsewhere keeps what was left out above.
            first: {
              type: 'object',
              properties: {
                text,
                type,
                criteria: criteriaOf({ criterionIndex, check, strict }, ['criterionIndex', 'check']),
                credentialRole,
              },
              required: ['text', 'type'],
            },
          },
          required: ['title'],
        },
        headers: { type: 'object' },
        purpose: { type: 'string', enum: ['verification_code'] },
      },
      required: ['reason', 'stepIndex', 'steps'],
    },
  });
});

test('the model is offered the whole schema, and its arguments are completed by it', async () => {
  const setup = { text: 'Sign in', type: 'setup', credentialRole: ' admin ' };
  // "invented" is not in the enum and would fail the parse but for `catch`, which turns it into
  // "other". `stepIndex` is left out, which the schema allows though the declaration requires it.
  // `data` fails the first member of the union and matches the second.
  const args = { reason: 'Done', inputRole: 'invented', steps: [setup], data: { plans: [] } };
  const model = new MockLanguageModelV3({
    doGenerate: {
      content: [{ type: 'tool-call', toolCallId: 'call-1', toolName: 'report', input: JSON.stringify(args) }],
      finishReason: { unified: 'tool-calls', raw: undefined },
      usage: {
        inputTokens: { total: 1, noCache: 1, cacheRead: 0, cacheWrite: 0 },
        outputTokens: { total: 1, text: 1, reasoning: 0 },
      },
      warnings: [],
    },
  });

  const { toolCalls } = await generate({
    model,
    messages: [{ role: 'user', content: 'Go' }],
    tools: toToolSet([tool]),
  });

  // The role without its spaces shows that the caller gets the parsed arguments and not the raw
  // JSON of the model.
  expect(toolCalls[0].input).toEqual({
    ...args,
    inputRole: 'other',
    steps: [{ ...setup, credentialRole: 'admin' }],
  });
  // `data` is offered and required here and `stepIndex` is not, so the differences of the
  // declaration do not reach the library's form. Only the listed keys are compared, but `anyOf`
  // must have exactly two entries.
  expect(model.doGenerateCalls[0].tools).toMatchObject([
    {
      name: 'report',
      description: 'Report the work',
      inputSchema: { properties: { data: { anyOf: [{}, {}] } }, required: ['reason', 'steps', 'data'] },
    },
  ]);
});

// The keys are compared as a list of their own because equality of objects ignores their order.
test('narrated actions ask for intent and screen before their own arguments', () => {
  const resize = defineTool('resize', 'Resize', z.object({ width: z.number(), height: z.number() }));
  const narrated = withIntentFields(resize);
  const { parameters } = toDeclaration(narrated);
  expect(parameters.required).toEqual(['intent', 'screen', 'width', 'height']);
  expect(Object.keys(parameters.properties)).toEqual(['intent', 'screen', 'width', 'height']);
});

// In a list such a tool is skipped without a word; asked for directly, it throws and names the
// tool.
test('a tool without a declaration stays out of the list and in the set', () => {
  const ask = defineTool('ask', 'Ask', z.object({}), { declaration: false });
  expect(toDeclarations([ask, tool]).map(({ name }) => name)).toEqual(['report']);
  expect(Object.keys(toToolSet([ask, tool]))).toEqual(['ask', 'report']);
  expect(() => toDeclaration(ask)).toThrow('ask has no declaration');
});

// The second case also omits `data`, or the error of the first case could come up instead. The
// field is called `criterionIndex`, so the path ending in `number` leads nowhere.
test.each([
  ['a field of several types', {}, 'report.data has no single type'],
  [
    'a difference for a renamed field',
    { omit: ['data', 'steps.criteria.number'] },
    'no field steps.criteria.number',
  ],
])('%s is refused', (_, declaration, message) => {
  // This call must not throw, as it stands outside `expect`. The error comes only when
  // `parameters` is read, so a faulty difference stays unnoticed until then.
  const faulty = toDeclaration(defineTool('report', '', schema, { declaration }));
  expect(() => faulty.parameters).toThrow(message);
});
