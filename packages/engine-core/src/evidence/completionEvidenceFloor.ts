// An agent that was sent to read a value off a page may report one that it never saw. This finds such a value: it has
// to occur in what the runtime itself saw.
import type { RevealedFact } from '@zorvanta/shared-types';
import type { EvidenceAction } from '../contracts/loop.ts';
import { killSwitchEnabled } from '../ground/featureFlags.ts';
import { pinPresentInPage } from '../reading/citations.ts';
import { readOutline } from '../reading/outline.ts';

/**
 * The decision function below does not consult this switch; a caller that wants to honour it has
 * to ask before calling.
 */
export const completionEvidenceFloorEnabled = (): boolean => killSwitchEnabled('COMPLETION_EVIDENCE_FLOOR');

export interface CompletionEvidence {
  /**
   * Compared with the exact string "runtime_observed" when claims are judged. Entries of another
   * provenance may be passed in, but they neither support a value nor count towards the minimum
   * amount of text.
   */
  provenance: string;
  text: string;
}

export interface ExtractedValue {
  /** What the value is; perhaps empty. */
  descriptor: string;
  value: string;
}

export interface CompletionFloorInput {
  objectiveText: string;
  reportStatus: string;
  evidence: readonly CompletionEvidence[];
  /**
   * Leaving this out equals an empty list and ends in "shadow_only", provided that the objective
   * asks for a value and the page is readable.
   */
  extractedValues?: readonly ExtractedValue[];
  /** The page is drawn, so that its texts cannot be read. */
  evidenceAvailabilityGap?: boolean;
}

export interface CompletionFloorDecision {
  /** "shadow_only": suspicious, but proof of nothing. "demote": a reported value was made up. */
  decision: 'pass' | 'abstain' | 'shadow_only' | 'demote';
  reason: string;
  /** What the agent was sent to read. */
  targetDescriptor?: string;
}

/**
 * Measured over all observed texts joined together, so several short snapshots can reach it where
 * one alone would not.
 */
export const MIN_OBSERVED_CORPUS_CHARS = 40;
/**
 * Counted after whitespace is removed: "AB 991234" has eight characters left and just qualifies.
 */
export const MIN_STRIPPED_CONTAINMENT_CHARS = 8;

/**
 * Sorts out reports that there is nothing to judge about, then leaves the values to `judgeClaims`.
 * The status is checked first, so an unfinished report passes whatever its objective was.
 */
export function decideCompletionEvidenceFloor(input: CompletionFloorInput): CompletionFloorDecision {
  if (!['ok', 'done', 'completed'].includes(input.reportStatus)) {
    return { decision: 'pass', reason: 'report is not a terminal completion' };
  }
  const targetDescriptor = recognizeEvidenceBearingObjective(input.objectiveText);
  if (!targetDescriptor) {
    return { decision: 'abstain', reason: 'objective is not a strict extraction objective' };
  }
  // The two early results above carry no target; from here on each decision has one.
  return { ...judgeClaims(input, targetDescriptor), targetDescriptor };
}

/**
 * The order of the checks decides the answer. A drawn page abstains before the values are looked
 * at, and a report without values is "shadow_only" even when nothing was observed. Only a value
 * held against enough text can lead to "demote".
 */
function judgeClaims(
  { evidence, extractedValues = [], evidenceAvailabilityGap }: CompletionFloorInput,
  target: string,
): CompletionFloorDecision {
  if (evidenceAvailabilityGap) {
    return { decision: 'abstain', reason: 'evidence-availability gap (canvas/off-DOM surface)' };
  }
  // Blank values are dropped here too, because the input may be built without
  // `extractedValuesFromReportArgs`.
  const claims = extractedValues.filter(({ value }) => value.trim() !== '');
  if (claims.length === 0) return { decision: 'shadow_only', reason: 'no_typed_claim' };
  const observed = evidence
    .filter(({ provenance, text }) => provenance === 'runtime_observed' && text.trim() !== '')
    .map(({ text }) => text);
  // With so little text, a value that is not found may simply not have been captured, so its
  // absence must not demote the report.
  if (observed.join('').length < MIN_OBSERVED_CORPUS_CHARS) {
    return { decision: 'abstain', reason: 'runtime-observed evidence corpus is thin or absent' };
  }
  // Each value must occur within one observed text; the texts are not joined, so halves from two
  // snapshots do not add up to a match. A single value without support is enough to demote, and
  // the first such value is the one named in the reason.
  const madeUp = claims.find(({ value }) => !observed.some(text => groundsClaimValue(text, value)));
  if (!madeUp) {
    return { decision: 'pass', reason: 'runtime-observed evidence substantiates the claimed value(s)' };
  }
  const { value, descriptor } = madeUp;
  const reason = `claimed value "${value}" for "${descriptor || target}" appears in no runtime-observed evidence`;
  return { decision: 'demote', reason };
}

/**
 * Tries the page lookup first. If that fails, it compares without whitespace and case, which finds
 * a value that the page splits over several nodes: "AB" followed by "991234" matches "AB991234".
 */
