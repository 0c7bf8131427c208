// Toasts and banners can come and go between two screenshots. The browser service notes each of them in one line of
// the page snapshot; this file fixes the form of those lines and reads them again.

export const TRANSIENT_DOM_ANNOTATION_LABEL = 'transient:';

const LABEL = /\btransient:/i;
const QUOTED_TEXT = /\btransient:\s*"([^"]+)"/i;

const SUCCESS =
  /\b(?:success|saved|created|sent|submitted|updated|confirmed|confirmation|completed|complete|done)\b/;
// "Your changes weren't saved" must not pass for success, so every contraction with "not" counts.
const NEGATED_SUCCESS =
  /\b(?:not|never|no|cannot|[a-z]+n['’]t|unable to|failed to|fails to)\b.{0,40}\b(?:success|saved?|created?|send|sent|submit|submitted|updated?|confirm|confirmed|confirmation|completed?|done)\b/;
const FAILED_ACTION =
  /\b(?:save|create|send|submit|update|confirm|complete)\b.{0,20}\b(?:failed|error|unsuccessful)\b/;
const FEEDBACK_CHECK = /\b(?:feedback|confirmation|notification|toast|message)\b/;

export function formatTransientDomAnnotation(text: string, details: string): string {
  // Readers take one line and the text up to the next quotation mark, so neither may stand inside the text.
  const quotable = text.replace(/\s+/g, ' ').trim().replaceAll('"', "'");
  return `\u26a1 ${TRANSIENT_DOM_ANNOTATION_LABEL} "${quotable}" ${details}`;
}

export function containsTransientDomAnnotation(value: unknown): boolean {
  return typeof value === 'string' && LABEL.test(value);
}

export function getTransientDomAnnotationLines(value?: string | null): string[] {
  return (value ?? '')
    .split(/\r?\n/)
    .filter(line => LABEL.test(line))
    .map(line => line.trim());
}

/** What the page showed, or the whole line when it quotes nothing. */
export function transientAnnotationText(line: string): string {
  return QUOTED_TEXT.exec(line)?.[1] ?? line;
}

export function isPositiveTransientFeedbackText(text: string): boolean {
  const normalized = text.toLowerCase();
  return SUCCESS.test(normalized) && !NEGATED_SUCCESS.test(normalized) && !FAILED_ACTION.test(normalized);
}

/** The messages that came and went, of those that say that something has worked. */
export const positiveTransientTexts = (value?: string | null): string[] =>
  getTransientDomAnnotationLines(value).map(transientAnnotationText).filter(isPositiveTransientFeedbackText);

/** Whether a check asks for feedback that may be gone before the next screenshot. */
export function describesTransientFeedbackVerification(value?: string | null): boolean {
  return FEEDBACK_CHECK.test((value ?? '').toLowerCase());
}
