// Finds the checks that users write into their request, by rules for English and Russian where no model has read them.
import { sentencesOf } from '../reading/clauses.ts';
import { matcherOf } from '../reading/negators.ts';
import { normalizeForProvenance } from './verbatimText.ts';

export interface VerificationItem {
  text: string;
  /** "lookback": what stands above the list warns of what proves nothing. */
  kind: 'bullet' | 'lookback';
}

/** `listed` are the lines of lists that somebody has understood as checks. Without them the known headings tell. */
export function extractVerificationItems(
  userTexts: readonly string[],
  listed?: ReadonlySet<string>,
): VerificationItem[] {
  const items = new Map<string, VerificationItem>();
  const found = userTexts.flatMap(captureFromUnit);
  const understood = listed && [
    ...found.filter(({ kind }) => kind === 'lookback'),
    ...linesOfLists(userTexts).flatMap(text => (listed.has(text) ? { text, kind: 'bullet' as const } : [])),
  ];
  for (const item of understood ?? found) {
    const key = normCov(item.text);
    if (key !== '' && !items.has(key)) items.set(key, item);
  }
  return [...items.values()];
}

function captureFromUnit(text: string): VerificationItem[] {
  const lines = splitLines(text);
  return lines.flatMap((line, index) => {
    if (!isVerificationHeading(line)) return [];
    const bullets = bulletsBelow(lines, index);
    if (bullets.length === 0) return [];
    const items = bullets
      .filter(bullet => !isActionBullet(bullet))
      .map((bullet): VerificationItem => ({ text: bullet, kind: 'bullet' }));
    const warning = warningIn(precedingParagraph(lines, index));
    return warning ? [...items, { text: warning, kind: 'lookback' }] : items;
  });
}

// ---- Lines ----

/** Requests are short. Longer texts are attached data, in which the patterns would be slow. */
const MAX_LINE_CHARS = 2000;

const splitLines = (text: string): string[] =>
  text.split(/\r\n|\r|\n/).map(line => line.slice(0, MAX_LINE_CHARS));

/** The text behind the mark of a list, and behind its box; nothing for another line. */
export function bulletContent(line: string): string | undefined {
  return /^[\s>]*(?:[-*•·–—]|\d+[.)])\s+(?:\[[ x]?\]\s+)?(\S.*)$/i.exec(line)?.[1]?.trim();
}

const linesOfLists = (userTexts: readonly string[]): string[] =>
  userTexts.flatMap(splitLines).flatMap(line => bulletContent(line) ?? []);

function bulletsBelow(lines: readonly string[], heading: number): string[] {
  const bullets: string[] = [];
  let index = heading + 1;
  while (index < lines.length && lines[index].trim() === '') index += 1;
  for (; index < lines.length; index++) {
    const bullet = bulletContent(lines[index]);
    if (bullet === undefined) break;
    bullets.push(bullet);
  }
  return bullets;
}

function precedingParagraph(lines: readonly string[], heading: number): string | undefined {
  const isProse = (line: string | undefined) => Boolean(line?.trim()) && bulletContent(line!) === undefined;
  let end = heading;
  while (end > 0 && lines[end - 1].trim() === '') end -= 1;
  let start = end;
  while (start > 0 && isProse(lines[start - 1])) start -= 1;
  return lines.slice(start, end).join('\n').trim() || undefined;
}

// ---- Kinds of lines ----

const HEADING = new RegExp(
  `^(?:${[
    '(?:please )?perform (?:the )?(?:(?:result|final) ?)?verification',
    'result verification',
    'verification(?: steps| checklist)?',
    '(?:please )?verify (?:that|the following)',
    'acceptance criteria',
    'checks? to (?:run|perform|verify)',
    'выполните? (?:верификацию|проверку)(?: результата)?',
    'верификаци[яю](?: результата)?',
    'проверьте?(?: что| следующее)?',
    'критери[ий] при[её]мки',
    'проверки',
  ].join('|')})$`,
  'i',
);

