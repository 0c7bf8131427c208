// Keeps an agent from guessing a verification code. A lenient site accepts a guess, and the sign-up then looks as if
// it worked.

export const NO_EMAIL_REASON =
  'Refused: no verification code has been retrieved in this run. Call check_email, read the real code from its ' +
  'result, then enter that exact code. Never guess or fabricate a verification code.';
export const MISMATCH_REASON =
  'Refused: the value does not match any code in the fetched email. Re-read the email from check_email and enter ' +
  'the exact code it contains. Never guess or fabricate a verification code.';

/** Of a code without blanks and hyphens. */
export const MIN_CODE_LEN = 4;
export const MAX_CODE_LEN = 12;

export interface VerificationCodeWrite {
  value: string;
  /** Subject and text of the e-mails that the run has fetched. */
  fetchedEmailTexts: readonly string[];
  /** What the user wrote: a code sent to their own phone or inbox reaches the agent only through them. */
  userTexts?: readonly string[];
}

export type VerificationCodeDecision = { allowed: true } | { allowed: false; reason: string };

export function evaluateVerificationCodeWrite(write: VerificationCodeWrite): VerificationCodeDecision {
  const { value, fetchedEmailTexts, userTexts = [] } = write;
  const code = value.replace(/[\s-]+/g, '').toLowerCase();
  const holdsCode = (text: string) => extractCandidateCodes(text).has(code);
  if (fetchedEmailTexts.some(holdsCode) || userTexts.some(holdsCode)) return { allowed: true };
  return { allowed: false, reason: fetchedEmailTexts.length === 0 ? NO_EMAIL_REASON : MISMATCH_REASON };
}

/**
 * Every text that a code in here can be. Codes are often printed in groups ("123 456", "ABC-123"), so neighbouring
 * words count joined as well; a part of a word never counts.
 */
export function extractCandidateCodes(text: string): Set<string> {
  const codes = new Set<string>();
  for (const segment of text.toLowerCase().split(/[^a-z0-9\s-]+/)) {
    const words = segment.split(/[\s-]+/).filter(word => word !== '');
    for (let start = 0; start < words.length; start++) {
      let joined = '';
      for (let next = start; next < words.length; next++) {
        joined += words[next];
        if (joined.length > MAX_CODE_LEN) break;
        if (joined.length >= MIN_CODE_LEN) codes.add(joined);
      }
    }
  }
  return codes;
}

// Mail comes from strangers, so the patterns take linear time on any text: an unclosed script reaches to the end, as
// it does in a browser, and a tag holds no "<".
const HIDDEN_ELEMENT = /<(script|style)\b[^<>]*>[\s\S]*?(?:<\/\1\b[^>]*>?|$)/gi;
const TAG = /<[^<>]*>/g;

/** The text of an HTML mail, good enough to look for a code in it. */
export function htmlToComparableText(html: string | null | undefined): string {
  return (html ?? '')
    .replace(HIDDEN_ELEMENT, ' ')
    .replace(TAG, ' ')
    .replace(/&nbsp;/gi, ' ')
    .replace(/&amp;/gi, '&')
    .replace(/&lt;/gi, '<')
    .replace(/&gt;/gi, '>')
    .replace(/&quot;/gi, '"')
    .replace(/&#(\d+);/g, (_, digits) => characterOf(Number.parseInt(digits, 10)))
    .replace(/&#x([0-9a-f]+);/gi, (_, digits) => characterOf(Number.parseInt(digits, 16)));
}

function characterOf(codePoint: number): string {
  return codePoint <= 0x10ffff ? String.fromCodePoint(codePoint) : ' ';
}
