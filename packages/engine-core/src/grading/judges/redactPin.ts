// Hides the expected value in a check, so that who reads the picture cannot repeat it from the question.
import { runsIn, tokensOf } from '../../reading/tokens.ts';

const REDACTION_PLACEHOLDER = '[value]';

/** The value, and each of its words and numbers, longest first. "on" and "of" are in every sentence. */
function buildRedactionTargets(resolvedPin: string | undefined): string[] {
  const pin = resolvedPin?.trim();
  if (!pin) return [];
  const parts = tokensOf(pin)
    // The currency of an amount tells as much as its digits.
    .flatMap(({ start, end }) => pin.slice(start, end).match(/\d(?:.*\d)?|\p{L}+/gu) ?? [])
    .filter(part => /\d|\p{L}{3}|\p{Lo}{2}/u.test(part));
  return [...Map.groupBy([pin, ...parts], target => target.toLowerCase()).values()]
    .map(([first]) => first!)
    .sort((a, b) => b.length - a.length);
}

/** Whole words and numbers only, the numbers in any notation: the pin 7 is not in "Page 17". */
export function redactPin(
  text: string | undefined,
  resolvedPin: string | undefined,
  placeholder = REDACTION_PLACEHOLDER,
): string {
  const source = text ?? '';
  const tokens = tokensOf(source);
  const hidden: { start: number; end: number }[] = [];
  const found = buildRedactionTargets(resolvedPin).flatMap(target =>
    runsIn(source, tokensOf(target), tokens),
  );
  for (const { start, end } of found.sort((a, b) => a.start - b.start)) {
    const last = hidden.at(-1);
    // Several placeholders in a row would tell how many words the value has.
    if (last && !source.slice(last.end, start).trim()) last.end = Math.max(last.end, end);
    else hidden.push({ start, end });
  }
  const kept = hidden.map(({ start }, index) => source.slice(hidden[index - 1]?.end ?? 0, start));
  return [...kept, source.slice(hidden.at(-1)?.end ?? 0)].join(placeholder).replace(/\s+/g, ' ').trim();
}