/** "## Acceptance criteria" and "**Verification**", as issue trackers have them. */
const MARKED_AS_HEADING = /^[\s>]*(?:#{1,6}\s|\*\*|__)/;

function isVerificationHeading(line: string): boolean {
  if (bulletContent(line) !== undefined) return false;
  const text = line.replace(/[>#*_\s]+/g, ' ').trim();
  if (!text.endsWith(':') && !MARKED_AS_HEADING.test(line)) return false;
  return HEADING.test(text.replace(/:$/, '').trim());
}

const ORDER =
  /^(?:click|open|navigate|add|go|enter|set|record|upload|share|type|press|scroll|drag)(?: (?:on|to|into|up|down))? (?:(?:the|an?|all|your|it|this|each)(?!\p{L})|["'“„«‘]|\d)/iu;
const ORDER_ON_NAME =
  /^(?:[Cc]lick|[Oo]pen|[Nn]avigate|[Aa]dd|[Gg]o|[Ee]nter|[Uu]pload|[Pp]ress)(?: (?:on|to))? \p{Lu}/u;
const RUSSIAN_ORDER = /^(?:нажми|открой|перейди|добавь|введи|запиши|загрузи|выбери|прокрути)(?!\p{L})/iu;
const LABEL = /^[^:]{1,50}:\s+/;
const TELLS_OUTCOME = matcherOf(
  "is|are|has|have|must|should|can|cannot|can['’]t|shows?|appears?|contains?|works?|stays?|remains?|see|check|verify|ensure|make sure",
);

/**
 * An order among the checks, with or without a label as in "Step 2: Click Pay". "Open orders come first" is none, nor is one
 * that tells what has to come of it: a check that is left out can never fail.
 */
function isActionBullet(bullet: string): boolean {
  const text = bullet.replace(LABEL, '');
  const isOrder = [ORDER, ORDER_ON_NAME, RUSSIAN_ORDER].some(order => order.test(text));
  return isOrder && !TELLS_OUTCOME.test(text);
}

const WARNING =
  /before performing verification|(?:do not|don['’]?t) (?:rely|trust)|as evidence|не (?:полага|опира|довер)|перед выполнением проверк|прежде чем/i;

/** What comes before it is the request itself, and as a step of the plan it would be done twice. */
function warningIn(paragraph = ''): string | undefined {
  const warning = sentencesOf(paragraph).find(sentence => WARNING.test(sentence));
  return warning && paragraph.slice(paragraph.indexOf(warning)).trim();
}

const LOOSE_HEADING =
  /(?<!\p{L})(?:(?:verification|verify|acceptance|criteria|checks|проверь|проверить|проверяй)(?!\p{L})|верификаци|проверк|критери|валидаци|assert)/iu;
const LOOSE_CHECK =
  /(?<!\p{L})(?:verify|ensure|must|contain|exist|должн|соответств|присутств)|^[^:]{1,50}:\s/iu;

/** Lists that look like checks below a heading that is none of the known ones. Only counted, to learn of new ones. */
export function countLooseBullets(userTexts: readonly string[]): number {
  return userTexts.reduce((sum, text) => {
    const lines = splitLines(text);
    const bullets = lines.flatMap((line, index) =>
      bulletContent(line) === undefined && LOOSE_HEADING.test(line) ? bulletsBelow(lines, index) : [],
    );
    return sum + bullets.filter(bullet => extractAtoms(bullet).length > 0 || LOOSE_CHECK.test(bullet)).length;
  }, 0);
}

// ---- Comparing ----

const NUMBER_WORDS: readonly (readonly string[])[] = [
  ['zero', 'ноль'],
  ['one', 'один', 'одна', 'одно', 'одного', 'одной', 'одну', 'одним', 'одном', 'одному'],
  ['two', 'два', 'две', 'двух', 'двум', 'двумя'],
  ['three', 'три', 'трёх', 'трех', 'трём', 'трем', 'тремя'],
  ['four', 'четыре', 'четырёх', 'четырех', 'четырём', 'четырем', 'четырьмя'],
  ['five', 'пять'],
  ['six', 'шесть'],
  ['seven', 'семь'],
  ['eight', 'восемь'],
  ['nine', 'девять'],
  ['ten', 'десять'],
  ['eleven', 'одиннадцать'],
  ['twelve', 'двенадцать'],
  ['thirteen', 'тринадцать'],
  ['fourteen', 'четырнадцать'],
  ['fifteen', 'пятнадцать'],
  ['sixteen', 'шестнадцать'],
  ['seventeen', 'семнадцать'],
  ['eighteen', 'восемнадцать'],
  ['nineteen', 'девятнадцать'],
  ['twenty', 'двадцать'],
];
const DIGITS_OF = new Map(
  NUMBER_WORDS.flatMap((words, number) => words.map(word => [word, String(number)] as const)),
);

/** Equal for texts that differ in quotes, blanks, letter case or in how they write numbers and ranges. */
export function normCov(text: string): string {
  return normalizeForProvenance(text)
    .toLowerCase()
    .replace(/\p{L}+/gu, word => DIGITS_OF.get(word) ?? word)
    .replace(/(?<=\d)(?: (?:to|до) | ?[-–—] ?)(?=\d)/g, '-');
}

/** Quoted texts and numbers: what a check cannot do without. */
export function extractAtoms(text: string): string[] {
  const normalized = normalizeForProvenance(text);
  const quoted = [...normalized.matchAll(/"([^"]{1,200})"/g)].map(([, inner]) => inner.trim());
  const numbers = normalized.match(/\d+(?: ?[-–—] ?\d+)?/g) ?? [];
  const atoms = new Map<string, string>();
  for (const atom of [...quoted.filter(({ length }) => length > 1), ...numbers]) {
    if (!atoms.has(normCov(atom))) atoms.set(normCov(atom), atom);
  }
  return [...atoms.values()];
}

const STOP_WORDS: ReadonlySet<string> = new Set(
  'the and for that with each all not its their this are was has contains contain must should every него что как для это все каждый каждой соответствует является'.split(
    ' ',
  ),
);

export function contentTokens(text: string): Set<string> {
  const words = normCov(text).split(/[^\p{L}\p{N}]+/u);
  return new Set(words.filter(word => word.length > 2 && !STOP_WORDS.has(word)));
}
