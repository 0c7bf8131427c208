// Things that a claim says are not there, looked for where it says that they are missing. That a name stands in a search
// box, in a message or in a link somewhere else is no answer to "Milk is missing from the list".
import { clauseAround } from '../../../reading/clauses.ts';
import { ABSENT, isDeniedAt, matcherOf, NOT } from '../../../reading/negation.ts';
import type { OutlineNode } from '../../../reading/outline.ts';
import { mentions, normalizeNegativeStateText, quotesIn } from '../../../reading/words.ts';
import { blocksOf, CONTROL_ROLES, isIn, isInMessage, placeInWords } from '../pageBlocks.ts';
import { NAMES_CONTROL, NAMES_FIELD, NAMES_LIST, NAMES_NAVIGATION, sharesTitle } from '../placeWords.ts';
import type { Page, Refutation } from '../rule.ts';
import { namesThing } from '../sharedWords.ts';

interface MissingThing {
  name: string;
  clause: string;
}

/** Content that a claim calls missing and that stands just there. */
export function findPresentThing(claim: string, page: Page): Refutation | undefined {
  if (PART_OF_SEVERAL.test(claim)) return undefined;
  const present = missingThingsIn(claim, page).map(thing => findPlace(thing, page));
  const [first] = present;
  if (!first || !present.every(Boolean)) return undefined;
  return {
    reason: 'negative_state_recovered',
    instruction: `The page shows what the issue calls missing: ${first}. If it came late, that is no defect to report. If it is missing from another place, report the issue with the name of that place.`,
  };
}

// ---- What is said to be missing ----