export function groundsClaimValue(seen: string, value: string): boolean {
  if (pinPresentInPage(seen, value)) return true;
  const stripped = withoutBlanks(value);
  // Shorter ones occur in any long text by chance.
  if (stripped.length < MIN_STRIPPED_CONTAINMENT_CHARS) return false;
  // The outline texts are joined rather than the raw snapshot, since role names and quotation
  // marks between two nodes would break up the value.
  return withoutBlanks(
    readOutline(seen)
      .map(({ text }) => text)
      .join(''),
  ).includes(stripped);
}

const withoutBlanks = (text: string): string => text.replace(/\s+/g, '').toLowerCase();

// ---- What the agent was sent to read ----

const READS_VALUE =
  /\b(?:find|locate|copy|extract|read|retrieve|grab|capture|fetch|look\s+up|note|record|what(?:['’]s|\s+(?:is|are)))\b/;

const wordSet = (words: string): ReadonlySet<string> => new Set(words.split(' '));
/**
 * A word from this list makes an objective a request for a value. Singular and plural are listed
 * separately because words are compared whole.
 */
const IDENTIFIER_NOUNS = wordSet(
  'id ids number numbers code codes price prices cost costs total totals amount amounts balance balances value values email emails address addresses date dates reference references ref iban sku skus serial serials token tokens key keys url urls quantity quantities qty count counts rate rates score scores phone phones zip postcode username usernames handle handles',
);
/** "The status code", "the error number": parts of a page, and no values. */
const UI_STRUCTURE_STOPLIST = wordSet(
  'status statuses link links name names message messages button buttons page pages error errors title titles text texts label labels screen screens tab tabs menu menus icon icons field fields heading headings banner banners tooltip tooltips dialog dialogs modal modals popup popups checkbox checkboxes dropdown dropdowns sidebar toolbar breadcrumb spinner placeholder placeholders',
);
/**
 * Words that may stand before the noun without belonging to its name: "What is the total?" gives
 * "total", not "the total".
 */
const NO_MODIFIERS = wordSet(
  'the a an my your its their our his her of for to in on at with and or this that these those any some all each current latest find locate copy extract read retrieve grab capture fetch look up note record what is are',
);
/**
 * Counts the modifier as well as the nouns.
 */
const MAX_DESCRIPTOR_WORDS = 4;

/** The name of the value, such as "order number"; nothing for another kind of task. */
export function recognizeEvidenceBearingObjective(objectiveText: string): string | undefined {
  // The pattern and the word lists are in lower case, so this has to come before both.
  const objective = objectiveText.toLowerCase();
  if (!READS_VALUE.test(objective)) return undefined;
  // Punctuation splits words, so "customer's email" becomes "customer", "s", "email". The length
  // check on the modifier below keeps that lone "s" out of the name.
  const words = objective.match(/[a-z0-9]+/g) ?? [];
  const anchor = words.findIndex(word => IDENTIFIER_NOUNS.has(word));
  if (anchor < 0) return undefined;
  const before = words[anchor - 1] ?? '';
  // Ends the search altogether: a noun further on in the objective is not tried after "status
  // code".
  if (UI_STRUCTURE_STOPLIST.has(before)) return undefined;
  const isModifier = before.length > 1 && !NO_MODIFIERS.has(before);
  // The name runs from the first noun to the last one directly following it. "Find the invoice
  // number and total amount" stops at "and" and gives "invoice number". When nouns run to the end
  // of the objective, `end` is -1 and all of them are taken.
  const rest = words.slice(anchor);
  const end = rest.findIndex(word => !IDENTIFIER_NOUNS.has(word));
  const nouns = end < 0 ? rest : rest.slice(0, end);
  return [...(isModifier ? [before] : []), ...nouns].slice(0, MAX_DESCRIPTOR_WORDS).join(' ');
}

// ---- What a report and a turn bring along ----

export function extractedValuesFromReportArgs(written: unknown): ExtractedValue[] {
  if (!Array.isArray(written)) return [];
  return written.flatMap(entry => {
    // A null entry turns into an empty object and is then dropped for lack of a value, instead of
    // throwing. Values that are not strings, numbers included, are dropped as well.
    const { descriptor, value } = entry ?? {};
    if (typeof value !== 'string' || value.trim() === '') return [];
    return [{ descriptor: typeof descriptor === 'string' ? descriptor.trim() : '', value: value.trim() }];
  });
}

export function completionEvidenceEntriesFromActions(
  actions: readonly Pick<EvidenceAction, 'pageSnapshot'>[],
  revealedFacts: readonly RevealedFact[],
): CompletionEvidence[] {
  // Page snapshots are labelled as observed here, whereas revealed facts keep the provenance they
  // came with. That label decides whether a text can support a value later.
  const seen = actions.map(({ pageSnapshot }) => ({
    provenance: 'runtime_observed',
    text: pageSnapshot ?? '',
  }));
  const told = revealedFacts.map(({ provenance, message, data }) => ({
    provenance,
    text: [message, data && JSON.stringify(data)].filter(Boolean).join(' '),
  }));
  // Actions without a snapshot were given an empty text above and disappear here.
  return [...seen, ...told].filter(({ text }) => text.trim() !== '');
}
