// Whether a page says something so plainly that nobody has to judge it. A value often stands there for another reason: as
// the old total, in the row of another order, in a search box.
import { contentWords, holdsWord } from '../../evidence/claims/sharedWords.ts';
import { mayTellTrouble } from '../../grading/judges/terminalError.ts';
import { citationSubstantiates, pinPresentInPage } from '../../reading/citations.ts';
import { namesDay, withIsoDays } from '../../reading/dates.ts';
import { denialsIn, matcherOf } from '../../reading/negation.ts';
import { type OutlineNode, PASSING_MESSAGE_ROLE, readOutline } from '../../reading/outline.ts';
import { runsIn, tokensOf } from '../../reading/tokens.ts';
import { wordsFor } from '../../reading/vocabulary.ts';
import { quotesIn, unifyQuotes, wordsOnly } from '../../reading/words.ts';

// ---- A value

/** Where a page has a value more often, nobody knows which place is meant, and to compare them takes long. */
const MOST_PLACES = 12;

/**
 * The value stands alone with words of the check, the page's headings say the rest of these, and no other value goes by the
 * same words.
 */
export function showsValuePlainly(outline: string, value: string, check: string): boolean {
  if (!pinPresentInPage(outline, value)) return false;
  const nodes = readOutline(outline);
  const holding = new Set(nodes.filter(({ text }) => citationSubstantiates(text, value)));
  if (holding.size > MOST_PLACES) return false;
  const headings = headingsOf(nodes);
  // "Saved successfully" needs nothing beside it to be understood.
  const isSentence = contentWords(value).length > 1;
  const said = tellingWords(withoutValue(check, value));
  const wanted = said.filter(word => !SAYS_NOTHING.test(word));
  return nodes.some((node, index) => {
    if (!holding.has(node) || !mayHold(node, value)) return false;
    const own = tellingWords(withoutValue(node.text, value));
    const needsLabel = own.length === 0 && !isField(node) && !isSentence;
    const label = needsLabel ? tellingWords(nodes[index - 1]?.text ?? '') : own;
    const isPlain = holdsAll(said, label) || (isCode(value) && !isField(node) && tellsNoTrouble(node));
    const isRival = (other: OutlineNode, place: number) =>
      !holding.has(other) && headings[place] === headings[index] && saysMore(other, label);
    return (
      isPlain &&
      holdsAll([...label, ...tellingWords(headings[index]!)], wanted) &&
      !(label.length > 0 && nodes.some(isRival))
    );
  });
}

/** "ORD-1042" is on no page by chance, so its sentence may say more. */
const isCode = (value: string): boolean => /^(?=\S*\p{L}\S*\d)\S{6,}$/u.test(value);

/** Words of a check that pages do not repeat. */
const SAYS_NOTHING = matcherOf(
  [
    `${wordsFor('shown')}|${wordsFor('expected')}|right|shows?|displays?|says?|reads?|contains?|lists?|equals?|appears?`,
    'price|costs?|value|amount|date|number|text|label|field|message|notification|notice|banner|preis|kostet|wert|betrag|datum|nummer|meldung|hinweis|prix|coûte|precio|cuesta|mensaje',
  ].join('|'),
);

/** Figures tell as much as words: "order 17". */
const tellingWords = (text: string): string[] => [
  ...contentWords(text).filter(word => !/\d/.test(word)),
  ...wordsOnly(text)
    .split(' ')
    .filter(word => /\d/.test(word)),
];

const holdsAll = (words: readonly string[], wanted: readonly string[]): boolean =>
  wanted.every(word => (/\d/.test(word) ? words.includes(word) : holdsWord(words, word)));

/** In whatever notation it stands there. */
function withoutValue(given: string, givenValue: string): string {
  const [text, value] = namesDay(givenValue)
    ? [withIsoDays(given), withIsoDays(givenValue)]
    : [given, givenValue];
  return runsIn(text, tokensOf(value)).reduceRight(
    (rest, { start, end }) => `${rest.slice(0, start)} ${rest.slice(end)}`,
    text,
  );
}

const FIELD = /^(?:textbox|searchbox|combobox|spinbutton)$/;
const isField = ({ role }: OutlineNode): boolean => FIELD.test(role);

/** What can be chosen or pressed need not be so, and what is struck out is not. */
const OFFER = /^(?:deletion|button|option|menuitem\w*|tab|radio|checkbox|switch)$/;
const mayHold = ({ role }: OutlineNode, value: string): boolean =>
  role !== PASSING_MESSAGE_ROLE && !OFFER.test(role) && (role !== 'link' || /\d/.test(value));

const tellsNoTrouble = ({ text }: OutlineNode): boolean =>
  denialsIn(text).length === 0 && !mayTellTrouble(text);

/** "Total €400.00" beside "Total €435.00" */
function saysMore({ text }: OutlineNode, label: readonly string[]): boolean {
  const words = tellingWords(text);
  return words.length > label.length && holdsAll(words, label);
}

/** For each element the heading above it, and those that this one belongs to. */
function headingsOf(nodes: readonly OutlineNode[]): string[] {
  let above: { level: number; text: string }[] = [];
  let texts = '';
  return nodes.map(({ role, text, states }) => {
    const place = texts;
    if (role === 'heading') {
      const level = Number(states.find(state => state.startsWith('level='))?.slice('level='.length) ?? 1);
      above = [...above.filter(heading => heading.level < level), { level, text }];
      texts = above.map(heading => heading.text).join(' ');
    }
    return place;
  });
}

// ---- A text

const KIND = /(?:^|\s)(button|link|dialog|heading|checkbox|tab|row|option|textbox)\s*$/i;

/** As an element of its own: a tab "Saved" is no message, nor does "Signed in as Anna" list her. */
export function showsTextItself(outline: string, check: string): boolean {
  const plain = unifyQuotes(check);
  return quotesIn(plain).some(({ quote, start }) => {
    const kind = KIND.exec(plain.slice(0, start))?.[1]?.toLowerCase();
    return readOutline(outline).some(node => {
      const isMeant = kind ? node.role === kind : mayHold(node, quote) && !isField(node);
      return isMeant && wordsOnly(node.text) === wordsOnly(quote);
    });
  });
}