const THERE = [
  'there|visible|shown|displayed|listed|found|present|available|included|appears?|appeared|exists?|show(?:s|ed)? up|offered|missing|in|on|seen',
  'da|vorhanden|sichtbar|angezeigt|gelistet|aufgeführt|gefunden|sehen|finden|erscheint|erscheinen|fehlt|fehlen|im|in',
  'là|visible|affichée?s?|trouvée?s?|présente?s?|apparaît|apparaissent|figure|manque|dans|absente?s?',
  'mostrad[oa]s?|encuentra|aparecen?|existen?|están?|figura|presentes?|falta|faltan|en',
].join('|');
const MISSES = [
  'no|missing|without|lacks?|find|see|locate|shows?|displays?|lists?|contains?|includes?|has|have|offers?|gone',
  'kein\\p{L}*|ohne|zeigt|enthält|gibt|bietet|finde',
  'aucune?|pas|sans|affiche|contient|montre|trouve|propose',
  'ningún|ninguna|sin|muestra|contiene|ofrece|hay|encuentro',
].join('|');
const FEW_WORDS = '(?:\\s+[\\p{L}\\p{N}-]+){0,4}?';
const MISSED_BEHIND = new RegExp(`^["')]*${FEW_WORDS}\\s+(?:${THERE})(?![\\p{L}\\p{N}])`, 'iu');
const MISSED_BEFORE = new RegExp(`(?<![\\p{L}\\p{N}])(?:${MISSES})${FEW_WORDS}\\s*["'(]*$`, 'iu');
/** "'Milk' was added but is not in the list" */
const MISSED_LATER = new RegExp(
  `^["')]*[^.!?\\n]{0,80}?\\s(?:but|and|yet|aber|und|mais|et|pero|y)\\s+(?:(?:it|they|is|are|was|does|do|did|es|er|sie|ist|wird|il|elle|est|se)\\s+){0,2}(?:${ABSENT}|(?:${NOT})${FEW_WORDS}\\s+(?:${THERE}))(?![\\p{L}\\p{N}])`,
  'iu',
);
/** What stands behind these is where something is missing, or what somebody did before. */
const ONLY_A_PLACE =
  /(?:^|\s)(?:al|pulsar|pulsando|cliquant|in|on|from|at|to|into|under|inside|within|below|next|beside|after|when|while|clicking|by|using|for|near|aus|auf|im|am|unter|neben|nach|beim?|vom?|für|zu[mr]?|dans|sur|du|après|sous|pour|en|del|tras|bajo|para|desde)(?:\s[\p{L}-]+){0,3}\s*["'(]*$/iu;
/** Another one like it proves nothing. */
const ONE_OF_SEVERAL = matcherOf(
  'her|his|their|ihre?|seine?|first|second|third|fourth|last|some|other|another|one of|each|every|only|both|erste[nr]?|zweite[nr]?|letzte[nr]?|jede[rmn]?|chaque|premier|première|deuxième|dernière?|cada|primer[oa]?|segund[oa]|últim[oa]',
);

/** "Undo brings back only one of two rows": the other may have come by a later action. */
const PART_OF_SEVERAL = matcherOf(
  '(?:only|just) (?:one|some|part|half|\\d+)|one of (?:the )?(?:two|three|four|several|\\d+)|nur (?:eine[rns]?|einige|\\d+)|eine[rns]? (?:von|der) (?:zwei|beiden|drei|mehreren)|une? seule?|une? des (?:deux|trois)|s[oó]lo (?:un[oa]?|\\d+)|un[oa] de (?:los|las) (?:dos|tres)',
);

/** "The article of 'Dora' is missing", or "'Dora' is missing her article": Dora herself is there. */
const OWNER_BEFORE =
  /(?<![\p{L}\p{N}])(?!(?:row|cell|line|entry|record|item|card|name|zeile|zelle|eintrag|ligne|cellule|entrée|fila|celda|entrada)\s)[\p{L}\p{N}-]+\s(?:of|von|de)\s["'(]*$/iu;
const OWNER_BEHIND =
  /^["')]*\s(?:(?:is|are|was|were)\s(?:\p{L}+\s)?missing\s(?:an?|the|her|his|its|their|some|any)|fehl(?:t|en)\s(?:der|die|das|eine?|ihre?|seine?))\s/iu;

/** "Zero is shown as '-0.00'": a value is wrong rather than missing. */
const SHOWN_AS = /\s(?:as|als|comme|como)\s["'(]*$/iu;
const STAYS_BEHIND = /^["')\s]*(?:stays|remains|bleibt|reste|sigue)(?!\p{L})/iu;

/** What a claim names as missing, in quotation marks or by a name that stands on the page. */
function missingThingsIn(claim: string, page: Page): MissingThing[] {
  const quoted = quotesIn(claim).map(({ quote, start, end }) => ({ name: quote, start: start + 1, end }));
  // "Lamp" is no name in "Brass lamp".
  const unquoted = claim.replace(/"[^"\n]*"/g, quote => ' '.repeat(quote.length));
  const things = [...quoted, ...namesOnPage(unquoted, page)].flatMap(({ name, start, end }) => {
    const clause = /\p{L}/u.test(name) ? clauseThatMisses(claim, start, end) : undefined;
    return clause === undefined ? [] : [{ name, clause }];
  });
  return things.filter(({ name }, index) => things.findIndex(other => other.name === name) === index);
}

/** The words around a name, if they say that what it names is missing. */
function clauseThatMisses(claim: string, start: number, end: number): string | undefined {
  const { clause, before } = clauseAround(claim, start, end);
  const behind = clause.slice(before.length + (end - start));
  if (SHOWN_AS.test(before) || ONLY_A_PLACE.test(before) || STAYS_BEHIND.test(behind)) return undefined;
  if (OWNER_BEFORE.test(before) || OWNER_BEHIND.test(behind)) return undefined;
  const clauseStart = start - before.length;
  const sentence = claim.slice(clauseStart).split(/[.!?]\s|\n/, 1)[0]!;
  const isMissedLater = MISSED_LATER.test(claim.slice(end, clauseStart + sentence.length));
  const isMissedHere =
    isDeniedAt(clause, before.length, before.length + 1) &&
    (MISSED_BEHIND.test(behind) || MISSED_BEFORE.test(before));
  if (!isMissedHere && !isMissedLater) return undefined;
  const missing = isMissedLater ? sentence : clause;
  return ONE_OF_SEVERAL.test(missing) ? undefined : missing;
}

const ITEMS: ReadonlySet<string> = new Set(
  'row cell gridcell listitem treeitem article rowheader'.split(' '),
);

/** Names that are written without quotation marks. The mere label of a value is no thing. */
function namesOnPage(written: string, page: Page) {
  const claim = written.toLowerCase();
  const names = page.flatMap(({ role, name, text }) =>
    CONTROL_ROLES.has(role) ? name : ITEMS.has(role) ? text : [],
  );
  return [...new Set(names.map(normalizeNegativeStateText))].flatMap(name => {
    const start = name.length > 2 && name.length < 80 ? claim.indexOf(name) : -1;
    const end = start + name.length;
    const isWhole = start >= 0 && mentions(claim, name) && !/^[\p{L}\p{N}]/u.test(claim.slice(end));
    return isWhole && !/[\p{L}\p{N}"']$/u.test(claim.slice(0, start)) ? [{ name, start, end }] : [];
  });
}

// ---- Where it should be ----

/** Where the thing stands, in words, if the claim misses it there. */
function findPlace({ name, clause }: MissingThing, page: Page): string | undefined {
  const isMeant = scopeOf(name, clause, page);
  const found = page.findIndex(
    (node, index) => holds(node, name, clause) && isMeant?.(index) && !isInMessage(page, index),
  );
  if (found < 0) return undefined;
  const { role, text } = page[found]!;
  return `${role} "${text || name}"${placeInWords(page, found)}`;
}

function holds({ role, name, value, text }: OutlineNode, wanted: string, clause: string): boolean {
  const isField = /^(?:textbox|searchbox|spinbutton|combobox)$/.test(role);
  if (isField && !NAMES_FIELD.test(clause)) return namesThing(name, wanted) && NAMES_CONTROL.test(clause);
  if (NAMES_CONTROL.test(clause) && !CONTROL_ROLES.has(role)) return false;
  if (role === 'heading' || role === 'columnheader' || role === 'transient' || role === '') return false;
  return namesThing(isField ? value : text, wanted) || namesThing(name, wanted);
}

/** Tells of a place on the page whether the claim means it. Nothing when that cannot be said. */
function scopeOf(name: string, clause: string, page: Page): ((index: number) => boolean) | undefined {
  const blocks = blocksOf(page);
  const isButton = (text: string) => page.some(node => node.role === 'button' && node.name === text);
  const places = quotesIn(clause).filter(({ quote }) => quote !== name && quote !== '' && !isButton(quote));
  const isPlace = (text: string) => places.some(({ quote }) => namesThing(text, quote));
  if (places.length > 0) {
    const named = blocks.filter(({ name }) => isPlace(name));
    const items = blocks.filter(
      block => block.isItem && page.some(({ text }, index) => isIn(block, index) && isPlace(text)),
    );
    const scopes = named.length > 0 ? named : items;
    return scopes.length > 0 ? index => scopes.some(block => isIn(block, index)) : undefined;
  }
  const isInNavigation = (index: number) => blocks.some(block => block.isNavigation && isIn(block, index));
  if (NAMES_NAVIGATION.test(clause)) {
    return index => isInNavigation(index) || blocks.every(block => !block.isNavigation);
  }
  if (!NAMES_LIST.test(clause)) return index => NAMES_CONTROL.test(clause) || !isInNavigation(index);
  const lists = blocks.filter(block => block.isList && !isInNavigation(block.start));
  const titled = lists.filter(({ title }) => sharesTitle(clause, title));
  const meant = titled.length > 0 ? titled : lists;
  // With several lists, one of them may well lack it.
  const isInAll = meant.every(block =>
    page.some((node, index) => isIn(block, index) && holds(node, name, clause)),
  );
  return isInAll ? index => meant.some(block => isIn(block, index)) : undefined;
}
