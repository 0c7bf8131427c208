// Brings the verdict in line with what the agents did and found. "ship" has to be earned: people release on it.
import type { RunVerdict } from '@zorvanta/shared-types';
import type { FindingsIssue, FindingsVerdict } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { isSevere } from '../../issues/sameIssues.ts';
import { wordsOnly } from '../../reading/words.ts';
import { decisiveChildren, hasTested, verdictOf } from '../sending/child/testedAreas.ts';
import { describeIssues, focusedVerdict, isTestingLimitation } from './focusedVerdict.ts';
import type { OwnWords } from './ownWords.ts';

/** Everything else that the card says, and who stands behind it. */
interface VerdictEvidence {
  children: readonly ChildState[];
  issues: readonly FindingsIssue[];
  /** Open blockers of areas that this card is not about. */
  elsewhere: readonly FindingsIssue[];
  inOtherApps: readonly FindingsIssue[];
  notTested: FindingsVerdict['not_tested'];
  /** Some of it was asked for, and nobody chose to leave it out. */
  hasGaps: boolean;
  ownWords: OwnWords;
}

type Judgement = Pick<FindingsVerdict, 'recommendation' | 'rationale'>;

export function settleVerdict(claimed: Partial<FindingsVerdict>, evidence: VerdictEvidence): FindingsVerdict {
  const facts = weigh(evidence);
  const own = judge(evidence, facts);
  const judgement = {
    recommendation: claimed.recommendation ?? own.recommendation,
    rationale: claimed.rationale ?? own.rationale,
  };
  const settled = RULES.map(rule => rule(judgement, facts)).find(Boolean) ?? judgement;
  const noted = withBlockersElsewhere(
    withOldIssuesNoted(withSilenceNoted(settled, evidence), facts),
    evidence,
  );
  const ownReason = whyHeldBack(claimed, evidence.issues);
  const otherwise = [ownReason, facts.otherConcerns, describeElsewhere(evidence)].filter(Boolean).join(' ');
  const isHeldBack = ownReason && claimed.recommendation === 'do_not_ship' && !evidence.issues.some(isSevere);
  return {
    ...noted,
    not_tested: evidence.notTested,
    ...(otherwise && { other_concerns: otherwise }),
    ...(isHeldBack && { is_held_back: true }),
  };
}

/** What the model itself has against a release, apart from the issues on the card. */
function whyHeldBack(
  { recommendation, rationale = '', other_concerns }: Partial<FindingsVerdict>,
  issues: readonly FindingsIssue[],
): string {
  if (!recommendation || recommendation === 'ship') return '';
  // Where it was not said, small issues alone do not explain the hardest verdict.
  const isUnexplained = recommendation === 'do_not_ship' && !issues.some(isSevere);
  const titles = issues.map(({ title }) => wordsOnly(title)).filter(Boolean);
  return (other_concerns ?? (isUnexplained ? rationale : ''))
    .split(/(?<=[.!?])\s+/)
    .filter(sentence => !titles.some(title => wordsOnly(sentence).includes(title)))
    .join(' ');
}

// ---- The facts that count

interface Facts {
  /** Found by this turn's agents. */
  fresh: readonly FindingsIssue[];
  /** Known from earlier cards, and not looked at again. */
  old: readonly FindingsIssue[];
  hasTests: boolean;
  /** What speaks against a release, in words; empty when nothing does. */
  concerns: string;
  /** Those of them that are neither an issue on the card nor a gap. */
  otherConcerns: string;
}

function weigh({ children, issues, hasGaps, ownWords: { faults, gaps } }: VerdictEvidence): Facts {
  const fresh = issues.filter(({ carriedForward }) => !carriedForward);
  const plansWith = (verdict: RunVerdict) =>
    children.filter(({ run }) => run && verdictOf(run) === verdict).map(({ label }) => label);
  const [failed, warned] = [plansWith('fail'), plansWith('warned')];
  const others = [
    failed.length > 0 && `Saved plans failed: ${failed.join(', ')}.`,
    warned.length > 0 && `Saved plans passed only with warnings: ${warned.join(', ')}.`,
    faults.length > 0 && `An agent tells of a fault without having filed it: ${faults.join(' ')}`,
  ];
  const concerns = [
    fresh.length > 0 && describeIssues(fresh),
    ...others,
    gaps.length > 0 && `Asked for, but not tested: ${gaps.map(({ area }) => area).join(', ')}.`,
    hasGaps && 'Not everything could be tested.',
  ];
  return {
    fresh,
    old: issues.filter(({ carriedForward }) => carriedForward),
    hasTests: children.some(hasTested),
    concerns: concerns.filter(Boolean).join(' '),
    otherConcerns: others.filter(Boolean).join(' '),
  };
}

