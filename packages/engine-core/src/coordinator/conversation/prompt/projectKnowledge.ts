// What earlier work has left to this chat. The rules of the prompt name these lists by their headings.
import type {
  AppMap,
  IssueRecord,
  JournalEntry,
  ProjectMemoryItem,
  TestPlanRecord,
} from '@zorvanta/shared-types';
import type { CredentialSummary } from '../../../contracts/services.ts';
import { describeAppMap, isAppDiscovered } from '../../../memory/appMap.ts';
import { renderJournalEntries } from '../../../memory/recallContext.ts';
import { withoutContradictions } from '../../../prompts/knownIssues.ts';
import { buildGroupedMemorySection } from '../../../prompts/memorySection.ts';
import { section } from '../../../prompts/section.ts';

export interface ProjectKnowledge {
  memory: readonly ProjectMemoryItem[];
  credentials: readonly CredentialSummary[];
  issues: readonly IssueRecord[];
  plans: readonly TestPlanRecord[];
  appMap: AppMap | null;
  /** Of this chat, the latest first. */
  journal: readonly JournalEntry[];
}

export function buildProjectKnowledge(known: ProjectKnowledge): string {
  const { memory, credentials, plans, appMap, journal } = known;
  const issues = withoutContradictions(known.issues);
  const hasStatus = (wanted: IssueRecord['status']) => issues.filter(({ status }) => status === wanted);
  return [
    list('PROJECT MEMORY', memory.length > 0 ? [buildGroupedMemorySection(memory).trim()] : []),
    list('AVAILABLE CREDENTIALS', credentials.map(describeAccount)),
    list(
      'CONFIRMED ISSUES (from prior sessions — priority re-test targets)',
      hasStatus('confirmed').map(({ id, severity, title }) => `- [${severity}] ${title} [id: ${id}]`),
    ),
    list(
      'DISMISSED HYPOTHESES (do NOT re-propose unless app changed)',
      hasStatus('dismissed').map(({ title }) => `- ${title}`),
    ),
    list(
      'TEST PLANS (existing)',
      plans.map(({ id, title, steps }) => `- "${title}" (${steps?.length ?? 0} steps) [id: ${id}]`),
    ),
    list('APP MAP', describeKnownApp(appMap)),
    list("QA JOURNAL (this chat's earlier turns)", journal.length > 0 ? [renderJournalEntries(journal)] : []),
  ].join('');
}

const list = (title: string, lines: readonly string[]): string =>
  lines.length > 0 ? section(title, ...lines) : '';

function describeAccount({ name, login = '' }: CredentialSummary): string {
  return login.trim() ? `- ${name} — sign in as "${login.trim()}"` : `- ${name}`;
}

/** Pages of single tests would pass for the whole app. */
function describeKnownApp(map: AppMap | null): string[] {
  if (!map) return [];
  if (isAppDiscovered(map)) return [describeAppMap(map)];
  return map.entities.length > 0 ? [describeAppMap({ ...map, surfaces: [] })] : [];
}
