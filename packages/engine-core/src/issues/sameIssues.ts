// Several children meet the same defect. It is shown once, and nothing that only one of them saw gets lost.
import { type IssueRecord, severityRank } from '@zorvanta/shared-types';
import type { ReportedIssue } from '../contracts/explorer.ts';
import { jaccardSimilarity, normalizeTokens } from '../memory/memoryDedup.ts';
import { remembering } from '../reading/remembering.ts';
import { appAt } from '../scope/navigationBoundary.ts';
import { normalizeObservedUrl } from '../scope/scopeGrounding.ts';
import { failureToldIn } from './toldFailures.ts';
import { isUnweighed } from './unweighed.ts';

/** Nobody should release with such an issue. */
export const isSevere = ({ severity }: ReportedIssue): boolean =>
  severityRank(severity) >= severityRank('high');

export const isBlocker = (issue: ReportedIssue): boolean => isSevere(issue) && !isUnweighed(issue);

export const worstFirst = <Issue extends ReportedIssue>(issues: readonly Issue[]): Issue[] =>
  issues.toSorted((one, other) => severityRank(other.severity) - severityRank(one.severity));

/** Merged where they are likely the same, in the order of their first appearance. */
export function dedupeReportedIssues<Issue extends ReportedIssue>(issues: readonly Issue[]): Issue[] {
  const kept: Issue[] = [];
  for (const issue of issues) {
    const known = kept.findIndex(other => issuesLikelyDuplicate(other, issue));
    if (known < 0) kept.push(issue);
    else kept[known] = pickPreferredIssue(kept[known]!, issue);
  }
  return kept;
}

/** Only stored ones tell their page. */
type SeenIssue = ReportedIssue & Partial<Pick<IssueRecord, 'url'>>;

export function issuesLikelyDuplicate(one: SeenIssue, other: SeenIssue): boolean {
  if (one.id && one.id === other.id) return true;
  // What is mended in one of them may be there still in the other.
  if (areOfDifferentApps(one, other)) return false;
  if (tellOfOneFailure(one, other)) return true;
  const title = one.title?.trim().toLowerCase();
  if (title && title === other.title?.trim().toLowerCase())
    return !areOfDifferentPages(one, other) && !areOfDifferentControls(one, other);
  if (haveDifferentSubjects(one, other)) return false;
  if (issueSimilarity(issueCombinedText(one), issueCombinedText(other)) >= 0.72) return true;
  return (
    issueSimilarity(one.title, other.title) >= 0.6 &&
    (issueSimilarity(stepsOf(one), stepsOf(other)) >= 0.5 ||
      issueSimilarity(one.description, other.description) >= 0.5)
  );
}

/** For whole lists of issues, whose other words would take seconds to compare. */
export const isSameDefect = (one: SeenIssue, other: SeenIssue): boolean =>
  (Boolean(one.id) && one.id === other.id) ||
  ((tellOfOneFailure(one, other) || issueSimilarity(one.title, other.title) >= 0.2) &&
    issuesLikelyDuplicate(one, other));

/** Each pair of issues is compared, so each text is read once. */
const wordsOf = remembering(500_000, normalizeTokens);

/** "Deleted", "deleting" and "delete" are one word. */
const stemsOf = remembering(500_000, text => new Set([...wordsOf(text)].map(stemOf)));

function stemOf(word: string): string {
  const stem = word.replace(/(?:ing|ed|[es])$/, '');
  return stem.length < 4 || stem === word ? word : stemOf(stem);
}

/** The share of words that both have, from 0 to 1. */
const issueSimilarity = (one = '', other = ''): number => jaccardSimilarity(wordsOf(one), wordsOf(other));

const stepsOf = ({ repro_steps = [] }: ReportedIssue): string => repro_steps.join(' ');

export const issueCombinedText = (issue: ReportedIssue): string =>
  [issue.title, issue.description, stepsOf(issue)].filter(Boolean).join(' ');

/** Empty when nobody knows. */
export const pageOf = ({ url = '', evidence }: SeenIssue): string =>
  evidence?.actions.findLast(action => action.url)?.url ?? url;

const appOf = remembering(100_000, appAt);

