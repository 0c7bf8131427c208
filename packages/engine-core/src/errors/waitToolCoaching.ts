// A failed wait tells the model what to do next. The same text later reaches people, who must get the fact only.
export const WAIT_NOT_FOUND_COACHING =
  'It may be there in other words: look at the page before you wait again.';
export const WAIT_CANVAS_COACHING = 'Look for it in the picture instead of waiting.';
export const WAIT_CANVAS_FACTUAL_MARKER = 'is not DOM-visible on this canvas surface';

export const WAIT_COACHING_FRAGMENTS: readonly string[] = [WAIT_NOT_FOUND_COACHING, WAIT_CANVAS_COACHING];

export const CLIENT_FORBIDDEN_WAIT_TERMS: readonly string[] = [
  'wait_for_element',
  'wait_for_text',
  '<canvas>',
  'DOM-visible',
  'oracle',
];

const CANVAS_ERROR = new RegExp(`^Text "(.*?)" ${WAIT_CANVAS_FACTUAL_MARKER}`, 's');

export const waitNotFoundError = (text: string, timeoutSeconds: number): string =>
  `Text "${text}" not found within ${timeoutSeconds}s. ${WAIT_NOT_FOUND_COACHING}`;

export function waitCanvasNotVisibleError(text: string): string {
  return `Text "${text}" ${WAIT_CANVAS_FACTUAL_MARKER} — text painted on <canvas> is not detectable by wait_for_element here. ${WAIT_CANVAS_COACHING}`;
}

export function stripWaitToolCoaching(error: string): string;
export function stripWaitToolCoaching(error: string | undefined): string | undefined;
export function stripWaitToolCoaching(error: string | undefined): string | undefined {
  if (!error) return error;
  let text = error;
  for (const fragment of WAIT_COACHING_FRAGMENTS) text = text.replaceAll(fragment, '');
  return text
    .replace(/\s{2,}/g, ' ')
    .replace(/\s([.,;])/g, '$1')
    .trim();
}

/** A sentence for people who know nothing of tools, or nothing when the error cannot be told without them. */
export function clientWaitFailureEvidence(error: string | undefined): string | undefined {
  const fact = stripWaitToolCoaching(error);
  if (!fact) return undefined;
  const canvasText = CANVAS_ERROR.exec(fact)?.[1];
  if (canvasText !== undefined)
    return `The text "${canvasText}" was not found in the page's readable content.`;
  const lowerCase = fact.toLowerCase();
  const namesInternals = CLIENT_FORBIDDEN_WAIT_TERMS.some(term => lowerCase.includes(term.toLowerCase()));
  return namesInternals ? undefined : fact;
}
