// Reads what the model wrote into its report. Whatever breaks the schema arrives here too, so nothing is relied on.
import { isRecord } from '@zorvanta/shared-types';
import {
  type CoverageEntry,
  type DiscoveredArea,
  type DraftTestCase,
  type ExplorerReportStatus,
  type ObservedControlMalfunction,
  REPORT_STATUSES,
} from '../contracts/explorer.ts';
import type { ToolCall, ToolCallContext } from '../contracts/loop.ts';
import type { UserProvenanceCorpus } from '../plans/userTexts.ts';
import { textArgument } from '../runtime/toolAnswer.ts';
import { sanitizeDraftTestCase, sanitizeObservedControlMalfunctions } from './draftSanitizing.ts';
import { redactPII } from './text.ts';

/** A report on its way through the gates, which complete it or send it back. */
export interface ExplorerReport {
  readonly context: ToolCallContext;
  /** What the agent says of its work, whatever the gates think of that. */
  readonly reportedStatus: ExplorerReportStatus;
  /** What the gates have made of it. */
  status: ExplorerReportStatus;
  summary: string;
  /** For the user; empty when there is none. */
  question: string;
  readonly options: string[];
  readonly reflection: string;
  draft?: DraftTestCase;
  readonly discoveredAreas: DiscoveredArea[];
  coverage: CoverageEntry[];
  readonly observedControlMalfunctions: ObservedControlMalfunction[];
  /** Ids of its own issues that turned out to be none. */
  readonly withdrawnIssues: readonly string[];
  /** The values that the agent was sent to read off the page, unchecked. */
  readonly extractedValues: unknown;
  /** What the user wrote, once a gate has read it. */
  userTexts?: UserProvenanceCorpus;
}

const MAX_QUESTION_CHARS = 800;
const MAX_TEXT_CHARS = 20_000;

export function readReport(
  { args }: ToolCall,
  context: ToolCallContext,
  status: ExplorerReportStatus,
): ExplorerReport {
  const { config } = context.session;
  return {
    context,
    reportedStatus: status,
    status,
    summary: redactPII(textArgument(args.summary)).slice(0, MAX_TEXT_CHARS),
    question: redactPII(textArgument(args.question)).slice(0, MAX_QUESTION_CHARS),
    options: textsOf(args.options),
    reflection: redactPII(textArgument(args.reflection)).slice(0, MAX_TEXT_CHARS),
    draft: sanitizeDraftTestCase(args.draftTestCase, config),
    discoveredAreas: recordsOf(args.discoveredAreas).flatMap(readArea),
    coverage: recordsOf(args.coverage).flatMap(readCoverage),
    observedControlMalfunctions: sanitizeObservedControlMalfunctions(args.observedControlMalfunctions),
    withdrawnIssues: textsOf(args.withdrawnIssues),
    extractedValues: args.extractedValues,
  };
}

/**
 * Without a status the work counts as done, and so every gate applies. Nothing for a word of the model's own: it could
 * be a failure as well as a success.
 */
export function readStatus(written: unknown): ExplorerReportStatus | undefined {
  const status = textArgument(written).toLowerCase() || 'ok';
  return REPORT_STATUSES.find(known => known === status);
}

export const claimsCompletion = ({ status }: Pick<ExplorerReport, 'status'>): boolean =>
  status === 'ok' || status === 'done';

const recordsOf = (list: unknown): Record<string, unknown>[] =>
  Array.isArray(list) ? list.filter(isRecord) : [];

const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.map(textArgument).filter(text => text !== '') : [];

const MAX_CONTROLS = 10;

function readArea(written: Record<string, unknown>): DiscoveredArea[] {
  const [name, url, description] = [written.name, written.url, written.description].map(textArgument);
  if (!name && !url) return [];
  return [
    {
      name: name || url,
      url,
      description,
      interactive: textsOf(written.interactive).slice(0, MAX_CONTROLS),
      requires_auth: written.requires_auth === true,
    },
  ];
}

function readCoverage(written: Record<string, unknown>): CoverageEntry[] {
  const area = textArgument(written.area);
  const notTested = textsOf(written.notTested);
  if (!area) return [];
  return [{ area, tested: textsOf(written.tested), ...(notTested.length > 0 && { notTested }) }];
}
