// Lists, fields and whole pages that a claim calls empty, held against what stands in them.
import { sentencesOf } from '../../../reading/clauses.ts';
import { matcherOf, NOT } from '../../../reading/negation.ts';
import { wordsFor } from '../../../reading/vocabulary.ts';
import { mentions, normalizeNegativeStateText, quotesIn } from '../../../reading/words.ts';
import { assertsText } from '../asserted.ts';
import { STAYS_ELSEWHERE } from '../denials.ts';
import { blocksOf, FIELD_ROLES, isIn } from '../pageBlocks.ts';
import { NAMES_FIELD, NAMES_LIST, sharesTitle } from '../placeWords.ts';
import type { Page, Refutation } from '../rule.ts';
import { namesThing } from '../sharedWords.ts';

/**
 * A bare alternation, so it has to stand in a group wherever it is put into a pattern.
 */
const CONTENT =
  'entries|items|rows|records|results?|events?|appointments|tasks|messages|files|content|data|bookings|orders|products|text|' +
  'einträge|ergebnisse|termine|aufgaben|nachrichten|dateien|inhalte?|entrées?|éléments?|résultats?|événements?|tâches?|texte|contenu|' +
  'entradas|elementos|resultados|eventos|tareas|mensajes|archivos|contenido';
/**
 * "To empty" is an action and not a state, hence the lookbehind. One word may stand between "no"
 * and the noun, as in "no saved entries".
 */
const EMPTY = matcherOf(
  `(?<!to )empty|blank|nothing (?:is )?(?:shown|listed|displayed|there)|no (?:\\p{L}+ )?(?:${CONTENT})|no \\p{L}+ (?:is|are) (?:shown|listed|found|displayed)|without (?:a |any )?results?|` +
    `(?:ist|sind|war|waren|bleib(?:t|en)|wird|werden|völlig|vollständig|komplett|ganz|noch)(?: [\\p{L}"]+){0,3} leer|leere[nrms]?|keine? (?:${CONTENT})|vides?|blanche|aucune? (?:${CONTENT})|ne contient rien|vac[íi][oa]s?|en blanco|ning[úu]na? (?:${CONTENT})|` +
    'пуст\\p{L}*|κεν\\p{L}*|άδει\\p{L}*|فارغ\\p{L}*|ריק\\p{L}*|खाली',
);
/**
 * The lookahead leaves out the negated forms: 空になりません says that something does not become empty,
 * while 空になります still counts.
 */
const EMPTY_ELSEWHERE = /空(?!にな(?:ら|りませ))|비어/;
const LOST = matcherOf(`${wordsFor('loses')}|${wordsFor('vanishes')}|cleared|not (?:kept|saved|filled)`);
/** "The field is not cleared" */
const NOT_LOST = matcherOf(`(?:${NOT})(?: \\p{L}+){0,2} (?:${wordsFor('loses')}|cleared)`);
/** "The old text is still in the field" */
const KEEPS = matcherOf(`${wordsFor('stays')}|keeps?|filled|noch|ausgefüllt|conserva`);
/**
 * The English "page" has to be a word of its own, but "seite" is also found within "Startseite".
 */
const PAGE = /\bpages?\b|screen|seite|página|страниц|σελίδα|ページ|页面|頁|صفحة/iu;

/**
 * The first sentence whose place turns out to be filled decides; undefined means that nothing on
 * the page speaks against the claim.
 */
export function findFilledPlace(claim: string, page: Page): Refutation | undefined {
  for (const sentence of sentencesOf(claim)) {
    const isEmpty = saysEmpty(sentence);
    // Fields come first, then lists, and the whole page last, as the vaguest reading. Words of
    // loss alone, such as "cleared", are held against fields only.
    const filled =
      (isEmpty || LOST.test(sentence) ? findFilledField(sentence, page) : undefined) ??
      (isEmpty ? (findFilledList(sentence, page) ?? findFilledPage(sentence, page)) : undefined);
    // The whole claim is searched, not just this sentence, for the agent may tell elsewhere what
    // the list holds. Values of fields get no such pardon.
    if (!filled || (!filled.isField && isKnown(claim, filled))) continue;
    return {
      reason: 'negative_state_recovered',
      instruction: `${filled.place} now: ${tell(filled.texts)}. If that came late, it is no defect to report. If something else is missing there, report the issue with its name.`,
      // All texts of the place count here, also those that the instruction leaves out after the
      // third.
      isAnsweredBy: text => isKnown(text, filled),
    };
  }
  return undefined;
}

/** "The field is not emptied" */
const NOT_EMPTIED = matcherOf(
  `(?:${NOT})(?: \\p{L}+){0,2} (?:empt\\p{L}+|leer|geleert|vid\\p{L}+|vac[íi]\\p{L}+)`,
);

/**
 * Denials are cut out rather than ending the search: "The field is not emptied, but the list is
 * empty" still says that something is empty.
 */
export const saysEmpty = (text: string): boolean =>
  EMPTY.test(text.replace(NOT_EMPTIED, '')) || EMPTY_ELSEWHERE.test(text);

