// Which of a step's words are controls that it wants used. People and models write steps in any language and with any
// quotation marks. What the text does not say for certain is only "mentioned": a wrong demand would fail a run that did
// everything right.
import { AND, CONJUNCTION, matcherOf, OR, PREPOSITION } from '../reading/negators.ts';
import { wordsFor } from '../reading/vocabulary.ts';
import { quotesIn, unifyQuotes } from '../reading/words.ts';

export interface ExpectedControl {
  /** Any of them will do: "Log in" or "Sign in". */
  names: string[];
  /** One of several options, which may have been the chosen one already. */
  isChoice: boolean;
}

export interface StepControls {
  /** To be clicked, chosen or pressed, keys included. */
  expected: ExpectedControl[];
  /** The step warns of them. */
  forbidden: string[];
  /** All else in quotation marks: fields, places, typed texts, and what only a condition calls for. */
  mentioned: string[];
}

const LONGEST_STEP = 2000;

export function quotedControlsForStep(stepText: string): StepControls {
  const controls: StepControls = { expected: [], forbidden: [], mentioned: [] };
  let last: Role = 'mentioned';
  for (const name of namesIn(unifyQuotes(stepText.slice(0, LONGEST_STEP)))) {
    const role = roleOf(name, last);
    if (role === 'alternative') controls.expected.at(-1)!.names.push(name.quote);
    else if (role === 'forbidden' || role === 'mentioned') controls[role].push(name.quote);
    else controls.expected.push({ names: [name.quote], isChoice: role === 'choice' });
    if (role !== 'alternative') last = role;
  }
  return controls;
}

// ---- What is said of each name

type Order = 'click' | 'choice';
type Role = Order | 'forbidden' | 'mentioned';

interface Name {
  quote: string;
  /** The text since the last name of the same sentence, and up to the next one. */
  before: string;
  behind: string;
  isFirst: boolean;
  isLast: boolean;
  isConditional: boolean;
}

/** As long as before, with the contents of the quotation marks left out: those may say anything. */
export const maskQuotes = (text: string, quotes = quotesIn(text, 1)): string =>
  quotes.reduce(
    (rest, { start, end }) => rest.slice(0, start) + '"'.repeat(end - start) + rest.slice(end),
    text,
  );

/** Sentence by sentence. */
function namesIn(text: string): Name[] {
  const quotes = quotesIn(text, 1);
  const masked = maskQuotes(text, quotes);
  return [...masked.matchAll(/(?:[^.!?;\n]|[.!?;](?!\s|$))+/g)].flatMap(({ 0: sentence, index }) => {
    const names = quotes.filter(({ start }) => index <= start && start < index + sentence.length);
    const ends = [index, ...names.map(({ end }) => end)];
    const starts = [...names.map(({ start }) => start), index + sentence.length];
    return names.map(({ quote }, order) => ({
      quote,
      before: masked.slice(ends[order], starts[order]),
      behind: masked.slice(ends[order + 1], starts[order + 1]),
      isFirst: order === 0,
      isLast: order === names.length - 1,
      isConditional: CONDITION.test(sentence),
    }));
  });
}

const CLICK = [
  'clicks?|press|presses|taps?|hit|push|tick|toggle|by (?:clicking|pressing|tapping)',
  '(?:klicken|drücken|tippen) sie|klicke?|drücke?|tippe?|clique[rz]?|appuye[rz]|appuie',
  'pulsa|pulse|presiona|presione|(?:haz|haga|hacer) clic',
].join('|');
const CHOOSE =
  'selects?|chooses?|picks?|by (?:selecting|choosing)|wählen sie|wähle?|choisi(?:s|r|ssez)|sélectionne[rz]?|seleccion[ae]|elige|elija';
const ORDER = new RegExp(`(?<!\\p{L})(?:(${CLICK})|${CHOOSE})(?!\\p{L})`, 'giu');
/** Auf "Speichern" klicken */
const ORDER_BEHIND = /^\s*(?:(?:an)?(klicken|drücken|tippen)|(?:aus)?wählen)(?!\p{L})/iu;

export const CONDITION = matcherOf(
  '(?<!(?:check|see|verify|confirm|prüfe) )if|unless|optional(?:ly)?|in case|when (?:asked|prompted)|falls|wenn|si',
);
/** "After you click" tells of an earlier step. */
const EARLIER = matcherOf(
  'after|once|when|before|until|while|as soon as|nachdem|sobald|bevor|après|avant|quand|después|antes|cuando',
);
const DENIED = matcherOf(
  `${wordsFor('not')}|avoid|except|instead of|rather than|statt|anstatt|außer|au lieu de|plutôt que|sauf|en lugar de|en vez de|salvo`,
);