function areOfDifferentApps(one: SeenIssue, other: SeenIssue): boolean {
  const [app, otherApp] = [one, other].map(issue => appOf(pageOf(issue)));
  return app !== '' && otherApp !== '' && app !== otherApp;
}

/** "Images do not load" is said of many pages. What all pages have in common is described alike, and without a name. */
function areOfDifferentPages(one: SeenIssue, other: SeenIssue): boolean {
  const [page, otherPage] = [one, other].map(issue => normalizeObservedUrl(pageOf(issue)));
  if (!page || !otherPage || page === otherPage) return false;
  if (issueSimilarity(one.description, other.description) < 0.5) return true;
  return nameOwnThings([one, stepsOf(one)], [other, stepsOf(other)]);
}

/**
 * "Button does nothing" is said of many buttons. Which one it is stands in the last step, where a report has any, and
 * again in the description.
 */
function areOfDifferentControls(one: ReportedIssue, other: ReportedIssue): boolean {
  const haveSteps = [one, other].some(({ repro_steps }) => repro_steps?.length);
  if (!haveSteps && issueSimilarity(one.description, other.description) < 0.5) return false;
  const named = ({ repro_steps, description = '' }: ReportedIssue) =>
    haveSteps ? (repro_steps?.at(-1) ?? '') : description;
  return nameOwnThings([one, named(one)], [other, named(other)]);
}

type Names = [issue: ReportedIssue, text: string];

/**
 * Whether each has a word in that text that stands in its description again, and nowhere in the other issue. Numbers are
 * others whenever the steps are repeated.
 */
function nameOwnThings(one: Names, other: Names): boolean {
  const hasOwn = ([{ description = '' }, text]: Names, [another]: Names) => {
    const [described, others] = [stemsOf(description), stemsOf(issueCombinedText(another))];
    return [...stemsOf(text)].some(word => !/\d/.test(word) && described.has(word) && !others.has(word));
  };
  return hasOwn(one, other) && hasOwn(other, one);
}

/** Two agents find many words for one error. */
function tellOfOneFailure(one: SeenIssue, other: SeenIssue): boolean {
  const [failure, otherFailure] = [one, other].map(issue =>
    failureToldIn(issueCombinedText(issue), issue.evidence?.actions.map(({ events }) => events) ?? []),
  );
  return failure !== '' && failure === otherFailure;
}

/**
 * "The e-mail field accepts letters" and "The phone field accepts letters" are alike in all but what they are about. That
 * stands in the title and again in the details, and nowhere in the other issue.
 */
function haveDifferentSubjects(one: ReportedIssue, other: ReportedIssue): boolean {
  return hasOwnSubject(one, other) && hasOwnSubject(other, one);
}

function hasOwnSubject(issue: ReportedIssue, other: ReportedIssue): boolean {
  const details = stemsOf(`${issue.description ?? ''} ${stepsOf(issue)}`);
  const otherWords = stemsOf(issueCombinedText(other));
  return [...stemsOf(issue.title ?? '')].some(word => details.has(word) && !otherWords.has(word));
}

/** The weightier issue with what the other one has more of. */
function pickPreferredIssue<Issue extends ReportedIssue>(left: Issue, right: Issue): Issue {
  const [primary, secondary] = weightOf(right) > weightOf(left) ? [right, left] : [left, right];
  const pictured = primary.hasScreenshot || !secondary.hasScreenshot ? primary : secondary;
  return {
    ...secondary,
    ...primary,
    severity: severityRank(left.severity) >= severityRank(right.severity) ? left.severity : right.severity,
    hasScreenshot: pictured.hasScreenshot,
    screenshotUrl: pictured.screenshotUrl,
    evidence: isUnweighed(primary)
      ? (secondary.evidence ?? primary.evidence)
      : (primary.evidence ?? secondary.evidence),
    description: longer(left.description, right.description),
    repro_steps: longer(left.repro_steps, right.repro_steps),
  };
}

const weightOf = (issue: ReportedIssue): number =>
  severityRank(issue.severity) * 1000 +
  (issue.hasScreenshot ? 100 : 0) +
  (issue.repro_steps?.length ?? 0) * 10 +
  (issue.description?.length ?? 0);

const longer = <Value extends { length: number }>(left: Value, right: Value): Value =>
  (right?.length ?? 0) > (left?.length ?? 0) ? right : left;
