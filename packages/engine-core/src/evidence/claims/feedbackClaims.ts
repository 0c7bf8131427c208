// Claims that the page gave no answer, and claims that only say what a tester could not see.
import { followedBy, normalizeNegativeStateText, sentencesOf } from './claimText.ts';

const MESSAGE = 'feedback|confirmation|notification|toast|success message|response|message';
const MISSING_FEEDBACK = [
  /\b(?:unresponsive|nothing happens)\b/,
  followedBy('no', 40, `${MESSAGE}|effect|state change|visible change`),
  followedBy('without', 40, `${MESSAGE}|state change`),
  followedBy('missing|absent', 40, MESSAGE),
  followedBy(MESSAGE, 40, 'missing|absent'),
  followedBy(
    "does not|doesn't|did not|didn't|fails? to",
    40,
    'show|display|trigger|produce|provide|respond|change',
  ),
];

/** Whether an expected answer of the page is said to be missing, be it a message or any change. */
export function describesMissingFeedback(text: string): boolean {
  const normalized = normalizeNegativeStateText(text);
  return MISSING_FEEDBACK.some(pattern => pattern.test(normalized));
}

const NO_ERROR_MESSAGE = followedBy(
  "no|without|missing|lacks?|lacking|(?:not|\\w+n't) (?:show|display|give|produce|trigger|appear)",
  40,
  'errors?|warnings?|validation',
);

/** Whether the page is said to take a wrong entry without a word. */
export const deniesErrorMessage = (text: string): boolean =>
  sentencesOf(text).some(sentence => NO_ERROR_MESSAGE.test(normalizeNegativeStateText(sentence)));

/**
 * A missing error message is not made good by a message of success: that one is then the fault. Nor is anything denied
 * behind "despite": "The name does not change, despite the success message".
 */
const SHORT_WAY =
  '(?:(?!error|warning|validation|invalid|alert|despite|although|though|in spite|[.!?;]).){0,40}?';
const NO_SUCCESS_MESSAGE = [
  /\b(?:unresponsive|nothing happens|(?:does not|doesn't|did not|didn't|fails? to) (?:respond|react))\b/,
  new RegExp(
    `\\b(?:no|without|missing|absent|does not|doesn't|did not|didn't|fails? to)\\b${SHORT_WAY}\\b(?:${MESSAGE})\\b`,
  ),
  new RegExp(
    `(?<!error |warning |validation )\\b(?:${MESSAGE})\\b.{0,40}?\\b(?:missing|absent|not (?:shown|displayed|visible)|(?:does not|doesn't|did not|didn't|never) (?:appear|show)(?:s|ed)?)\\b`,
  ),
];
/** "The toast says saved, but nothing happens" */
const MESSAGE_SEEN = [
  new RegExp(
    `(?<!\\b(?:no|without|missing|not show|not display)\\b.{0,25})\\b(?:${MESSAGE})\\b(?:(?!\\b(?:not|never|no|fails?)\\b|n't).){0,30}?\\b(?:says?|said|claims?|appears?|appeared|(?:is|was) (?:shown|displayed))\\b`,
  ),
  followedBy('despite|in spite of|regardless of', 30, MESSAGE),
];

/** What the page says does not bring a mail. */
const ABOUT_MAIL =
  /\b(?:confirmation|notification|message) (?:e-?mail|mail|sms|code|link)\b|\b(?:inbox|mailbox)\b/;

/** Whether the claim is refuted by a message of success that the page did show. */
export function deniesSuccessMessage(text: string): boolean {
  const normalized = normalizeNegativeStateText(text);
  return (
    NO_SUCCESS_MESSAGE.some(pattern => pattern.test(normalized)) &&
    ![...MESSAGE_SEEN, ABOUT_MAIL].some(pattern => pattern.test(normalized))
  );
}

const DIFFICULTY = "difficult|hard|unable|cannot|can't|failed|attempt";
const LOOKING = 'capture|verify|observe';
const CAPTURE_DIFFICULTY = [followedBy(DIFFICULTY, 80, LOOKING), followedBy(LOOKING, 80, DIFFICULTY)];
const PASSING_MESSAGE = /\b(?:notification|toast|success message|transient|short-lived)\b/;
const TESTING_TOOL = /\b(?:automated (?:tools?|verification)|tooling|(?:for|due to) automation)\b/;
const SAYS_SO_ITSELF = /too transient for verification|difficult to capture or verify/;

/** Whether the claim is about the limits of automated testing. "Automation" alone may be a part of the tested app. */
export function describesAutomationLimit(text: string): boolean {
  return sentencesOf(text)
    .map(normalizeNegativeStateText)
    .some(sentence => {
      const isHardToCapture = CAPTURE_DIFFICULTY.some(pattern => pattern.test(sentence));
      return (
        SAYS_SO_ITSELF.test(sentence) ||
        (TESTING_TOOL.test(sentence) && (isHardToCapture || PASSING_MESSAGE.test(sentence))) ||
        (/\bautomation\b/.test(sentence) && isHardToCapture)
      );
    });
}
