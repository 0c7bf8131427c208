// Brings the verdict in line with what the agents did and found. "ship" has to be earned: people release on it.
import type { FindingsIssue, FindingsVerdict, TestedArea } from '../../contracts/checkpoints.ts';
import type { ChildState } from '../../contracts/coordinator.ts';
import { isLeftOutByChoice } from '../scoping/leftOut.ts';
import { decisiveChildren, hasTested } from '../sending/child/testedAreas.ts';
import { describeIssues, focusedVerdict, isTestingLimitation } from './focusedVerdict.ts';
import { isSevere } from './sameIssues.ts';

/** Everything else that the card says, and who stands behind it. */
interface VerdictEvidence {
  children: readonly ChildState[];
  areas: readonly TestedArea[];
  issues: readonly FindingsIssue[];
  /** Open blockers of areas that this card is not about. */
  elsewhere: readonly FindingsIssue[];
  notTested: FindingsVerdict['not_tested'];
  /** Some of it was asked for, and nobody chose to leave it out. */
  hasGaps: boolean;
}

type Judgement = Pick<FindingsVerdict, 'recommendation' | 'rationale'>;

export function settleVerdict(claimed: Partial<Judgement>, evidence: VerdictEvidence): FindingsVerdict {
  const facts = weigh(evidence);
  const own = judge(evidence, facts);
  const judgement = {
    recommendation: claimed.recommendation ?? own.recommendation,
    rationale: claimed.rationale ?? own.rationale,
  };
  const settled = RULES.map(rule => rule(judgement, facts)).find(Boolean) ?? judgement;
  const noted = withBlockersElsewhere(withOldIssuesNoted(settled, facts), evidence);
  return { ...noted, not_tested: evidence.notTested };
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
  /** By what agents told, the model has a reason of its own to warn: a fault that nobody filed, or something untested. */
  mayWarn: boolean;
  /** The user finds on the card what a warning is about. */
  showsConcern: boolean;
}

function weigh({ children, areas, issues, notTested, hasGaps }: VerdictEvidence): Facts {
  const fresh = issues.filter(({ carriedForward }) => !carriedForward);
  const failed = children.filter(({ run }) => run?.status === 'failed').map(({ label }) => label);
  const concerns = [
    fresh.length > 0 && describeIssues(fresh),
    failed.length > 0 && `Saved plans failed: ${failed.join(', ')}.`,
    hasGaps && 'Not everything could be tested.',
  ];
  return {
    fresh,
    old: issues.filter(({ carriedForward }) => carriedForward),
    hasTests: children.some(hasTested),
    concerns: concerns.filter(Boolean).join(' '),
    mayWarn:
      areas.some(({ status }) => status === 'issues_found') ||
      notTested.some(({ reason }) => !isLeftOutByChoice(reason)),
    showsConcern:
      issues.length > 0 ||
      notTested.length > 0 ||
      areas.some(area => area.status === 'issues_found' || !!area.coverage_not_tested?.length),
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

const onlyOldIssues: Rule = (judgement, { old, hasTests, concerns, mayWarn }) => {
  if (old.length === 0 || !hasTests || concerns) return undefined;
  if (mayWarn && !isPositive(judgement)) return undefined;
  const severe = old.find(isSevere);
  if (severe) {
    return {
      recommendation: 'conditional_ship',
      rationale: `Nothing new was found, but a blocking issue of an earlier run is open and was not checked again: ${severe.title}.`,
    };
  }
  return isPositive(judgement) ? judgement : { recommendation: 'ship', rationale: CLEAN_RUN };
};
const CLEAN_RUN =
  'The current run completed cleanly with no new issues; open issue(s) from a prior run were not re-checked this run and do not block it.';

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

const emptyWarning: Rule = ({ recommendation, rationale }, { hasTests, showsConcern }) => {
  const warns = recommendation === 'ship_with_known_risks' || recommendation === 'conditional_ship';
  return warns && hasTests && !showsConcern ? { recommendation: 'ship', rationale } : undefined;
};

/** The first that applies decides. */
const RULES: readonly Rule[] = [
  wentInCircles,
  onlyOldIssues,
  heldBack,
  blockers,
  nothingTested,
  unearnedShip,
  emptyWarning,
];

const isPositive = ({ recommendation }: Judgement): boolean =>
  recommendation === 'ship' || recommendation === 'ship_with_known_risks';

function withOldIssuesNoted(judgement: Judgement, { old }: Facts): Judgement {
  const { recommendation, rationale } = judgement;
  if (old.length === 0 || !isPositive(judgement) || rationale.includes('not re-checked this run'))
    return judgement;
  const note = `${old.length} previously reported issue(s) remain open — not re-checked this run.`;
  return { recommendation, rationale: `${rationale} ${note}` };
}

/** A good word for one area must not read like one for the whole app. */
function withBlockersElsewhere(
  judgement: Judgement,
  { elsewhere: [first, ...others] }: VerdictEvidence,
): Judgement {
  if (!first || !isPositive(judgement)) return judgement;
  const more = others.length > 0 ? ` (and ${others.length} more)` : '';
  return { ...judgement, rationale: `${judgement.rationale} Still open elsewhere: ${first.title}${more}.` };
}
