// What an agent's check proved: whether it failed, and whether a page outline shows what the check waited for.
// Nothing here needs `isVerificationOracleClearAction` and `VERIFICATION_ORACLE_CLEAR_ACTIONS`.
import { actionsOf } from '../contracts/actionKinds.ts';
import type { ToolResponse } from '../contracts/loop.ts';
import { type OutlineNode, PASSING_MESSAGE_ROLE, readOutline } from '../reading/outline.ts';
import { mentions } from '../reading/words.ts';
import { containsTransientDomAnnotation } from '../trace/transientAnnotations.ts';

/** The tools whose failure speaks against a step, and those whose success makes the failure good. */
export const VERIFICATION_ORACLE_ACTIONS = actionsOf('check');
export const VERIFICATION_ORACLE_CLEAR_ACTIONS = actionsOf('check', 'script');

export const isVerificationOracleAction = (name: string) => VERIFICATION_ORACLE_ACTIONS.has(name);
export const isVerificationOracleClearAction = (name: string) => VERIFICATION_ORACLE_CLEAR_ACTIONS.has(name);

type CheckResult = Pick<ToolResponse, 'error' | 'valueMismatch'> | null | undefined;

export function isVerificationFailureResult(response: CheckResult): boolean {
  return hasErrorText(response) || response?.valueMismatch === true;
}

export function verificationFailureText(response: CheckResult): string {
  if (hasErrorText(response)) return response.error;
  return response?.valueMismatch === true ? 'expected value did not match' : 'the verification did not pass';
}

function hasErrorText(response: CheckResult): response is { error: string } {
  return typeof response?.error === 'string' && response.error !== '';
}

// ---- Awaited texts in page outlines ----

export const IDENTIFIER_LABEL_DESCRIPTOR_WORDS: readonly string[] = [
  'number',
  'no',
  'id',
  'identifier',
  'code',
];
export const IDENTIFIER_LABEL_ANCHOR_WORDS: readonly string[] = ['reference', 'ref'];
export const IDENTIFIER_LABEL_STOP_WORDS: readonly string[] =
  'a an and appear appears are be been complete completed displayed for in is message of on or page present screen shown success the to visible was were with'.split(
    ' ',
  );
/** "Invalid code" is a whole message, not a label that a code follows. */
const MESSAGE_WORDS = ['enter', 'expired', 'incorrect', 'invalid', 'missing', 'sent', 'unknown', 'wrong'];

const ECHO_OR_INVISIBLE =
  /\b(?:aria-hidden|display:\s*none|hidden|not visible|off[- ]?screen|own input|prompt|query|request|user input|user asked|typed text)\b/gi;
const VANISHED = /\b(?:disappeared|removed|not visible|not shown|no longer|hidden)\b/gi;

/**
 * Whether the outline shows the awaited text, or for a label such as "Order number" the identifier it announces:
 * "Order #AB-99812" will do, the bare label will not.
 */
export function pageSnapshotSatisfiesTarget(
  target: string | null | undefined,
  pageSnapshot: string | null | undefined,
): boolean {
  const awaited = normalizeText(target);
  if (!awaited || !pageSnapshot) return false;
  const anchors = identifierLabelAnchors(awaited);
  const isBareLabel = anchors !== null && !/\d/.test(awaited);
  const shows = (text: string) =>
    (!isBareLabel && lineContainsTarget(text, awaited)) ||
    (anchors !== null && lineContainsIdentifier(text, anchors));
  const nodes = readOutline(pageSnapshot);
  return nodes.some((node, index) => {
    const isLabel = isBareLabel && normalizeText(node.text).replace(/:$/, '') === awaited;
    // In lists and tables, the identifier follows in the element after its label.
    const text = isLabel ? `${awaited}: ${nodes[index + 1]?.text ?? ''}` : node.text;
    return shows(text) && isEvidence({ ...node, text }, awaited);
  });
}

/** The words that tell which identifier an awaited label announces; null when the text is no such label. */
export function identifierLabelAnchors(target: string): string[] | null {
  const words = wordsOf(target);
  const anchors = words.filter(
    word =>
      word.length > 1 &&
      !IDENTIFIER_LABEL_DESCRIPTOR_WORDS.includes(word) &&
      !IDENTIFIER_LABEL_STOP_WORDS.includes(word),
  );
  // At the start, "no" denies something: "No results found".
  const announcesIdentifier = words.some(
    (word, index) =>
      IDENTIFIER_LABEL_ANCHOR_WORDS.includes(word) ||
      (IDENTIFIER_LABEL_DESCRIPTOR_WORDS.includes(word) && (word !== 'no' || index > 0)),
  );
  const isMessage = words.some(word => MESSAGE_WORDS.includes(word));
  return announcesIdentifier && !isMessage && anchors.length > 0 ? [...new Set(anchors)] : null;
}

export function lineContainsTarget(line: string, target: string): boolean {
  const text = normalizeText(line);
  const awaited = normalizeText(target);
  const withoutColon = awaited.replace(/(?<![\s:：])[\s:：]+$/, '');
  return mentions(text, awaited) || (withoutColon.length > 1 && mentions(text, withoutColon));
}

/** Whether an identifier follows the word: "Order AB-12", "order number is AB12", "Order #1001". */
export function anchorBoundToIdentifierToken(line: string, anchor: string): boolean {
  const followed = new RegExp(
    `\\b${anchor}\\b((?: (?:number|no|id|identifier|code|is)\\b\\.?)*[ :#-]*)([a-z0-9][a-z0-9_-]*)`,
    'g',
  );
  return [...normalizeText(line).matchAll(followed)].some(
    ([, link, token]) => isIdentifierLike(token) || (ANNOUNCES_NUMBER.test(link) && /^\d{3,}$/.test(token)),
  );
}

/** A mere number is an identifier only where something says so: "Order 100 sheets" names none. */
const ANNOUNCES_NUMBER = /[:#]|number|no|id|code/;

function lineContainsIdentifier(line: string, anchors: string[]): boolean {
  const words = wordsOf(line);
  return (
    anchors.every(anchor => words.includes(anchor)) &&
    anchors.some(anchor => anchorBoundToIdentifierToken(line, anchor))
  );
}

/** Letters with at least two digits, or a prefix and a number, as in "AB-1". */
function isIdentifierLike(token: string): boolean {
  return (/[a-z]/.test(token) && /\d.*\d/.test(token)) || /^[a-z]{2,}[-_]\d+$/.test(token);
}

/**
 * Lines that repeat what the agent asked for, or that nobody sees, prove nothing. The words that tell them apart do
 * not count where the awaited text holds them itself, as in "Request submitted".
 */
function isEvidence({ role, text, states }: OutlineNode, awaited: string): boolean {
  const isPassing = role === PASSING_MESSAGE_ROLE || containsTransientDomAnnotation(text);
  const disqualifying = [text, ...states].join(' ').match(isPassing ? VANISHED : ECHO_OR_INVISIBLE) ?? [];
  return disqualifying.every(words => awaited.includes(normalizeText(words)));
}

function wordsOf(text: string): string[] {
  return text.toLowerCase().match(/[a-z0-9]+/g) ?? [];
}

/** Equal for texts that differ in white space or letter case only. */
export function normalizeText(text: string | null | undefined): string {
  return (text ?? '').replace(/\s+/g, ' ').trim().toLowerCase();
}
