// Things that a claim says are not there, looked for where it says that they are missing. That a name stands in a search
// box, in a message or in a link somewhere else is no answer to "Milk is missing from the list".
import { clauseAround } from '../../reading/clauses.ts';
import { ABSENT, isDeniedAt, matcherOf, NOT } from '../../reading/negation.ts';
import type { OutlineNode } from '../../reading/outline.ts';
import { mentions, normalizeNegativeStateText, quotesIn, wordsOnly } from '../../reading/words.ts';
import type { Refutation } from './judgeClaim.ts';
import { type Block, blocksOf, CONTROLS, isIn } from './pageBlocks.ts';

type Nodes = readonly OutlineNode[];

interface MissingThing {
  name: string;
  clause: string;
}

/** Content that a claim calls missing and that stands just there. */
export function findPresentThing(claim: string, page: Nodes): Refutation | undefined {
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
const GONE_BEHIND = new RegExp(`^["')]*${FEW_WORDS}\\s+(?:${THERE})(?![\\p{L}\\p{N}])`, 'iu');
const GONE_BEFORE = new RegExp(`(?<![\\p{L}\\p{N}])(?:${MISSES})${FEW_WORDS}\\s*["'(]*$`, 'iu');
/** "'Milk' was added but is not in the list" */
const GONE_LATER = new RegExp(
  `^["')]*[^.!?\\n]{0,80}?\\s(?:but|and|yet|aber|und|mais|et|pero|y)\\s+(?:(?:it|they|is|are|was|does|do|did|es|er|sie|ist|wird|il|elle|est|se)\\s+){0,2}(?:${ABSENT}|(?:${NOT})${FEW_WORDS}\\s+(?:${THERE}))(?![\\p{L}\\p{N}])`,
  'iu',
);
/** What stands behind these is where something is missing, or what somebody did before. */
const ELSEWHERE =
  /(?:^|\s)(?:al|pulsar|pulsando|cliquant|in|on|from|at|to|into|under|inside|within|below|next|beside|after|when|while|clicking|by|using|for|near|aus|auf|im|am|unter|neben|nach|beim?|vom?|für|zu[mr]?|dans|sur|du|après|sous|pour|en|del|tras|bajo|para|desde)(?:\s[\p{L}-]+){0,3}\s*["'(]*$/iu;
/** Another one like it proves nothing. */
const ONE_OF_SEVERAL = matcherOf(
  'first|second|third|fourth|last|some|other|another|one of|each|every|only|both|erste[nr]?|zweite[nr]?|letzte[nr]?|jede[rmn]?|chaque|premier|première|deuxième|dernière?|cada|primer[oa]?|segund[oa]|últim[oa]',
);

const SHOWN_AS = /\s(?:as|als|comme|como)\s["'(]*$/iu;
const STAYS_BEHIND = /^["')\s]*(?:stays|remains|bleibt|reste|sigue)(?!\p{L})/iu;

/** What a claim names as missing, in quotation marks or by a name that stands on the page. */
function missingThingsIn(claim: string, page: Nodes): MissingThing[] {
  const quoted = quotesIn(claim).map(({ quote, start, end }) => ({ name: quote, start: start + 1, end }));
  const things = [...quoted, ...namesOnPage(claim, page)].flatMap(({ name, start, end }) => {
    const { clause, before } = clauseAround(claim, start, end);
    // "Zero is shown as '-0.00'": a value is wrong rather than missing.
    if (!/\p{L}/u.test(name) || SHOWN_AS.test(before)) return [];
    const behind = clause.slice(before.length + (end - start));
    const sentence = claim.slice(start - before.length).split(/[.!?]\s|\n/, 1)[0]!;
    const isLater = GONE_LATER.test(claim.slice(end, start - before.length + sentence.length));
    const isMissing =
      isDeniedAt(claim, start, start + 1) && (GONE_BEHIND.test(behind) || GONE_BEFORE.test(before));
    if ((!isMissing && !isLater) || STAYS_BEHIND.test(behind)) return [];
    const place = isLater ? sentence : clause;
    return !ELSEWHERE.test(before) && !ONE_OF_SEVERAL.test(place) ? [{ name, clause: place }] : [];
  });
  return things.filter(({ name }, index) => things.findIndex(other => other.name === name) === index);
}

const ITEMS: ReadonlySet<string> = new Set(
  'row cell gridcell listitem treeitem article rowheader'.split(' '),
);

/** Names that are written without quotation marks. The mere label of a value is no thing. */
function namesOnPage(written: string, page: Nodes) {
  const claim = written.toLowerCase();
  const names = page.flatMap(({ role, name, text }) =>
    CONTROLS.has(role) ? name : ITEMS.has(role) ? text : [],
  );
  return [...new Set(names.map(normalizeNegativeStateText))].flatMap(name => {
    const start = name.length > 2 && name.length < 80 ? claim.indexOf(name) : -1;
    const end = start + name.length;
    const isWhole = start >= 0 && mentions(claim, name) && !/^[\p{L}\p{N}]/u.test(claim.slice(end));
    return isWhole && !/[\p{L}\p{N}"']$/u.test(claim.slice(0, start)) ? [{ name, start, end }] : [];
  });
}

// ---- Where it should be ----

export const LISTS =
  /\blists?\b|table|grid|calendar|results?|inbox|board|column|folder|overview|history|liste|tabelle|kalender|ergebnis|ordner|posteingang|spalte|übersicht|verlauf|tableau|calendrier|résultats?|dossier|colonne|lista|tabla|calendario|resultados?|bandeja|carpeta|columna|historial/iu;
const NAVIGATION =
  /\bmenu|navigation|side ?bar|header|footer|toolbar|seitenleiste|kopfzeile|fußzeile|menü|barre|pied|men[úu]|barra/iu;
export const FIELD =
  /\b(?:fields?|inputs?|box|\p{L}*feld(?:er)?|eingaben?|champs?|campos?)\b|пол[ея]|πεδί|欄|栏|框|입력/iu;
const CONTROL =
  /\b(?:buttons?|links?|tabs?|icons?|options?|checkbox(?:es)?|menu items?)\b|schaltfläche|knopf|bouton|lien|onglet|botón|enlace|pestaña/iu;

/** Where the thing stands, in words, if the claim misses it there. */
function findPlace({ name, clause }: MissingThing, page: Nodes): string | undefined {
  const blocks = blocksOf(page);
  const isMeant = scopeOf(name, clause, page, blocks);
  const found = page.findIndex(
    (node, index) =>
      holds(node, name, clause) &&
      isMeant?.(index) &&
      !blocks.some(block => block.isMessage && isIn(block, index)),
  );
  if (found < 0) return undefined;
  const around = blocks.findLast(block => isIn(block, found) && !block.isItem);
  const { role, text } = page[found]!;
  return [`${role} "${text || name}"`, around?.title && `in the ${around.title}`].filter(Boolean).join(' ');
}

function holds({ role, name, value, text }: OutlineNode, wanted: string, clause: string): boolean {
  const isField = /^(?:textbox|searchbox|spinbutton|combobox)$/.test(role);
  if (isField && !FIELD.test(clause)) return says(name, wanted) && CONTROL.test(clause);
  if (CONTROL.test(clause) && !CONTROLS.has(role)) return false;
  if (role === 'heading' || role === 'columnheader' || role === 'transient' || role === '') return false;
  return says(isField ? value : text, wanted) || says(name, wanted);
}

/** "Milk chocolate" is no milk, but "Milk (2)" is. */
export function says(text: string, wanted: string): boolean {
  const [said, thing] = [normalizeNegativeStateText(text), normalizeNegativeStateText(wanted)];
  const start = said.indexOf(thing);
  if (thing === '' || start < 0 || !mentions(said, thing)) return false;
  if (thing.includes(' ')) return true;
  return !/^\s?\p{L}/u.test(said.slice(start + thing.length)) && !/\p{L}\s?$/u.test(said.slice(0, start));
}

/** Tells of a place on the page whether the claim means it. Nothing when that cannot be said. */
function scopeOf(
  name: string,
  clause: string,
  page: Nodes,
  blocks: readonly Block[],
): ((index: number) => boolean) | undefined {
  const isButton = (text: string) => page.some(node => node.role === 'button' && node.name === text);
  const places = quotesIn(clause).filter(({ quote }) => quote !== name && quote !== '' && !isButton(quote));
  const isPlace = (text: string) => places.some(({ quote }) => says(text, quote));
  if (places.length > 0) {
    const named = blocks.filter(({ name }) => isPlace(name));
    const items = blocks.filter(
      block => block.isItem && page.some(({ text }, index) => isIn(block, index) && isPlace(text)),
    );
    const scopes = named.length > 0 ? named : items;
    return scopes.length > 0 ? index => scopes.some(block => isIn(block, index)) : undefined;
  }
  const isInNavigation = (index: number) => blocks.some(block => block.isNavigation && isIn(block, index));
  if (NAVIGATION.test(clause)) {
    return index => isInNavigation(index) || blocks.every(block => !block.isNavigation);
  }
  if (!LISTS.test(clause)) return index => CONTROL.test(clause) || !isInNavigation(index);
  const lists = blocks.filter(block => block.isList && !isInNavigation(block.start));
  const titled = lists.filter(({ title }) => sharesTitle(clause, title));
  const meant = titled.length > 0 ? titled : lists;
  // With several lists, one of them may well lack it.
  const isInAll = meant.every(block =>
    page.some((node, index) => isIn(block, index) && holds(node, name, clause)),
  );
  return isInAll ? index => meant.some(block => isIn(block, index)) : undefined;
}

export function sharesTitle(clause: string, title: string): boolean {
  const said = ` ${wordsOnly(clause)} `;
  return wordsOnly(title)
    .split(' ')
    .some(word => word.length > 3 && !LISTS.test(word) && said.includes(` ${word} `));
}
