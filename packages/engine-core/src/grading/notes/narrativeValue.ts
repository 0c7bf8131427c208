// An observed value that tells the story of the run in place of the short value that was asked for. It is only marked:
// no verdict changes.
import { citationSubstantiates } from '../../reading/citations.ts';

const NARRATIVE_OBSERVED_REASON_CODE = 'narrative_observed_value';

export interface NarrativeObservedValue {
  reasonCode: string;
  shadow: true;
  /** The kinds of story telling that were found, and those that values never have. */
  markers: string[];
  strongMarkers: string[];
  /**
   * Length of the whole trimmed value, whereas observedWords counts only the part that was
   * scanned.
   */
  observedLength: number;
  observedWords: number;
  truncated: boolean;
}

const LONGEST_ATOM = 30;
/**
 * A value must be longer than this, so 40 characters are not yet enough; six words are.
 */
const MIN_LENGTH = 40;
const MIN_WORDS = 6;
const MIN_STRONG_MARKERS = 2;
const LONGEST_SCAN = 2000;

/**
 * Only the noun forms that follow words such as "after" or "during". It is put into a larger
 * pattern that adds the word boundaries.
 */
const RETRY = 're-?(?:tr(?:y|ies)|runs?|clicks?|loads?|attempts?|submissions?)';
/** The first pattern that fits names the kind. */
const KINDS: readonly (readonly [name: string, pattern: RegExp])[][] = [
  [
    [
      'step_reference_strong',
      /\b(?:in|at|during|within|from) (?:the )?(?:(?:same|subsequent|previous|preceding|earlier|later|following|prior|first|last|final) )?steps? ?#? ?\d/,
    ],
    ['step_reference_weak', /\bsteps? ?#? ?\d/],
  ],
  [
    [
      'retry_strong',
      new RegExp(
        `\\bre-?(?:tried|ran|clicked|loaded|submitted|attempted)\\b|\\b(?:after|following|upon|on|during|via|through) (?:(?:an?|the|another|each|one|two|second|third) )?${RETRY}\\b`,
      ),
    ],
    ['retry_weak', /\bre-?(?:tr(?:y|ies|ying)|click(?:ing)?|run|load(?:ing)?)\b/],
  ],
  [['run_sequence', /\b(?:subsequent(?:ly)?|previous(?:ly)?|earlier|thereafter|afterwards?)\b/]],
  [
    [
      'meta_language',
      /\bthis (?:run|test|check|criterion|assertion|attempt|verification)\b|\bthe (?:test plan|criterion|assertion|verification step)\b|\bas (?:noted|observed|confirmed|described) (?:above|below|earlier|previously)\b/,
    ],
  ],
  [['confirmation', /\b(?:confirmed|verified|validated|observed|checked)\b/]],
  [['temporal', /\b(?:after|then|once|before|during|while)\b/]],
  [['sentence_final', /[.!?]["'’)\]]?$/]],
];
/**
 * These names must match those in KINDS letter for letter; a name missing here still shows up
 * among the markers but no longer counts towards a finding.
 */
const STRONG: ReadonlySet<string> = new Set([
  'step_reference_strong',
  'retry_strong',
  'run_sequence',
  'meta_language',
]);

export function detectNarrativeObservedValue(
  observed: string | undefined,
  expected: string | undefined,
): NarrativeObservedValue | undefined {
  const value = observed?.trim() ?? '';
  // Cut before the patterns run, which bounds their work on a long text. Lower case is needed
  // because the patterns have no flag for ignoring case, and single spaces because they expect one
  // between words.
  const text = value.slice(0, LONGEST_SCAN).replace(/\s+/g, ' ').toLowerCase();
  const observedWords = text.split(' ').length;
  if (value.length <= MIN_LENGTH || observedWords < MIN_WORDS) return undefined;
  // The order matters: a missing expected value becomes an empty text, which is not short, so the
  // second test never sees undefined. An observed value that bears out the expected one is left
  // alone, however much story surrounds it.
  if (!isShortValue(expected ?? '') || citationSubstantiates(value, expected!)) return undefined;
  // Each group yields one marker at most, and its strong pattern stands first. "In step 3"
  // therefore gives the strong step reference without the weak one, and naming two steps still
  // counts once.
  const markers = KINDS.flatMap(kinds => kinds.find(([, pattern]) => pattern.test(text))?.[0] ?? []);
  const strongMarkers = markers.filter(name => STRONG.has(name));
  if (strongMarkers.length < MIN_STRONG_MARKERS) return undefined;
  return {
    reasonCode: NARRATIVE_OBSERVED_REASON_CODE,
    shadow: true,
    markers,
    strongMarkers,
    observedLength: value.length,
    observedWords,
    truncated: value.length > LONGEST_SCAN,
  };
}

/**
 * Only a short value can be replaced by a story; where a sentence was expected, a sentence in
 * return is no sign of one. A full stop is allowed just between two digits: "3.14" passes,
 * "Saved." and ".5" do not.
 */
function isShortValue(expected: string): boolean {
  const value = expected.trim();
  return value !== '' && value.length <= LONGEST_ATOM && !/[!?;]|(?<!\d)\.|\.(?!\d)/.test(value);
}
