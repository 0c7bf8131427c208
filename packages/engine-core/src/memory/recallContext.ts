// What earlier turns and sessions found out, as agents read it.
import type { AppMap, AppMapSurface, JournalEntry, JournalFindings } from '@zorvanta/shared-types';

/**
 * These limits keep the recalled text short however long the history grows. They cut from the end
 * of each list, so what comes first in the input survives.
 */
const MAX_SURFACES = 25;
const MAX_RUNS = 5;
const MAX_STEPS = 20;

/** All entries, in the order given. */
export function renderJournalEntries(entries: readonly JournalEntry[]): string {
  return entries.map(renderEntry).join('\n');
}

/**
 * Findings replace the coverage line whenever the object is there, even if it is empty; such a
 * turn then reads "Issues: none reported".
 */
function renderEntry(entry: JournalEntry): string {
  const { turnIndex, goal, lane, coverage, proposals, findings } = entry;
  const areas = (coverage ?? []).map(({ area, tested }) => `${area}: ${(tested ?? []).join(', ')}`);
  return [
    `Turn ${turnIndex} (${dateLabel(entry)}): Goal="${goal}" Lane=${lane}`,
    ...(findings ? renderFindings(findings) : [`  Coverage: ${areas.join('; ') || 'none'}`]),
    `  Proposals: ${(proposals ?? []).join('; ') || 'none'}`,
  ].join('\n');
}

/**
 * The lines are put in front of each other, so the last one added comes first: result, verdict,
 * scenarios, issues. The issues line is the only one that is present in every case, and a
 * rationale is shown only along with a verdict.
 */
function renderFindings({ summary, verdict, rationale, scenarios, issues }: JournalFindings): string[] {
  const titles = (issues ?? []).map(({ severity, title }) => `[${severity}] ${title}`);
  const lines = [`  Issues: ${titles.join('; ') || 'none reported'}`];
  if (scenarios?.length) lines.unshift(`  Scenarios tested: ${scenarios.join('; ')}`);
  if (verdict) lines.unshift(`  Verdict: ${verdict}${rationale ? ` (${rationale})` : ''}`);
  if (summary) lines.unshift(`  Result: ${summary}`);
  return lines;
}

/**
 * The date follows the locale and time zone of the running process, so the same entry may read
 * differently on another machine. Zero, negative and non-finite timestamps give "earlier".
 */
export const dateLabel = ({ timestamp }: Pick<JournalEntry, 'timestamp'>): string =>
  Number.isFinite(timestamp) && timestamp > 0 ? new Date(timestamp).toLocaleDateString() : 'earlier';

/** What the app consists of and what was verified in it, the latest first. Null when nothing is known. */
export function buildPersistedRecallContext(
  journalEntries: readonly JournalEntry[],
  appMap: AppMap | null,
): string | null {
  const lines = [...describeSurfaces(appMap), ...describeRuns(journalEntries)];
  return lines.length > 0 ? lines.join('\n') : null;
}

function describeSurfaces(appMap: AppMap | null): string[] {
  // Nameless surfaces go before the cut, so they take no place among the 25.
  const named = (appMap?.surfaces ?? []).filter(surface => surface.name);
  if (named.length === 0) return [];
  return [
    'Known application surfaces (from prior sessions):',
    ...named.slice(0, MAX_SURFACES).map(describeSurface),
  ];
}

function describeSurface({ name, url, description, business_purpose }: AppMapSurface): string {
  const purpose = [description, business_purpose].filter(Boolean).join(' — ');
  return `- ${name}${url ? ` (${url})` : ''}${purpose && `: ${purpose}`}`;
}

function describeRuns(entries: readonly JournalEntry[]): string[] {
  // Nothing is sorted here: entries have to arrive with the latest first, since the cut keeps the
  // first five and only index 0 gets its steps. A task without findings is kept and takes one of
  // the five places.
  const runs = entries.filter(entry => hasFindings(entry) || entry.isTask).slice(0, MAX_RUNS);
  if (runs.length === 0) return [];
  const lines = ['', 'Prior test runs and what came of them:'];
  for (const [index, run] of runs.entries()) {
    lines.push(`- ${dateLabel(run)} — Goal: "${run.goal}"`);
    if (!hasFindings(run)) lines.push(NOTHING_KNOWN);
    else lines.push(...renderFindings(run.findings), ...(index === 0 ? describeSteps(run.findings) : []));
  }
  return lines;
}
const NOTHING_KNOWN = '  Nothing more is known of it: it may have broken off.';

type EntryWithFindings = JournalEntry & { findings: JournalFindings };

/**
 * Issues or a verdict alone do not count as findings; it takes a summary or at least one scenario.
 * As a type guard it also lets callers read `findings` without a further check.
 */
const hasFindings = (entry: JournalEntry): entry is EntryWithFindings =>
  Boolean(entry.findings?.summary || entry.findings?.scenarios?.length);

/** So that a follow-up can repeat the run without finding its way again. */
function describeSteps({ steps = [] }: JournalFindings): string[] {
  if (steps.length === 0) return [];
  // One step with an area is enough for the whole list to be announced as separate plans.
  const kind = steps.some(step => step.area)
    ? 'each area is a standalone plan, replay per area'
    : 'replayable as-is';
  const lines = steps.slice(0, MAX_STEPS).map(({ type, text, area, criteria = [] }, index) => {
    // An empty `check` becomes an empty array, which `flatMap` drops. If no check is left, the
    // step ends after its text, without an arrow.
    const checks = criteria.flatMap(({ check }) => check || []).join('; ');
    const place = area ? ` (${area})` : '';
    return `    ${index + 1}. [${type}]${place} ${text}${checks && ` → verify: ${checks}`}`;
  });
  // Zero or negative when all steps fit, and then no closing line is added; 23 steps give 3.
  const more = steps.length - MAX_STEPS;
  return [
    `  Executed steps (most recent run — ${kind}):`,
    ...lines,
    ...(more > 0 ? [`    (+${more} more steps)`] : []),
  ];
}

/** For an agent that asks for the project's history: turns without findings are better than nothing. */
export function buildJournalRecallBlock(
  entries: readonly JournalEntry[],
  appMap: AppMap | null,
): string | null {
  // One of them may be under way.
  const context = buildPersistedRecallContext(entries.filter(hasFindings), appMap);
  // With no entries at all the context can only hold surfaces, or is null. With findings it
  // already tells the runs. Only when there are entries and none has findings is the plain journal
  // added, in full and without the limit on runs.
  if (entries.length === 0 || entries.some(hasFindings)) return context;
  const journal = `Prior sessions (project journal):\n${renderJournalEntries(entries)}`;
  return context ? `${context}\n\n${journal}` : journal;
}
