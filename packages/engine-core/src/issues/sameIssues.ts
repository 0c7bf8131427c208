// Several children meet the same defect. It is shown once, and nothing that only one of them saw gets lost.
import { severityRank } from '@zorvanta/shared-types';
import type { ReportedIssue } from '../contracts/explorer.ts';
import { classifyHost } from '../errors/preflightErrors.ts';
import { remembering } from '../reading/remembering.ts';
import { pageKey } from '../reading/urls.ts';
import { plainWords, withoutNumbers } from '../reading/words.ts';
import { isUnweighed } from './unweighed.ts';

/** Nobody should release with such an issue. */
export const isSevere = ({ severity }: ReportedIssue): boolean =>
  severityRank(severity) >= severityRank('high');

/** Whoever meets a defect again may see more of what it does. */
export const graverOf = <Severity extends string>(one: Severity, other: Severity): Severity =>
  severityRank(one) >= severityRank(other) ? one : other;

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

/**
 * Titles tell issues apart: agents know them, report under its title what they meet again, and whoever files sees to it that
 * no other defect gets the same one. In doubt there are two: a blocker that is taken for another one goes with it. That the
 * same request has failed says nothing: an order may fail for many reasons.
 */
export function issuesLikelyDuplicate(one: ReportedIssue, other: ReportedIssue): boolean {
  if (one.id && one.id === other.id) return true;
  // What is mended on staging may be there still on production, and what is meant to be so on staging is a defect there.
  if (!areOnOneServer(pageOf(one), pageOf(other))) return false;
  return haveSameTitle(one, other) && !areOfDifferentPages(one, other);
}

/**
 * For whoever asks whether a known issue is still there. In doubt it is: on whatever page, and with more to tell of it. But
 * what goes by the title of one of the `others` that were known is that one.
 */
export const isMetAgain = (
  known: ReportedIssue,
  reported: ReportedIssue,
  others: readonly Titled[] = [],
): boolean =>
  issuesLikelyDuplicate(known, reported) ||
  (saysAllOf(withoutAmounts(reported), withoutAmounts(known)) &&
    !others.some(other => haveSameTitle(other, reported) && !haveSameTitle(other, known)));

type Titled = Pick<ReportedIssue, 'title'>;

/** They are others at each attempt. */
const withoutAmounts = ({ title = '' }: Titled): Titled => ({ title: withoutNumbers(title) });

export const haveSameTitle = (one: Titled, other: Titled): boolean =>
  saysAllOf(one, other) && saysAllOf(other, one);

function saysAllOf({ title = '' }: Titled, other: Titled): boolean {
  const words = wordsOfTitle(title);
  return [...wordsOfTitle(other.title ?? '')].every(word => word !== '' && words.has(word));
}

/** The later one was filed under the title of the other. */
export const titleApart = (title: string, place: string): string => `${title} (${place})`;

/**
 * Whoever repeats a title may leave out a "the". All other words count, however short: "not", "PM", the number of a step, and
 * in Chinese the whole name of a button.
 */
const wordsOfTitle = remembering(100_000, title => {
  const words = plainWords(title)
    .split(' ')
    .filter(word => word && !/^(?:an?|the|its|their|is|are)$/.test(word))
    .map(stemOf);
  return new Set(words.length > 0 ? words : [title.trim().toLowerCase()]);
});

/** "Deleted", "deleting" and "delete" are one word. */
function stemOf(word: string): string {
  const stem = word.replace(/(?:ing|ed|[es])$/, '');
  return stem.length < 4 || stem === word ? word : stemOf(stem);
}

export const issueCombinedText = (issue: ReportedIssue): string =>
  [issue.title, issue.description, ...(issue.repro_steps ?? [])].filter(Boolean).join(' ');

/** Empty when nobody knows. */
export const pageOf = ({ url, evidence }: ReportedIssue): string =>
  url || (evidence?.actions.findLast(action => action.url)?.url ?? '');

/** Empty when nobody knows. One preview follows the other, each with a number of its own. */
const serverOf = remembering(100_000, address => {
  const { host = '', hostname = '' } = URL.parse(address) ?? {};
  return classifyHost(hostname) ? host : hostname.replace(/^www\./, '').replace(/\d+/g, '…');
});

/** In doubt they are. */
export function areOnOneServer(address = '', other = ''): boolean {
  const [server, otherServer] = [address, other].map(serverOf);
  return !server || !otherServer || server === otherServer;
}

/** "Images do not load" is said of many pages, and each may have a cause of its own. */
export function areOfDifferentPages(one: ReportedIssue, other: ReportedIssue): boolean {
  const [page, otherPage] = [one, other].map(issue => routeOf(pageOf(issue)));
  return page !== '' && otherPage !== '' && page !== otherPage;
}

/** "8f14e45f-ceea-467f-a8b5-0d5b6c2f1a3e", "cus_Nf8h3Kq1" */
const ID_IN_PATH = /(?<=\/)(?=[^/]*\d)(?:[\da-f]+(?:-[\da-f]+){4}|\w{8,})(?![^/#])/gi;

/** Empty when nobody knows. Order 17 and order 18 are one page. */
export const routeOf = remembering(100_000, address => {
  const page = pageKey(address);
  if (!page) return '';
  const path = page.slice(new URL(page).origin.length) || '/';
  return path.replace(ID_IN_PATH, '…').replace(/\d+/g, '…');
});

/** The weightier issue with what the other one has more of. */
function pickPreferredIssue<Issue extends ReportedIssue>(left: Issue, right: Issue): Issue {
  const [primary, secondary] = weightOf(right) > weightOf(left) ? [right, left] : [left, right];
  const pictured = primary.hasScreenshot || !secondary.hasScreenshot ? primary : secondary;
  return {
    ...secondary,
    ...primary,
    severity: graverOf(left.severity, right.severity),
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