/** A field that the claim names, and that is as empty as it says, or holds what it quotes. */
export const confirmsField = (claim: string, page: Page): boolean =>
  sentencesOf(claim).some(sentence =>
    fieldsNamedIn(sentence, page).some(({ name, value }) => {
      const quotes = quotesIn(sentence).map(({ quote }) => quote);
      // A name may be an everyday word that the sentence uses in passing, so it counts only beside
      // a word for a field or as a quote.
      if (!NAMES_FIELD.test(sentence) && !quotes.includes(name)) return false;
      // An empty field bears out a loss too, unless the sentence denies that loss.
      if (!value) return saysEmpty(sentence) || (LOST.test(sentence) && !NOT_LOST.test(sentence));
      // With "Ann" in the field "Name", the sentence 'The "Name" field shows "Ann"' is borne out
      // by the quoted value.
      return quotes.includes(value) || KEEPS.test(sentence) || STAYS_ELSEWHERE.test(sentence);
    }),
  );

/** "Although 'Milk' exists" says that it should be there, and not that it is. */
const CONCESSION = /(?:although|though|obwohl|alors que|bien que|aunque)\s[^.\n]*/giu;

/**
 * One text is enough: whoever tells of a single entry knows that the place is not empty.
 */
const isKnown = (claim: string, { texts }: FilledPlace): boolean =>
  texts.some(text => assertsText(claim.replace(CONCESSION, ''), normalizeNegativeStateText(text)));

/**
 * Fields without a name are left out here, since no sentence can name them.
 */
const fieldsNamedIn = (text: string, page: Page): Page =>
  page.filter(
    ({ role, name }) =>
      FIELD_ROLES.has(role) && name && mentions(text.toLowerCase(), normalizeNegativeStateText(name)),
  );

/** A list that the claim calls empty, and that is. */
export const confirmsEmptyList = (claim: string, page: Page): boolean => {
  const lists = blocksOf(page).filter(({ isList }) => isList);
  // A list that ends right after its own node, say start 4 and end 5, holds nothing. Every list on
  // the page has to be so, because the sentence does not tell which one it means. The check of the
  // length is needed, as `every` is true for no lists.
  return (
    lists.length > 0 &&
    lists.every(({ start, end }) => end === start + 1) &&
    sentencesOf(claim).some(sentence => saysEmpty(sentence) && NAMES_LIST.test(sentence))
  );
};

interface FilledPlace {
  /**
   * Opens the instruction, and is followed there by "now:" and the texts.
   */
  place: string;
  /** What stands in one, the agent has typed: it knew that before. */
  isField?: true;
  /**
   * In full; only `tell` shortens them.
   */
  texts: string[];
}

function findFilledField(sentence: string, page: Page): FilledPlace | undefined {
  const quotes = quotesIn(sentence).map(({ quote }) => quote);
  const named = fieldsNamedIn(sentence, page).filter(
    ({ name }) => NAMES_FIELD.test(sentence) || quotes.includes(name),
  );
  // Where no field is named but the sentence speaks of one, all fields of the page may be meant.
  // If "Name" holds "Ann" and "City" is empty, the claim may be about "City", and nothing is held
  // against it.
  const fields =
    named.length > 0
      ? named
      : NAMES_FIELD.test(sentence)
        ? page.filter(({ role }) => FIELD_ROLES.has(role))
        : [];
  // Without its name nobody can tell whether a field is the one that is meant.
  if (fields.length === 0 || !fields.every(({ name, value }) => name && value)) return undefined;
  const names = fields.map(({ name }) => `"${name}"`).join(', ');
  return {
    place: `The page shows these values in ${names}`,
    texts: fields.map(({ value }) => value),
    isField: true,
  };
}

function findFilledList(sentence: string, page: Page): FilledPlace | undefined {
  if (NAMES_FIELD.test(sentence)) return undefined;
  const blocks = blocksOf(page);
  // Menus are lists as well, but their links do not show that a list of entries is filled.
  const lists = blocks.filter(
    block => block.isList && !blocks.some(other => other.isNavigation && isIn(other, block.start)),
  );
  const titled = lists.filter(({ title }) => sharesTitle(sentence, title));
  // A shared title picks the lists that are meant. Without one, a mere word for a list means all
  // of them, and any other sentence none.
  const meant = titled.length > 0 ? titled : NAMES_LIST.test(sentence) ? lists : [];
  // Starts behind the list's own node. Headings and column headers also stand in an empty table,
  // so they prove nothing.
  const contents = meant.map(({ start, end }) =>
    page
      .slice(start + 1, end)
      // "No entries yet"
      .filter(({ role, text }) => text && role !== 'columnheader' && role !== 'heading' && !saysEmpty(text)),
  );
  // One empty list among those meant may be the one that the claim tells of: [["Milk"], []]
  // refutes nothing, while [["Milk"], ["Tea"]] does.
  if (contents.length === 0 || contents.some(texts => texts.length === 0)) return undefined;
  return { place: `The ${meant[0]!.title} shows this`, texts: contents.flat().map(({ text }) => text) };
}

function findFilledPage(sentence: string, page: Page): FilledPlace | undefined {
  // Two letters in a row are asked for, so a lone "3" or "€54.00" does not make a page filled.
  const texts = page.filter(({ text }) => /\p{L}{2}/u.test(text));
  // A sentence that quotes something from the page shows that the agent saw more than an empty
  // one, and is left alone.
  if (
    !PAGE.test(sentence) ||
    texts.length === 0 ||
    quotesIn(sentence).some(({ quote }) => texts.some(({ text }) => namesThing(text, quote)))
  )
    return undefined;
  return { place: 'The page shows this', texts: texts.map(({ text }) => text) };
}

/**
 * Three texts of up to 100 characters keep the instruction short, however much the page holds.
 */
const tell = (texts: readonly string[]): string =>
  texts
    .slice(0, 3)
    .map(text => `"${text.slice(0, 100)}"`)
    .join(', ');
