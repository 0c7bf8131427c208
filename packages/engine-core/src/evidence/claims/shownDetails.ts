// Details that a claim misses, such as a date or a price, looked for among all that the page says.
import { clauseAround } from '../../reading/clauses.ts';
import { ABSENT, denialsIn, matcherOf, type Span } from '../../reading/negation.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { normalizeNegativeStateText, wordsOnly } from '../../reading/words.ts';
import { assertsText } from './asserted.ts';
import { FIELDS } from './emptyPlaces.ts';
import type { Refutation } from './judgeClaim.ts';
import { blocksOf, CONTROLS, isIn } from './pageBlocks.ts';
import { holdsWord, tellingWords } from './sharedWords.ts';

type Nodes = readonly OutlineNode[];

/** What a detail is called, and how it looks where nobody calls it anything. */
const PHONE = /\d[\d\s/()-]{6,}\d/;
const ADDRESS = /\S@\S+\.\S/;
/** They need no label. */
const UNMISTAKABLE: ReadonlySet<RegExp> = new Set([PHONE, ADDRESS]);
const DETAILS: [names: RegExp, look: RegExp][] = [
  [matcherOf('phone|telephone|telefon\\p{L}*|téléphone|teléfono'), PHONE],
  [matcherOf('e-?mail'), ADDRESS],
  [
    matcherOf(
      'much|cuánto|vale|cuesta|combien|coûte|kostet|kosten|prices?|amounts?|costs?|\\p{L}*preise?|betr[aä]ge?|prix|montant|precios?|importe',
    ),
    /[\p{Sc}]|\d[.,]\d\d|\b(?:EUR|USD|CHF|kr)\b/u,
  ],
  [matcherOf('sizes?|größe|taille|tamaño'), /\d\s?[KMGT]i?B\b/],
  [matcherOf('times?|uhrzeit|heure|hora'), /\d{1,2}:\d\d|\d\s?(?:am|pm|Uhr|h)\b/i],
  [matcherOf('dates?|datum|fecha'), /\d{1,2}[./-]\d|\d\.? \p{L}{3,}|\p{L}{3,} \d{1,2}\b/u],
  [matcherOf('ratings?|scores?|counts?|numbers?|nummer|numéro|número'), /\d/],
];
const detailCalled = (word: string): RegExp | undefined => DETAILS.find(([names]) => names.test(word))?.[1];

const COMMON = matcherOf(
  'indica|dice|dit|which|exists?|hay|gibt|have|has|out|whether|about|how|see|find|read|tell|figures?|next|beside|the|any|all|this|that|is|are|was|were|can|could|be|found|listed|shown|displayed|stated|mentioned|visible|given|there|here|anywhere|page|only|wird|werden|angezeigt|est|sont|affichée?|está|muestra|for|its|der|die|das|les|des|los|las|una?|of',
);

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

/** "No departure date can be found", and the page says "Departure: 7 June". */
export function findShownDetail(claim: string, page: Nodes): Refutation | undefined {
  // "Count me in" is no count.
  const unquoted = claim.replace(/"[^"]*"/g, quoted => ' '.repeat(quoted.length));
  const headings = page.flatMap(({ role, text }) => (role === 'heading' ? [wordsOnly(text).split(' ')] : []));
  for (const { start, end } of denialsIn(claim).flatMap(span => sentenceParts(claim, span))) {
    const { clause } = clauseAround(claim, start, end);
    if (!SAYS_ABSENT.test(clause)) continue;
    const words = wordsOnly(claim.slice(start, end))
      .split(' ')
      .filter(word => word && !COMMON.test(word));
    const isAny = words.some(word => ANYTHING.test(word));
    const look = wordsOnly(unquoted.slice(start, end)).split(' ').map(detailCalled).find(Boolean);
    const named = words.filter(
      word => !detailCalled(word) && !ANYTHING.test(word) && tellingWords(word).length > 0,
    );
    // What the whole page is about, its heading says once for all.
    const special = named.filter(word => !headings.some(heading => holdsWord(heading, word)));
    const names = special.length > 0 ? special : named;
    const wanted =
      names.length > 0 || (!look && !isAny) || (look && UNMISTAKABLE.has(look))
        ? names
        : ownersIn(claim, start, page);
    const isOfAll = wanted.length === 0 && !(look && UNMISTAKABLE.has(look));
    if (isOfAll && !look) continue;
    const found = detailsOf(page).find(text => {
      const said = wordsOnly(text).split(' ');
      // A single word may stand anywhere, but before a value it is a label.
      const isLabel = wanted.length !== 1 || (holdsWord(said.slice(0, 1), wanted[0]!) && /\d/.test(text));
      const hasMore = look ? look.test(text) : isLabel && said.length > wanted.length;
      return (
        hasMore &&
        wanted.every(word => holdsWord(said, word)) &&
        !assertsText(claim, normalizeNegativeStateText(text))
      );
    });
    const shown = isOfAll ? findInAll(look!, page) : found;
    if (!shown) continue;
    return {
      reason: 'negative_state_recovered',
      instruction: `The page shows "${shown.slice(0, 160)}". If that is what the issue calls missing, there is no defect. If it is something else, report the issue, quote this text and say what it lacks.`,
      isKnownTo: text => assertsText(text, normalizeNegativeStateText(shown)),
    };
  }
  return undefined;
}

/** "The cup has no price": whatever the sentence names besides, if the page shows it with a number. */
function ownersIn(claim: string, position: number, page: Nodes): string[] {
  const { clause } = clauseAround(claim, position, position + 1);
  const wordsIn = (text: string): string[] => [
    ...tellingWords(text),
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
function findInAll(look: RegExp, page: Nodes): string | undefined {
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
function detailsOf(page: Nodes): string[] {
  const blocks = blocksOf(page);
  const isReadable = ({ role }: OutlineNode, index: number) =>
    role !== 'heading' &&
    role !== 'combobox' &&
    !FIELDS.test(role) &&
    !blocks.some(block => block.isMessage && isIn(block, index));
  const texts = page.map((node, index) => (isReadable(node, index) ? node.text : ''));
  const items = blocks
    .filter(({ isItem }) => isItem)
    .map(({ start, end }) => texts.slice(start, end).filter(Boolean).join(' '));
  const labelled = texts.map((text, index) => (/\d/.test(text) ? `${labelOf(page[index - 1])} ${text}` : ''));
  return [...items, ...labelled, ...texts];
}

const labelOf = (before: OutlineNode | undefined): string =>
  before && !CONTROLS.has(before.role) ? before.text : '';
