// Details that a claim misses, such as a date or a price, looked for among all that the page says.
import { clauseAround } from '../../../reading/clauses.ts';
import { ABSENT, denialsIn, matcherOf, type Span } from '../../../reading/negation.ts';
import type { OutlineNode } from '../../../reading/outline.ts';
import { mentions, normalizeNegativeStateText, wordsOnly } from '../../../reading/words.ts';
import { assertsText } from '../asserted.ts';
import { blocksOf, CONTROL_ROLES, FIELD_ROLES, isInMessage } from '../pageBlocks.ts';
import type { Page, Refutation } from '../rule.ts';
import { contentWords, holdsWord } from '../sharedWords.ts';

/** What a detail is called, and how it looks where nobody calls it anything. */
const PHONE = /\d[\d\s/()-]{6,}\d/;
const ADDRESS = /\S@\S+\.\S/;
/** They need no label. */
const UNMISTAKABLE: ReadonlySet<RegExp> = new Set([PHONE, ADDRESS]);
const DETAILS: [names: RegExp, look: RegExp][] = [
  [matcherOf('phone|telephone|telefon\\p{L}*|téléphone|teléfono'), PHONE],
  // "E-mail" comes as two words.
  [matcherOf('e?mails?|courriel|correo'), ADDRESS],
  [
    matcherOf(
      'much|cuánto|vale|cuesta|combien|coûte|kostet|kosten|prices?|amounts?|costs?|\\p{L}*preise?|betr[aä]ge?|prix|montant|precios?|importe',
    ),
    /[\p{Sc}]|\d[.,]\d\d|\b(?:EUR|USD|CHF|kr)\b/u,
  ],
  [matcherOf('sizes?|größe|taille|tamaño'), /\d\s?[KMGT]i?B\b/],
  [
    matcherOf('times?|(?:uhr|abfahrts|ankunfts|anfangs|start)zeit(?:en)?|heure|hora'),
    /\d{1,2}:\d\d|\d\s?(?:am|pm|Uhr|h)\b/i,
  ],
  [matcherOf('dates?|datum|fecha'), /\d{1,2}[./-]\d|\d\.? \p{L}{3,}|\p{L}{3,} \d{1,2}\b/u],
  [matcherOf('ratings?|scores?|counts?|numbers?|nummer|numéro|número'), /\d/],
];
const detailCalled = (word: string): RegExp | undefined => DETAILS.find(([names]) => names.test(word))?.[1];

const COMMON = matcherOf(
  'indica|dice|dit|which|exists?|hay|gibt|have|has|hat|haben|tienen?|out|whether|about|how|see|find|read|tell|figures?|next|beside|the|any|all|this|that|is|are|was|were|can|could|be|found|listed|shown|displayed|stated|mentioned|visible|given|there|here|anywhere|page|only|wird|werden|angezeigt|angegeben|genannt|est|sont|affichée?|indiquée?|está|muestra|indicad[oa]|for|its|der|die|das|les|des|los|las|una?|of',
);

/** Of an e-mail address, this says no more than "e-mail". */
const IS_ADDRESS = matcherOf('addresse?s?|adressen?|adresses?|dirección|electrónic[oa]');
const ANYTHING = matcherOf('data|information|details|daten|angaben|données|datos|información');

const SAYS_ABSENT = matcherOf(
  `no|(?:cannot|can.t) (?:see|find|read|tell)|lacks?|without|silent|(?:do|does)(?: not|n.t) give|not (?:\\p{L}+ )?(?:shown?|display(?:ed)?|listed|stated?|given|visible|mention(?:ed)?|found|say|tell|there|contain|indicate)|nicht (?:\\p{L}+ )?(?:angezeigt|angegeben|genannt|erwähnt)|keine?[nrms]?|ohne|aucune?|sans|ne (?:donne|dit|montre|mentionne|précise) pas|introuvable|ning[úu]na?|sin|no (?:se )?(?:muestra|indica|dice|da|menciona|hay)|${ABSENT}`,
);

/** What one sentence denies at its end and the next one at its beginning are two things. */
function sentenceParts(claim: string, { start, end }: Span): Span[] {
  const parts = claim.slice(start, end).split(/(?<=[.!?\n])\s/);
  let from = start;
  return parts.map(part => {
    const span = { start: from, end: from + part.length };
    from = span.end + 1;
    return span;
  });
}

interface MissedDetail {
  /** How it looks, if the claim tells its kind. */
  look?: RegExp;
  /** The words for what it is a detail of; none when all things of the page lack it. */
  owner: string[];
}

/** "No departure date can be found", and the page says "Departure: 7 June". */
export function findShownDetail(claim: string, page: Page): Refutation | undefined {
  for (const span of denialsIn(claim).flatMap(denial => sentenceParts(claim, denial))) {
    const missed = missedDetailAt(claim, span, page);
    const shown = missed && !isLackedByOne(claim, missed, page) && findDetail(missed, claim, page);
    if (!shown) continue;
    return {
      reason: 'negative_state_recovered',
      instruction: `The page shows "${shown.slice(0, 160)}". If that is what the issue calls missing, there is no defect. If it is something else, report the issue, quote this text and say what it lacks.`,
      isAnsweredBy: text =>
        assertsText(text, normalizeNegativeStateText(shown)) || isLackedByOne(text, missed, page),
    };
  }
  return undefined;
}

