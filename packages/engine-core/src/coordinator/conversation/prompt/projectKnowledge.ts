// What earlier work has left to this chat. The rules of the prompt name these lists by their headings.
import type { AppMap, IssueRecord, JournalEntry, ProjectMemoryItem } from '@zorvanta/shared-types';
import { loginOf } from '../../../accounts/projectCredentials.ts';
import type { CredentialSummary } from '../../../contracts/services.ts';
import { describeAppMap, isAppDiscovered } from '../../../memory/appMap.ts';
import { renderJournalEntries } from '../../../memory/recallContext.ts';
import { withoutContradictions } from '../../../prompts/knownIssues.ts';
import { buildGroupedMemorySection } from '../../../prompts/memorySection.ts';
import { section } from '../../../prompts/section.ts';
import type { LabelledPlan } from '../../project/savedPlans.ts';

export interface ProjectKnowledge {
  memory: readonly ProjectMemoryItem[];
  credentials: readonly CredentialSummary[];
  issues: readonly IssueRecord[];
  plans: readonly LabelledPlan[];
  appMap: AppMap | null;
  /** Of this chat, the latest first. */
  journal: readonly JournalEntry[];
}

/**
 * Lists without lines vanish together with their headings, so a project about which nothing is
 * known yields an empty string. The map and the journal are added here and not in `recordsIn`,
 * which keeps them out of the line-by-line comparison in `describeNewRecords`.
 */
export function buildProjectKnowledge(known: ProjectKnowledge): string {
  const { appMap, journal } = known;
  return [
    ...recordsIn(known).map(([title, lines]) => list(title, lines)),
    list('APP MAP', describeKnownApp(appMap)),
    list("QA JOURNAL (this chat's earlier turns)", journal.length > 0 ? [renderJournalEntries(journal)] : []),
  ].join('');
}

/** What a prompt does not tell, because somebody has added it or changed it since: in another chat, or by hand. */
export function describeNewRecords(known: ProjectKnowledge, prompt: string): string {
  // Whole lines are compared. If an issue goes from "- [low] Cart [id: 7]" to "- [high] Cart [id:
  // 7]", its line is missing from the set and is told again. A record that was removed since then
  // goes unmentioned.
  const told = new Set(prompt.split('\n'));
  return recordsIn(known)
    .map(([title, lines]) =>
      list(
        title,
        lines.flatMap(text => text.split('\n')).filter(line => line.startsWith('- ') && !told.has(line)),
      ),
    )
    .join('');
}

type Records = readonly [title: string, lines: readonly string[]];

/**
 * Serves the prompt and the later comparison with it, so both word a record alike. New wording
 * here makes records look new to chats whose prompt still has the old one. Each record needs a
 * line that begins with "- ", or `describeNewRecords` drops it.
 */
function recordsIn({ memory, credentials, plans, ...known }: ProjectKnowledge): readonly Records[] {
  const issues = withoutContradictions(known.issues);
  const hasStatus = (wanted: IssueRecord['status']) => issues.filter(({ status }) => status === wanted);
  return [
    ['PROJECT MEMORY', memory.length > 0 ? [buildGroupedMemorySection(memory).trim()] : []],
    ['AVAILABLE CREDENTIALS', credentials.map(describeAccount)],
    [
      'CONFIRMED ISSUES (of all chats, this one included — priority re-test targets)',
      hasStatus('confirmed').map(({ id, severity, title }) => `- [${severity}] ${title} [id: ${id}]`),
    ],
    [
      'DISMISSED HYPOTHESES (do NOT re-propose unless app changed)',
      hasStatus('dismissed').map(({ title }) => `- ${title}`),
    ],
    [
      'TEST PLANS (existing)',
      plans.map(
        ({ id, title, stepCount, labels }) =>
          `- "${title}" (${[`${stepCount} steps`, ...labels.map(name => `label ${name}`)].join(', ')}) [id: ${id}]`,
      ),
    ],
  ];
}

const list = (title: string, lines: readonly string[]): string =>
  lines.length > 0 ? section(title, ...lines) : '';

/**
 * An account "Shop admin" with the login "admin1" becomes `- Shop admin — sign in as "admin1"`.
 * Without a login, or with one equal to the name, the name alone is enough.
 */
function describeAccount(account: CredentialSummary): string {
  const { name } = account;
  const login = loginOf(account);
  return login && login !== name ? `- ${name} — sign in as "${login}"` : `- ${name}`;
}

/** Pages of single tests would pass for the whole app. */
function describeKnownApp(map: AppMap | null): string[] {
  if (!map) return [];
  if (isAppDiscovered(map)) return [describeAppMap(map)];
  // The copy empties `surfaces` for this description only and leaves the caller's map as it was. A
  // map without entities has nothing left to tell, so its heading goes, too.
  return map.entities.length > 0 ? [describeAppMap({ ...map, surfaces: [] })] : [];
}
