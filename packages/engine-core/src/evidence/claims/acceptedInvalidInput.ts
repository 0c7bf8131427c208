import { followedBy, normalizeNegativeStateText, sentencesOf } from './claimText.ts';

const DULY = 'correctly|properly|successfully|as expected';
const REJECTION = 'reject(?:s|ed|ing)?';
const DULY_REJECTED = [followedBy(DULY, 30, REJECTION), followedBy(REJECTION, 30, DULY)];
/** "Not properly rejected" is the defect itself, and so is "should be rejected". */
const ONLY_WISHED_FOR = followedBy(
  "not|never|no|without|should|must|expected to|instead of|\\w+n't",
  30,
  REJECTION,
);

const MISSING_VALIDATION = [
  followedBy('missing|no|absent|lacks?|without|bypass(?:es|ed)?|skip(?:s|ped)?', 40, 'validation'),
  followedBy(
    'validation',
    40,
    "missing|absent|not (?:working|enforced|present|triggered|applied)|(?:does not|doesn't|doesnt) (?:fire|work|trigger|apply)|never (?:fires|fired|triggers|triggered)",
  ),
];

const ACCEPTED = 'accept(?:s|ed|ing)?|allow(?:s|ed|ing)?|went through|succeed(?:s|ed)?';
const INPUT = '(?:submission|form|field|input|value|e-?mail|password|credential)s?';
const INVALID_INPUT = [
  `(?:empty|blank|invalid|incomplete)(?: [\\w-]+){0,2} ${INPUT}`,
  `${INPUT}(?: (?:is|are|was|were))?(?: left)? (?:empty|blank|invalid)`,
  `${INPUT}\\b.{0,40}?\\bleft (?:empty|blank)`,
].join('|');
const INVALID_INPUT_ACCEPTED = [
  followedBy(ACCEPTED, 80, INVALID_INPUT),
  followedBy(INVALID_INPUT, 60, ACCEPTED),
];

/**
 * Whether a claim says that a form took what it should have refused. Nothing is missing from the page then, and
 * nothing fails visibly, so the rules about missing content and missing evidence do not apply.
 */
export function describesAcceptedInvalidInputDefect(text: string): boolean {
  const sentences = sentencesOf(text).map(normalizeNegativeStateText);
  return sentences.filter(sentence => !describesDueRejection(sentence)).some(describesMissedRejection);
}

const describesDueRejection = (sentence: string): boolean =>
  DULY_REJECTED.some(pattern => pattern.test(sentence)) && !ONLY_WISHED_FOR.test(sentence);

const describesMissedRejection = (sentence: string): boolean =>
  [...MISSING_VALIDATION, ...INVALID_INPUT_ACCEPTED].some(pattern => pattern.test(sentence));
