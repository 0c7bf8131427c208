// What is known of the app under test, in a few lines for the model that proposes the next test.
import type { ChatSession } from '@zorvanta/shared-types';
import { listTestAccounts } from '../../accounts/testAccounts.ts';
import { withoutContradictions } from '../../prompts/knownIssues.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';

const MAX_JOURNAL_ENTRIES = 5;

/**
 * The map and journal stores are optional: without them the map is undefined and the journal
 * empty, and the other sections are still written. The four reads run together, so a rejection
 * from one of them rejects the whole call.
 */
export async function describeProject(
  { baseDeps }: LeadAgent,
  { projectId }: ChatSession,
  alreadyTestedAreas: readonly string[],
): Promise<string | null> {
  const [appMap, journal = [], issues, accounts] = await Promise.all([
    baseDeps.appMapRepo?.get(projectId),
    baseDeps.journalRepo?.list(projectId, MAX_JOURNAL_ENTRIES),
    baseDeps.issuesRepo.list(projectId, { status: ['confirmed', 'dismissed'] }),
    listTestAccounts(baseDeps, projectId),
  ]);
  // Tested areas come from journal coverage, journal findings and this chat. They are stored by
  // areaLabelKey, so a page has to be looked up by the same key, or it would read as not tested
  // yet.
  const covered = new Set(
    journal
      .flatMap(({ coverage, findings }) => [...coverage.map(({ area }) => area), ...(findings?.areas ?? [])])
      .concat(alreadyTestedAreas)
      .map(areaLabelKey),
  );
  // withoutContradictions gets confirmed and dismissed issues together. Filtered by status first,
  // it would see one side at a time.
  const titlesOf = (status: 'confirmed' | 'dismissed') =>
    withoutContradictions(issues)
      .filter(issue => issue.status === status)
      .map(({ title }) => title);
  return buildFocusedSuggestionContextBlock({
    alreadyTestedAreas,
    surfaces: (appMap?.surfaces ?? []).map(({ name, auth_required }) => ({
      name,
      auth_required,
      covered: covered.has(areaLabelKey(name)),
    })),
    journal: journal.map(({ goal, findings }) => ({ goal, ...findings })),
    confirmedIssueTitles: titlesOf('confirmed'),
    dismissedIssueTitles: titlesOf('dismissed'),
    credentialNames: accounts.map(({ name }) => name),
  });
}

interface ProjectContext {
  surfaces?: readonly { name: string; auth_required: boolean; covered: boolean }[];
  journal?: readonly { goal?: string; verdict?: string; summary?: string }[];
  alreadyTestedAreas?: readonly string[];
  confirmedIssueTitles?: readonly string[];
  dismissedIssueTitles?: readonly string[];
  credentialNames?: readonly string[];
}

const MAX_CONTEXT_CHARS = 1500;

function buildFocusedSuggestionContextBlock({
  surfaces = [],
  journal = [],
  alreadyTestedAreas = [],
  confirmedIssueTitles = [],
  dismissedIssueTitles = [],
  credentialNames = [],
}: ProjectContext): string | null {
  const pages = surfaces
    .filter(({ name }) => name.trim())
    .map(
      ({ name, auth_required, covered }) =>
        `${name} (${auth_required ? 'behind the login, ' : ''}${covered ? 'tested before' : 'not tested yet'})`,
    );
  // An entry without a verdict is dropped after the cut to five, so fewer than five may remain. An
  // empty goal gives way to the summary.
  const runs = journal
    .slice(0, MAX_JOURNAL_ENTRIES)
    // Mere questions have found nothing out.
    .flatMap(({ goal, summary, verdict }) => (verdict ? [`${goal || summary} — ${verdict}`] : []));
  const sections = [
    // Behind a long map it would be cut off.
    ...section('Already tested in this chat:', alreadyTestedAreas),
    ...section('Known pages:', pages),
    ...section('Latest tests of the project:', runs),
    ...section('Confirmed issues:', confirmedIssueTitles),
    ...section('No defects, says the user:', dismissedIssueTitles),
    ...section('Stored accounts:', credentialNames),
  ];
  if (sections.length === 0) return null;
  const block = `What is known of the app besides:\n\n${sections.join('\n\n')}`;
  // The ellipsis counts towards the limit: a block of 1,800 characters keeps its first 1,499 and
  // ends at exactly 1,500. What stands last is cut first, so the order of the sections is their
  // priority.
  return block.length > MAX_CONTEXT_CHARS ? `${block.slice(0, MAX_CONTEXT_CHARS - 1)}…` : block;
}

/**
 * Yields one element or none, so that the caller can spread it and an empty section leaves no
 * title behind. Runs of whitespace become one space, which keeps a text with line breaks on a
 * single list line.
 */
function section(title: string, texts: readonly string[]): string[] {
  const lines = texts.map(text => text.replace(/\s+/g, ' ').trim()).filter(Boolean);
  return lines.length > 0 ? [[title, ...lines.map(line => `- ${line}`)].join('\n')] : [];
}
