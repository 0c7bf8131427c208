// Issues about money name the amount that the page shows. One that no page has shown was made up.
import { mentions } from '../../textMentions.ts';
import { clauseAround, normalizeNegativeStateText } from './claimText.ts';

const AMOUNT = '[$€£¥]\\s?\\d(?:[\\d.,]{0,14}\\d)?|\\d[\\d.,]{0,15}\\s?[$€£¥]';
const SAID_TO_BE_SHOWN = [
  new RegExp(`(${AMOUNT}),? (?:instead of|rather than)\\b`, 'dgi'),
  new RegExp(`\\b(?:show|display|read)(?:s|ing)? (?:only |just |a total of )?(${AMOUNT})`, 'dgi'),
];
/** The amount behind such a word is the right one, or the agent has worked it out. */
const SAYS_EXPECTED =
  /\b(?:instead|rather|should|must|would|ought|expect\w*|suppos\w*|correct\w*|add(?:s|ed|ing)?|sums?|calculat\w*|comput\w*)\b/i;

/** As the claim writes them, each once. */
export function amountsSaidToBeShown(claim: string): string[] {
  const amounts = SAID_TO_BE_SHOWN.flatMap(pattern =>
    [...claim.matchAll(pattern)].flatMap(({ 1: amount = '', indices }) => {
      const [start, end] = indices![1]!;
      return SAYS_EXPECTED.test(clauseAround(claim, start, end).before) ? [] : [amount];
    }),
  );
  return [...new Set(amounts)];
}

/**
 * In whatever form: "€1,234.50" is also "1.234,50 €", and "€30" is "€30.00". A bare "30" may be anything, unless it is all
 * that an element says.
 */
export function showsAmount(page: string, amount: string): boolean {
  const [, whole = '', cents = '00'] =
    /^([\d.,]*?)(?:[.,](\d\d))?$/.exec(amount.replace(/[^\d.,]/g, '')) ?? [];
  const digits = whole.replace(/\D/g, '').replace(/\B(?=(?:\d{3})+$)/g, "[.,'’\\s]?");
  const [start, end] = ['(?<!\\d)(?<!\\d[.,])', '(?![.,]?\\d)'];
  const forms = [`${start}${digits}[.,]${cents}${end}`];
  if (cents === '00') {
    forms.push(`[$€£¥]\\s?${digits}${end}`, `${start}${digits}\\s?[$€£¥]`, `(?:"|: )${digits}(?:"|$)`);
  }
  return new RegExp(forms.join('|'), 'm').test(page);
}

const CONTRADICTIONS = [
  new RegExp(
    `(?<wrong>${AMOUNT})[^.!?\\n]{0,60}?\\b(?:instead of|rather than|should|expected)\\b[^.!?\\n]{0,40}?(?<right>${AMOUNT})`,
    'gi',
  ),
  new RegExp(
    `\\b(?:should|expected)\\b[^.!?\\n]{0,40}?(?<right>${AMOUNT})[^!?]{0,60}?\\b(?:but|yet|actual(?:ly)?|shows?|remains|stays)\\b[^.!?\\n]{0,40}?(?<wrong>${AMOUNT})`,
    'gi',
  ),
];
const ONLY_AMOUNT = new RegExp(`^(?:${AMOUNT})$`);
const LABEL_WITH_AMOUNT = new RegExp(`^(\\D{2,60}?):? ?(${AMOUNT})$`);

export interface LabelledAmount {
  label: string;
  amount: string;
}

/**
 * What the page says where the claim says that it is wrong: "The total is €18 instead of €54", and next to "Total" stands
 * €54. Nothing when the wrong amount stands next to a label that the claim may mean.
 */
export function findRightAmount(claim: string, pageTexts: readonly string[]): LabelledAmount | undefined {
  const text = normalizeNegativeStateText(claim);
  const named = pageTexts
    .flatMap((line, index) => amountAt(line, pageTexts[index + 1]) ?? [])
    .filter(({ label }) => mentions(text, normalizeNegativeStateText(label)));
  for (const { 0: words, index, groups } of CONTRADICTIONS.flatMap(each => [...claim.matchAll(each)])) {
    const { wrong = '', right = '' } = groups!;
    const before = normalizeNegativeStateText(clauseAround(claim, index, index + words.length).before);
    const subjects = named.filter(({ label }) => mentions(before, normalizeNegativeStateText(label)));
    const meant = subjects.length > 0 ? subjects : named;
    if (meant.some(({ amount }) => showsAmount(amount, wrong))) continue;
    const found = meant.find(({ amount }) => showsAmount(amount, right));
    if (found) return found;
  }
  return undefined;
}

function amountAt(line: string, next = ''): LabelledAmount | undefined {
  if (ONLY_AMOUNT.test(next) && !ONLY_AMOUNT.test(line)) return { label: line, amount: next };
  const [, label, amount] = LABEL_WITH_AMOUNT.exec(line) ?? [];
  return label && amount ? { label, amount } : undefined;
}
