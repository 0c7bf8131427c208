// The report with which an Explorer ends its turn.
import { z } from 'zod';
import { REPORT_STATUSES } from '../contracts/explorer.ts';
import { observed_control_malfunction_schema } from './controlMalfunctionSchema.ts';
import { defineTool, toToolSet } from './defineTool.ts';
import { simple_step_schema, step_schema } from './planStepSchemas.ts';

/**
 * `url` is required even where there is none, so a phone sends an empty string and not a missing
 * field. An eleventh entry in `interactive` is refused, not cut off, and fails the whole report.
 */
const discovered_area_schema = z.object({
  name: z.string().describe('Such as "Pricing"'),
  url: z.string().describe('As the browser showed it. Empty on a phone'),
  description: z.string().describe('Forms, content, main features'),
  interactive: z
    .array(z.string())
    .max(10)
    .describe('What a test could use: buttons, fields, switches. No menu or footer links.'),
  requires_auth: z.boolean(),
});

/**
 * `tested` has to be present but may be empty, which leaves room for an area where nothing could
 * be tested.
 */
const coverage_entry_schema = z.object({
  area: z.string(),
  tested: z.array(z.string()),
  notTested: z
    .array(z.string())
    .optional()
    .describe('What belonged to your task and could not be tested, with the reason'),
});

/**
 * Spread into both reports below, so that a turn ends in the same terms whichever one is used.
 * Only `status` is required. The schema does not enforce that "needs_user" comes with a question;
 * `question` may be missing or null in any status.
 */
const endFields = {
  status: z
    .enum(REPORT_STATUSES)
    .describe(
      '"done": the task is finished. "blocked": it is not. "needs_user": you need an answer to `question` first.',
    ),
  summary: z
    .string()
    .optional()
    .describe(
      'Always in your first report. For the user, briefly: what you tested, what came of it, and what you cannot do (run on a schedule). Defects stand beside it',
    ),
  question: z.string().nullable().optional(),
  options: z.array(z.string()).optional().describe('Answers to choose from'),
};
/**
 * This field and the title are single schema objects shared by both reports, so a change of
 * wording or type reaches both.
 */
const reflection = z.string().optional().describe('Your own mistakes and detours, and what misled you');
const planTitle = z.string();

/**
 * `draftTestCase` and `coverage` may be null as well as missing, and a reader has to treat both as
 * not given. If a plan is given, it needs its title and its steps, though the list of steps may be
 * empty.
 */
export const assistant_v2_report_schema = z.object({
  ...endFields,
  draftTestCase: z
    .object({ title: planTitle, steps: z.array(step_schema) })
    .nullable()
    .optional()
    .describe('As TEST PLAN says. Without it only if you never got to see what you were to test.'),
  reflection,
  coverage: z
    .array(coverage_entry_schema)
    .nullable()
    .optional()
    .describe('Each area that you tested, in plain words. All else counts as untested'),
  observedControlMalfunctions: z
    .array(observed_control_malfunction_schema)
    .max(5)
    .optional()
    .describe('Broken controls that no accepted issue tells of'),
  withdrawnIssues: z
    .array(z.string())
    .optional()
    .describe('Ids of defects that you reported and that turned out to be none'),
  extractedValues: z
    .array(z.object({ descriptor: z.string(), value: z.string() }))
    .max(10)
    .optional()
    .describe('What you were sent to read off the page, letter by letter'),
});

/**
 * The paths under `omit` concern the declaration only: the schema above still has these fields, so
 * a report that contains them parses and keeps them. A dotted path goes through the list of steps
 * without an index, so it means the field in each step. Renaming a field in the step schema calls
 * for the same change here, because the paths are plain strings.
 */
export const assistant_v2_report = defineTool(
  'assistant_v2_report',
  'End your turn with your result.',
  assistant_v2_report_schema,
  {
    declaration: {
      omit: [
        'options',
        'coverage',
        'draftTestCase.steps.criteria.expectedValue',
        'draftTestCase.steps.criteria.factKind',
      ],
    },
  },
);

/** Of an agent that maps the app: its plan opens the pages that it found, and needs no more rules than that. */
const discoveryReport = defineTool(
  'assistant_v2_report',
  'End your turn with the map of the app.',
  z.object({
    ...endFields,
    discoveredAreas: z.array(discovered_area_schema).optional().describe('Each page that you visited'),
    draftTestCase: z
      .object({ title: planTitle, steps: z.array(simple_step_schema) })
      .nullable()
      .optional()
      .describe(
        'A smoke test, titled "Smoke: …": opens the address or the app that you were given, then the main pages, each followed by a "verify" step that the page is there',
      ),
    reflection,
  }),
);
/**
 * Has the same tool name as the full report, so the two cannot stand in one set that is keyed by
 * name. It is therefore a set of its own, to be given in place of the other.
 */
export const DISCOVERY_REPORT = toToolSet([discoveryReport]);
