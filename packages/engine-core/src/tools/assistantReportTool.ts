// The report with which an Explorer ends its turn.
import { z } from 'zod';
import { observed_control_malfunction_schema } from './controlMalfunctionSchema.ts';
import { defineTool } from './defineTool.ts';
import { buildStepSchema } from './planStepSchemas.ts';

const discovered_area_schema = z.object({
  name: z.string().describe('Short area name, e.g. "Pricing"'),
  url: z.string().describe('The URL actually visited, e.g. "/en/pricing"'),
  description: z.string().describe('What the page contains: forms, content, key features'),
  interactive: z
    .array(z.string())
    .max(10)
    .describe(
      'Buttons, toggles, form fields: up to 10 actionable testing targets, before navigation and footer links',
    ),
  requires_auth: z.boolean(),
});

const coverage_entry_schema = z.object({
  area: z.string().describe('The surface name'),
  tested: z.array(z.string()).describe('Scenarios covered'),
  notTested: z.array(z.string()).optional().describe('What was skipped and why'),
});

const buildDraftSchema = (isMobile: boolean) =>
  z.object({
    title: z
      .string()
      .describe(
        'Extremely short title, 3-5 words. Use abbreviations, e.g. "Auth Flow". Never use the words "Test", "Verify", "Check".',
      ),
    steps: z
      .array(buildStepSchema(isMobile))
      .describe(
        'Sequential steps. Use type=setup for reusable preconditions (login, navigation), type=action for test-specific actions, type=verify for assertions.',
      ),
  });

export const buildAssistantReportSchema = (isMobile = false) =>
  z.object({
    status: z.enum(['ok', 'blocked', 'needs_user', 'done']),
    summary: z.string(),
    question: z.string().nullable().optional(),
    options: z
      .array(z.string())
      .optional()
      .describe(
        'Only with status "needs_user": discrete answer choices shown as buttons. A "Chat about it" choice is added automatically. Omit for an open question.',
      ),
    draftTestCase: buildDraftSchema(isMobile)
      .nullable()
      .optional()
      .describe(
        `Self-contained, executable test plan. All steps run sequentially from ${isMobile ? 'the app launch screen' : 'a blank browser'}.`,
      ),
    reflection: z
      .string()
      .describe(
        'Brief self-assessment: What mistakes did you make? Wrong clicks, backtracking, wasted steps? What would you do differently?',
      ),
    discoveredAreas: z
      .array(discovered_area_schema)
      .nullable()
      .optional()
      .describe(
        'Only for discovery or mapping runs that visited several pages: one entry per distinct page visited.',
      ),
    coverage: z
      .array(coverage_entry_schema)
      .nullable()
      .optional()
      .describe('One entry per application area tested, in plain language a QA lead would understand.'),
    observedControlMalfunctions: z
      .array(observed_control_malfunction_schema)
      .max(5)
      .optional()
      .describe(
        'Structured evidence for enabled controls that were interacted with and confirmed broken but were not already reported via report_issue. Omit when no such malfunction was observed.',
      ),
    extractedValues: z
      .array(z.object({ descriptor: z.string(), value: z.string() }))
      .max(10)
      .optional()
      .describe(
        'Fill only when the objective asked to find, copy, extract or read a specific value: the exact values, verbatim as shown on the page. Omit otherwise.',
      ),
  });

export const buildAssistantReportTool = (isMobile = false) =>
  defineTool(
    'assistant_v2_report',
    'Finish this turn. Provide a short user-facing summary and a repeatable test plan (draft). Use this instead of a normal text response.',
    buildAssistantReportSchema(isMobile),
    {
      declaration: {
        omit: [
          'options',
          'discoveredAreas',
          'coverage',
          'draftTestCase.steps.criteria.expectedValue',
          'draftTestCase.steps.criteria.factKind',
        ],
      },
    },
  );

export const assistant_v2_report = buildAssistantReportTool();
export const assistant_v2_report_schema = assistant_v2_report.inputSchema;