/** What the agents' results say by themselves. */
function judge({ children }: VerdictEvidence, { fresh, hasTests, concerns }: Facts): Judgement {
  const [only, ...others] = decisiveChildren(children);
  if (only?.result && others.length === 0) return focusedVerdict(only, fresh);
  const rationale = concerns || 'Child testing completed without reported issues.';
  if (fresh.some(isSevere)) return { recommendation: 'do_not_ship', rationale };
  return { recommendation: concerns && hasTests ? 'ship_with_known_risks' : 'ship', rationale };
}

// ---- The rules

type Rule = (judgement: Judgement, facts: Facts) => Judgement | undefined;

const wentInCircles: Rule = ({ recommendation, rationale }, { fresh }) => {
  if (fresh.length === 0 || !fresh.every(isTestingLimitation)) return undefined;
  return {
    recommendation: 'inconclusive',
    rationale: recommendation === 'inconclusive' ? rationale : EVERY_AREA_LOOPED,
  };
};
const EVERY_AREA_LOOPED =
  'Testing could not be completed — the loop detector stopped every area before validation finished. This is a testing limitation, not a confirmed product issue.';

/** Code may raise an alarm. One that the model has raised it never withdraws. */
const onlyOldIssues: Rule = (judgement, { old, hasTests, concerns }) => {
  if (old.length === 0 || !hasTests || concerns || !isPositive(judgement)) return undefined;
  const severe = old.find(isSevere);
  if (!severe) return judgement;
  return {
    recommendation: 'conditional_ship',
    rationale: `Nothing new was found, but a blocking issue of an earlier run is open and was not checked again: ${severe.title}.`,
  };
};

const heldBack: Rule = judgement => (judgement.recommendation === 'do_not_ship' ? judgement : undefined);

const blockers: Rule = (_, { fresh }) => {
  const guard = GUARDS.find(([path]) => fresh.some(({ risk_path }) => risk_path === path));
  if (guard) return { recommendation: 'do_not_ship', rationale: guard[1] };
  return fresh.some(isSevere)
    ? { recommendation: 'do_not_ship', rationale: describeIssues(fresh) }
    : undefined;
};
const GUARDS = [
  [
    'all_children_blocked',
    'LoopDetector blocked every child area before reliable validation could complete.',
  ],
  [
    'verification_unsatisfied',
    'A required verification did not pass but the area was reported complete; shipping is unsafe until it is confirmed.',
  ],
  [
    'completion_ungrounded',
    'The run reported completion but no observed evidence substantiates the requested value; shipping an ungrounded result is unsafe.',
  ],
] as const;

const nothingTested: Rule = (judgement, { fresh, hasTests }) =>
  isPositive(judgement) && !hasTests && fresh.length === 0
    ? { recommendation: 'inconclusive', rationale: 'None of the areas could be tested.' }
    : undefined;

const unearnedShip: Rule = ({ recommendation }, { concerns }) =>
  recommendation === 'ship' && concerns
    ? { recommendation: 'conditional_ship', rationale: concerns }
    : undefined;

/** The first that applies decides. */
const RULES: readonly Rule[] = [
  wentInCircles,
  onlyOldIssues,
  heldBack,
  blockers,
  nothingTested,
  unearnedShip,
];

const isPositive = ({ recommendation }: Judgement): boolean =>
  recommendation === 'ship' || recommendation === 'ship_with_known_risks';

function withOldIssuesNoted(judgement: Judgement, { old }: Facts): Judgement {
  const { recommendation, rationale } = judgement;
  if (old.length === 0 || !isPositive(judgement)) return judgement;
  const note = `${old.length} previously reported issue(s) remain open — not re-checked this run.`;
  return { recommendation, rationale: `${rationale} ${note}` };
}

const withSilenceNoted = (judgement: Judgement, { ownWords }: VerdictEvidence): Judgement =>
  ownWords.isUnread && isPositive(judgement)
    ? { ...judgement, rationale: `${judgement.rationale} ${UNREAD}` }
    : judgement;
const UNREAD =
  'Whether the agents told of more than they filed could not be checked, because the model gave no answer.';

/** People release the whole app, so a good word for one area is none while a blocker is known. */
function withBlockersElsewhere(judgement: Judgement, evidence: VerdictEvidence): Judgement {
  const open = describeElsewhere(evidence);
  const isGood = isPositive(judgement);
  const inOtherApps = isGood && listBlockers('Still open in another application', evidence.inOtherApps);
  return {
    recommendation: isGood && open ? 'ship_with_known_risks' : judgement.recommendation,
    rationale: [judgement.rationale, open, inOtherApps].filter(Boolean).join(' '),
  };
}

const describeElsewhere = ({ elsewhere }: VerdictEvidence): string =>
  listBlockers('Still open from earlier', elsewhere);

function listBlockers(opening: string, [first, ...others]: readonly FindingsIssue[]): string {
  if (!first) return '';
  const more = others.length > 0 ? ` (and ${others.length} more)` : '';
  return `${opening}: ${first.title}${more}.`;
}
