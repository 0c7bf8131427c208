// The headline by which people release. "ship" has to be earned: what was asked for was tested, and nobody objects. What
// nobody knows is an objection, too.
import type { RunVerdict } from '@zorvanta/shared-types';
import type { FindingsIssue, FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { isSevere } from '../../issues/sameIssues.ts';
import { inSentences, wordsOnly } from '../../reading/words.ts';
import {
  describeIssues,
  isBlocker,
  isTestingLimitation,
  listIssues,
  STILL_OPEN,
  tellGone,
} from '../chat/issuesInWords.ts';
import { nameOfPlan, tellFailed, tellOutdated, tellStillFailing, verdictOf } from '../chat/runsInWords.ts';
import { UNREAD_ISSUES } from '../chat/storedIssues.ts';
import { areaNamesMatch } from '../project/areaNames.ts';
import { decisiveChildren, hasTested } from '../sending/child/testedAreas.ts';
import type { PlacedIssue } from './cardIssues.ts';
import { whatStoppedChild } from './notTested.ts';
import type { OwnWords } from './ownWords.ts';

/** Everything else that the card says, and who stands behind it. */
interface VerdictEvidence {
  children: readonly ChildState[];
  issues: readonly PlacedIssue[];
  inOtherApps: readonly PlacedIssue[];
  /** Of earlier tests. */
  areIssuesUnread?: boolean;
  /** Met again, although the user has called them none. */
  dismissed: readonly FindingsIssue[];
  notTested: FindingsVerdict['not_tested'];
  /** Some of it was asked for, and nobody chose to leave it out. */
  hasGaps: boolean;
  ownWords: Pick<OwnWords, 'missing' | 'isUnread'>;
  /** Saved plans that failed in earlier turns, and have not run since. */
  failingRuns: readonly ChildState[];
  /** Titles of earlier issues that this test has shown to be mended. */
  gone: readonly string[];
  /** The user has said that something is, or has asked. */
  isAfterFix: boolean;
}

type Recommendation = FindingsVerdict['recommendation'];

interface Objection {
  /** For the user. */
  words: string;
  /** The best that the headline can say in spite of it. */
  allows: Recommendation;
  /** An issue, or something untested: the card lists it, and when the user dismisses the issue the objection is gone. */
  isListed?: true;
}

/** Of two that are equally grave the first one counts. */
const GRAVITY: Readonly<Record<Recommendation, number>> = {
  ship: 0,
  ship_with_known_risks: 1,
  conditional_ship: 2,
  inconclusive: 2,
  do_not_ship: 3,
};

export function settleVerdict(claimed: Partial<FindingsVerdict>, evidence: VerdictEvidence): FindingsVerdict {
  const { issues, notTested, ownWords } = evidence;
  const objections = objectionsIn(evidence);
  const [gravest] = objections.toSorted((one, other) => GRAVITY[other.allows] - GRAVITY[one.allows]);
  const earned = gravest?.allows ?? 'ship';
  const own = whyHeldBack(claimed, issues);
  const claim = claimThatStands(claimed, earned, evidence, own);
  const verdict = claim?.recommendation ?? earned;
  // The lead agent has told of the issues in its own words.
  const told = objections.filter(({ isListed }) => !claim || !isListed).map(({ words }) => words);
  const others = objections.filter(({ isListed }) => !isListed).map(({ words }) => words);
  const concerns = inSentences([own, ...others]);
  // Where nothing else speaks against a release, the lead agent waits for these.
  const isCautious = earned === 'ship' && GRAVITY[verdict] > GRAVITY.ship_with_known_risks;
  const isWanted = (area: string) => isCautious || ownWords.missing.some(each => areaNamesMatch(each, area));
  const isHeldBack = own && claimed.recommendation === 'do_not_ship' && !issues.some(isNewAndSevere);
  const gone = evidence.gone.length > 0 && tellGone(evidence.gone);
  return {
    recommendation: verdict,
    rationale: inSentences([
      evidence.isAfterFix && gone,
      claim?.rationale,
      ...told,
      !claim?.rationale && outcomeOf(evidence),
      !evidence.isAfterFix && gone,
      listIssues('Dismissed before, and met again', evidence.dismissed),
      ...notesOn(evidence, verdict),
    ]),
    not_tested: notTested.map(({ is_aside, ...each }) =>
      is_aside && !isWanted(each.area) ? { ...each, is_aside } : each,
    ),
    ...(concerns && { other_concerns: concerns }),
    ...(isHeldBack && { is_held_back: true }),
  };
}

/** The lead agent may raise an alarm, and talk nothing away. */
function claimThatStands(
  { recommendation, rationale = '' }: Partial<FindingsVerdict>,
  earned: Recommendation,
  { issues }: VerdictEvidence,
  ownReason: string,
): Pick<FindingsVerdict, 'recommendation' | 'rationale'> | undefined {
  if (!recommendation || GRAVITY[recommendation] < GRAVITY[earned]) return undefined;
  // That agents went in circles is no alarm, and what nobody has compared with the pages is half of one.
  const isOfIssues = issues.some(isSevere) && !issues.some(isBlocker) && !ownReason;
  return recommendation === 'do_not_ship' && isOfIssues ? undefined : { recommendation, rationale };
}

const isNewAndSevere = (issue: FindingsIssue): boolean => isSevere(issue) && !issue.carriedForward;

/** What the model itself has against a release, apart from the issues on the card. */
function whyHeldBack(
  { recommendation, rationale = '', other_concerns }: Partial<FindingsVerdict>,
  issues: readonly FindingsIssue[],
): string {
  if (!recommendation || recommendation === 'ship') return '';
  // Where it was not said, small issues alone do not explain the hardest verdict.
  const isUnexplained = recommendation === 'do_not_ship' && !issues.some(isNewAndSevere);
  return withoutIssues(other_concerns ?? (isUnexplained ? rationale : ''), issues);
}

/** Their titles are told already. */
function withoutIssues(text: string, issues: readonly FindingsIssue[]): string {
  const titles = issues.map(({ title }) => wordsOnly(title)).filter(Boolean);
  return text
    .split(/(?<=[.!?])\s+/)
    .filter(sentence => !titles.some(title => wordsOnly(sentence).includes(title)))
    .join(' ');
}

// ---- What speaks against a release

function objectionsIn(evidence: VerdictEvidence): Objection[] {
  const { children, issues, hasGaps, ownWords, failingRuns } = evidence;
  const { missing, isUnread } = ownWords;
  const fresh = issues.filter(({ carriedForward, since }) => !carriedForward && !since);
  const ofWork = issues.filter(({ since }) => since === 'found');
  // People release the whole app, so a good word for one area is none while a blocker is known.
  const old = issues.filter(
    issue => issue.carriedForward && (isSevere(issue) || (issue.since && issue.since !== 'not_met_again')),
  );
  const plansWith = (verdict: RunVerdict) =>
    children
      .flatMap(child => (child.run && verdictOf(child.run) === verdict ? nameOfPlan(child) : []))
      .join(', ');
  const [failed, warned] = [plansWith('fail'), plansWith('warned')];
  const hasTests = children.some(hasTested);
  const listed = { isListed: true } as const;
  const found: (Objection | false)[] = [
    fresh.length > 0 && { words: describeIssues(fresh), allows: verdictOn(fresh), ...listed },
    ofWork.length > 0 && {
      words: listIssues('Found before, and still open', ofWork),
      allows: verdictOn(ofWork),
      ...listed,
    },
    failed !== '' && {
      words: inSentences([tellFailed(failed), tellOutdated(children)]),
      allows: 'conditional_ship',
    },
    failingRuns.length > 0 && { words: tellStillFailing(failingRuns), allows: 'conditional_ship' },
    warned !== '' && {
      words: `Saved plans passed only with warnings: ${warned}.`,
      allows: 'conditional_ship',
    },
    !hasTests && { words: whyNothing(children), allows: 'inconclusive', ...listed },
    missing.length > 0 && {
      words: `Asked for, but not tested: ${missing.join(', ')}.`,
      allows: 'conditional_ship',
      ...listed,
    },
    hasTests &&
      hasGaps &&
      missing.length === 0 && { words: 'Not everything was tested.', allows: 'conditional_ship', ...listed },
    isUnread === true && { words: UNREAD, allows: 'inconclusive' },
    evidence.areIssuesUnread === true && { words: UNREAD_ISSUES, allows: 'conditional_ship' },
    old.length > 0 && {
      words: listIssues(STILL_OPEN, old),
      allows: 'conditional_ship',
      ...listed,
    },
  ];
  return found.filter(objection => objection !== false);
}
const UNREAD =
  'Whether all that you asked for was tested could not be checked, because the model gave no answer.';

function verdictOn(found: readonly FindingsIssue[]): Recommendation {
  if (found.every(isTestingLimitation)) return 'inconclusive';
  return found.some(isBlocker) ? 'do_not_ship' : 'conditional_ship';
}

function whyNothing(children: readonly ChildState[]): string {
  const [only, ...others] = decisiveChildren(children);
  return only && others.length === 0 ? whatStoppedChild(only) : 'None of the areas could be tested.';
}

// ---- What else there is to say

const MOST_CHARS = 800;

/** It also tells what works, and what the test has left behind in the user's data. */
function outcomeOf({ children, issues, ownWords }: VerdictEvidence): string {
  const decisive = decisiveChildren(children);
  const isOne = decisive.length === 1;
  const testers = decisive.filter(hasTested);
  if (testers.length === 0 || (issues.length > 0 && !isOne)) return '';
  const summaries = testers.flatMap(({ label, result }) => {
    const summary = withoutIssues(result?.summary.trim() ?? '', issues);
    return summary ? (isOne ? summary : `${label}: ${summary}`) : [];
  });
  const all = inSentences(summaries);
  const told = all.length > MOST_CHARS ? `${all.slice(0, MOST_CHARS).trimEnd()}…` : all;
  if (!told) return isOne ? '' : 'The agents have met no issue.';
  // They may call tested what was not.
  return ownWords.missing.length > 0 ? `What the agents say of it: ${told}` : told;
}

function notesOn({ issues, inOtherApps }: VerdictEvidence, verdict: Recommendation): string[] {
  if (GRAVITY[verdict] > GRAVITY.ship_with_known_risks) return [];
  const old = issues.filter(({ carriedForward, since }) => carriedForward && !since);
  const unmet = issues.filter(({ since }) => since === 'not_met_again').map(({ title }) => title);
  return [
    listIssues('Found earlier, and not looked at again', old),
    unmet.length > 0 ? `Found before, and not met again: ${unmet.join('; ')}.` : '',
    listIssues('Still open in another application', inOtherApps),
  ];
}