function roleOf(
  { quote, before, behind, isFirst, isLast, isConditional }: Name,
  last: Role,
): Role | 'alternative' {
  const denied = DENIED.exec(before);
  if (denied && isFilling(before.slice(denied.index + denied[0].length))) return 'forbidden';
  const goesOn = !isFirst && LINKS.test(before) && isFilling(before);
  const role = orderBefore(before) ?? orderBehind(before, behind) ?? (goesOn ? last : 'mentioned');
  if (role === 'forbidden' || role === 'mentioned') return role;
  // The "×" that people see may be called "Close" in the app.
  if (!/[\p{L}\p{N}]/u.test(quote)) return 'mentioned';
  // A date or a number may stand there in another form, and "the 'Lamp' card's button" is no lamp.
  if ((role === 'choice' && /\d/.test(quote)) || /^[^,"]{0,20}['’]s\s/.test(behind)) return 'mentioned';
  // "Click 'Search' or press Enter"
  const hasOtherWay = hasOr(behind.slice(0, REACH)) && (isLast || !isFilling(behind));
  if (isConditional || hasOtherWay) return 'mentioned';
  if (!hasOr(before)) return role;
  return goesOn && (last === 'click' || last === 'choice') ? 'alternative' : 'mentioned';
}

/** "A" and "B", but not "A" on "B" */
const LINKS =
  /^\s*(?:\p{L}+\s*)?(?:[,&>›→+/|]|(?<!\p{L})(?:and|then|or|und|dann|oder|et|puis|ou|y|luego|o)(?!\p{L}))/iu;
/** Between a verb and its object, or between two objects of one verb. */
const FILLING = new RegExp(
  matcherOf(
    [
      `clicking|${CLICK}|${CHOOSE}`,
      "and|then|or|either|on|to|the|an?|und|dann|oder|auf|den|die|das|et|puis|ou|sur|le|la|l'|y|luego|o|en|el",
      'buttons?|links?|tabs?|icons?|menu|options?|items?|keys?|schaltfläche|knopf|taste|bouton|lien|botón|enlace',
    ].join('|'),
  ).source,
  'giu',
);
const isFilling = (text: string): boolean => /^[\s,&>›→+/|(:]*$/.test(text.replace(FILLING, ''));

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}'’]+/gu) ?? [];
const hasOr = (text: string): boolean => text.includes('/') || wordsOf(text).some(word => OR.test(word));
const REACH = 20;

/** "Click the button with the label" */
const INTRODUCES_NAME =
  /(?<!\p{L})(?:with|mit|avec|con) (?:the |dem |le |el )?(?:label|text|name|title|titel|texte|nom|texto|nombre)(?!\p{L})/giu;
/** What follows tells where the control is, or what happens next. */
const LEADS_ON = [
  PREPOSITION,
  AND,
  OR,
  CONJUNCTION,
  /^(?:to|of|than|next|beside|under|below|above|near|outside|behind|between|where|containing|as|außerhalb|von|neben|unter|über|zu[mr]?|de|du|des|à|del|al)$/,
];

function orderBefore(before: string): Order | 'mentioned' | undefined {
  const verb = [...before.matchAll(ORDER)].at(-1);
  if (!verb) return undefined;
  const object = before
    .slice(verb.index + verb[0].length)
    .replace(/^\s*(?:on|auf|sur|en)(?!\p{L})/iu, '')
    .replace(INTRODUCES_NAME, '');
  const clause = before.slice(0, verb.index).split(',').at(-1)!;
  const isDirect = !/[,()]/.test(object) && !leadsOn(object) && !EARLIER.test(clause);
  return isDirect ? (verb[1] ? 'click' : 'choice') : 'mentioned';
}

function orderBehind(before: string, behind: string): Order | undefined {
  const verb = ORDER_BEHIND.exec(behind);
  const place = before.replace(/(?<!\p{L})auf(?!\p{L})/giu, '');
  return verb && !leadsOn(place) ? (verb[1] ? 'click' : 'choice') : undefined;
}

const leadsOn = (text: string): boolean =>
  wordsOf(text).some(word => LEADS_ON.some(pattern => pattern.test(word)));