/** The detail that a claim misses in what it denies from `start` to `end`. */
function missedDetailAt(claim: string, { start, end }: Span, page: Page): MissedDetail | undefined {
  if (!SAYS_ABSENT.test(clauseAround(claim, start, end).clause)) return undefined;
  const words = wordsOnly(claim.slice(start, end))
    .split(' ')
    .filter(word => word && !COMMON.test(word));
  // "Count me in" is no count.
  const unquoted = claim.replace(/"[^"]*"/g, quoted => ' '.repeat(quoted.length));
  const look = wordsOnly(unquoted.slice(start, end)).split(' ').map(detailCalled).find(Boolean);
  const isOfAnyKind = words.some(word => ANYTHING.test(word));
  const named = words.filter(
    word =>
      !detailCalled(word) &&
      !ANYTHING.test(word) &&
      !(look === ADDRESS && IS_ADDRESS.test(word)) &&
      contentWords(word).length > 0,
  );
  // What the whole page is about, its heading says once for all.
  const headings = page.flatMap(({ role, text }) => (role === 'heading' ? [wordsOnly(text).split(' ')] : []));
  const special = named.filter(word => !headings.some(heading => holdsWord(heading, word)));
  const names = special.length > 0 ? special : named;
  const needsOwner = names.length === 0 && (look ? !UNMISTAKABLE.has(look) : isOfAnyKind);
  const owner = needsOwner ? ownersIn(claim, start, page) : names;
  return look || owner.length > 0 ? { look, owner } : undefined;
}

const RECORDS: ReadonlySet<string> = new Set(['row', 'listitem', 'treeitem', 'article']);
/** "Oslo" is what people call the entry "Oslo, 9:15". */
const NAME = /^[^,:;(–—]+/;

/** "Ole has no phone number": his row has none, whatever stands in the others. */
function isLackedByOne(claim: string, { look }: MissedDetail, page: Page): boolean {
  const said = normalizeNegativeStateText(claim);
  const isNamed = ({ role, text }: OutlineNode) => {
    const [name = ''] = NAME.exec(normalizeNegativeStateText(text)) ?? [];
    const isName = !CONTROL_ROLES.has(role) && role !== 'columnheader' && /\p{L}{3}|\p{Lo}/u.test(name);
    return isName && mentions(said, name.trim());
  };
  return blocksOf(page).some(({ start, end }) => {
    const record = RECORDS.has(page[start]!.role) ? page.slice(start, end) : [];
    return record.some(isNamed) && !record.some(({ text }) => look?.test(text) ?? true);
  });
}

function findDetail({ look, owner }: MissedDetail, claim: string, page: Page): string | undefined {
  if (look && owner.length === 0 && !UNMISTAKABLE.has(look)) return findInAll(look, page);
  return detailsOf(page).find(text => {
    const said = wordsOnly(text).split(' ');
    // A single word may stand anywhere, but before a value it is a label.
    const isLabel = owner.length !== 1 || (holdsWord(said.slice(0, 1), owner[0]!) && /\d/.test(text));
    const hasMore = look ? look.test(text) : isLabel && said.length > owner.length;
    return (
      hasMore &&
      owner.every(word => holdsWord(said, word)) &&
      !assertsText(claim, normalizeNegativeStateText(text))
    );
  });
}

/** "The cup has no price": whatever the sentence names besides, if the page shows it with a number. */
function ownersIn(claim: string, position: number, page: Page): string[] {
  const { clause } = clauseAround(claim, position, position + 1);
  const wordsIn = (text: string): string[] => [
    ...contentWords(text),
    ...(text.match(/(?<![\d.,])\d+(?![\d.,]*\d)/g) ?? []),
  ];
  const named = new Set(
    detailsOf(page)
      .filter(text => /\d/.test(text))
      .flatMap(wordsIn),
  );
  return wordsIn(clause).filter(word => named.has(word) && !detailCalled(word));
}

/** "The prices are missing", and each item of the lists has one. */
function findInAll(look: RegExp, page: Page): string | undefined {
  const items = blocksOf(page)
    .filter(({ isItem, start }) => isItem && page[start]!.role !== 'option')
    .map(({ start, end }) =>
      page
        .slice(start, end)
        .map(({ text }) => text)
        .join(' ')
        .trim(),
    );
  return items.length > 1 && items.every(text => look.test(text)) ? items[0] : undefined;
}

/** What people read as one: the rows of a list or table, and single texts. What somebody typed is none of it. */
function detailsOf(page: Page): string[] {
  const blocks = blocksOf(page);
  const isReadable = ({ role }: OutlineNode, index: number) =>
    role !== 'heading' && role !== 'combobox' && !FIELD_ROLES.has(role) && !isInMessage(page, index);
  const texts = page.map((node, index) => (isReadable(node, index) ? node.text : ''));
  const items = blocks
    .filter(({ isItem }) => isItem)
    .map(({ start, end }) => texts.slice(start, end).filter(Boolean).join(' '));
  const labelled = texts.map((text, index) => (/\d/.test(text) ? `${labelOf(page, index)} ${text}` : ''));
  return [...items, ...labelled, ...texts];
}

/** What stands before a value, unless that is an entry of its own. */
function labelOf(page: Page, index: number): string {
  const before = page[index - 1];
  const isLabel = before && !CONTROL_ROLES.has(before.role) && !RECORDS.has(page[index]!.role);
  return isLabel ? before.text : '';
}
