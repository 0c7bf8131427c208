// Whether a claim knows of a change: it quotes what came, tells it in its own words, or says what kind of change it was.
import type { PageChange } from '../../contracts/browserService.ts';
import { ABSENT, matcherOf, NOT } from '../../reading/negation.ts';
import { numbersIn } from '../../reading/numbers.ts';
import { wordsFor } from '../../reading/vocabulary.ts';
import { isWishedAt } from '../../reading/wishes.ts';
import {
  mentions,
  normalizeNegativeStateText,
  quotesIn,
  withoutNumbers,
  wordsOnly,
} from '../../reading/words.ts';
import { assertsText, isCalledAbsent } from './asserted.ts';
import { isAddressed, isMessage } from './changes.ts';
import { contentWords, sharedWords, sharesWord } from './sharedWords.ts';

/** "Expected: the balance goes down" tells of nothing that happened. */
const EXPECTED = /(?:expected|erwartet|attendu|esperado)[^:\n.]{0,20}:.*?(?:\.(?=\s)|\n|$)/giu;

/**
 * Whether a claim tells of the change as something that is there. Names that the agent knew before say nothing: the
 * control it used, what it typed, and all else that the page shows elsewhere.
 */
export function acknowledges(
  written: string,
  change: PageChange,
  isKnown: (part: string) => boolean,
  wasThere: (word: string) => boolean = () => false,
): boolean {
  const claim = written.replace(EXPECTED, '');
  return (
    repeatsText(claim, change, isKnown, wasThere) ||
    saysThatItChanged(claim, change) ||
    (isMessage(change) && speaksOfMessage(claim, complains(change))) ||
    saysHowItChanged(claim, change, isKnown)
  );
}

// ---- The text that came

const newTextOf = ({ what, name, after }: PageChange): string => (after && what !== 'state' ? after : name);

/** Their names were there before, and the name of a file says that there is one, and not that it came. */
const WITHOUT_NEW_TEXT: ReadonlySet<string> = new Set(['gone', 'state', 'order', 'download']);
const SHORTEST_QUOTE = 3;
/** What is denied in other scripts is hard to tell, but nobody guesses a whole text. */
const LATIN = /\p{Script=Latin}/u;

function repeatsText(
  claim: string,
  change: PageChange,
  isKnown: (part: string) => boolean,
  wasThere: (word: string) => boolean,
): boolean {
  const text = normalizeNegativeStateText(newTextOf(change));
  if (WITHOUT_NEW_TEXT.has(change.what) || !text) return false;
  const old = normalizeNegativeStateText(change.before);
  const isNews = (part: string) => !mentions(old, part) && !isKnown(part);
  const isTelling = (part: string) => part.length >= SHORTEST_QUOTE && isNews(part);
  // A single word may stand there by chance, unless it is written as on the page.
  const isWrittenAlike = text.includes(' ') || claim.includes(newTextOf(change));
  if (isWrittenAlike && isTelling(text) && assertsText(claim, text)) return true;
  const isQuoted = quotesIn(claim.toLowerCase()).some(({ quote, start, end }) => {
    if (!mentions(text, quote) || !isTelling(quote)) return false;
    const isWhole = quote === text && (!LATIN.test(text) || !isCalledAbsent(claim, start + 1, end));
    return isWhole || assertsText(claim, quote);
  });
  return isQuoted || isRetold(claim, text, word => isNews(word) && !wasThere(word));
}

const IS_LONG = /\p{L}{4}|\p{Lo}{2}/u;
/** Who tells a message in own words uses most of its words. */
const LEAST_SHARE = 0.6;

function isRetold(claim: string, text: string, isNews: (part: string) => boolean): boolean {
  const words = [...new Set(contentWords(text))].filter(word => IS_LONG.test(word) && isNews(word));
  if (words.length < 2) return false;
  return claim.split(/[.!?\n](?:\s|$)/).some(sentence => {
    const said = ` ${wordsOnly(sentence)} `;
    const shared = words.filter(word => said.includes(` ${word} `));
    return shared.length / words.length >= LEAST_SHARE && affirmsAll(sentence, shared);
  });
}

const affirmsAll = (sentence: string, words: readonly string[]): boolean =>
  words.every(word => assertsText(sentence, word));

// ---- That something changed

/** "The greeting changes, but …": whoever says so has seen that something came. */
const ANY_CHANGE = matcherOf(
  [
    '(?:changes?|changed|switches|switched|updates|updated) (?:to|from|into)|becomes?|became|(?:is|are|was|were|gets?) (?:added|removed|deleted|replaced|updated|reset|moved|opened|closed|emptied|cancelled|renamed|created|changed)|removes? (?:it|the|them)|appears?|appeared|disappears?|disappeared|closes|closed',
    'ändert sich|wechselt (?:zu|auf)|erscheint|verschwindet|schließt sich|(?:wird|wurde) (?:hinzugefügt|entfernt|gelöscht|ersetzt|geleert|geändert|angelegt)',
    "devient|apparaît|disparaît|s'affiche|se ferme|(?:est|sont|a été|ont été) (?:ajouté|supprimé|remplacé|vidé|déplacé|modifié|créé)e?s?",
    'cambia a|pasa a|aparece|desaparece|se cierra|se (?:añade|elimina|borra|borró|muestra)',
  ].join('|'),
);

/** "Only 'Loading…' appears" tells of that alone. */
const SOMETHING_ELSE =
  /(?:appears?|aparece|apparaît|s['’]affiche|erscheint)(?:\s\p{L}+)?\s"[^"]*"|"[^"]*"\s(?:appears?|aparece|apparaît|s['’]affiche|erscheint)/giu;

/** Whoever misses a question before something is done knows that it was done. */
const UNASKED = matcherOf(
  'without (?:asking|being asked|a question|confirmation|a confirmation)|ohne (?:zu fragen|dass gefragt|nachfrage|rückfrage|sicherheitsabfrage)|sans (?:demander|confirmation)|sin (?:preguntar|pedir|confirmación)',
);

function saysThatItChanged(claim: string, change: PageChange): boolean {
  const isDialog = change.what === 'dialog' || /dialog/.test(change.role);
  if (!isDialog && UNASKED.test(claim)) return true;
  // Messages are made to be read, so who has seen one tells more of it.
  if (isAddressed(change) || complains(change)) return false;
  const text = normalizeNegativeStateText(newTextOf(change));
  const isOfThis = (part: string) => quotesIn(part).some(({ quote }) => mentions(text, quote.toLowerCase()));
  return saysPlainly(
    claim.replace(SOMETHING_ELSE, part => (isOfThis(part) ? part : '')),
    ANY_CHANGE,
  );
}

// ---- Messages

const OF_MESSAGE =
  /\b(?:the|this|its|die|le|ce|el) (?:error )?(?:message|meldung|mensaje) (?:(?:does|is)(?: not|n't)? (?:say|explain|tell|clear|help|in|wrong|misleading|too)|says|gives|reads|ist zu|erklärt|sagt|n['’]explique|dit|no explica|dice)/iu;
const CALLS_WRONG = matcherOf('calls?|complains?|bemängelt');

/** "The form was sent with an empty date": then a word of thanks is known. One that complains is not. */
const ACCEPTED = matcherOf(
  'accept(?:s|ed)|(?:was|is|gets|got) (?:sent|saved|submitted|stored)|(?:goes|went) through|succeed(?:s|ed)|akzeptiert|angenommen|(?:wird|wurde) (?:gesendet|gespeichert|abgeschickt)|acceptée?|(?:est|a été) (?:envoyée?|enregistrée?)|acepta(?:do|da)?|se (?:envía|envió|guarda|guardó)',
);

function speaksOfMessage(claim: string, isComplaint: boolean): boolean {
  // "The message does not explain what is wrong": there was one.
  return OF_MESSAGE.test(claim) || saysPlainly(claim, isComplaint ? CALLS_WRONG : ACCEPTED);
}

const SAYS_WRONG =
  /alert|confirm|must|maxim|minim|allowed|invalid|error|wrong|required|please|valid|at least|at most|\btoo\b|unknown|taken|already|cannot|\bnot\b|ungültig|muss|müssen|bitte|fehler|\bzu\b|erforderlich|vergeben|bereits|nicht|incorrect|invalide|erreur|veuillez|doit|obligatoire|déjà|inválid|debe|obligatori|por favor|\bya\b|[^\p{Script=Latin}\p{Script=Common}\p{Script=Inherited}]/iu;

/** Whether the page tells people that something is wrong. */
export const complains = (change: PageChange): boolean =>
  isMessage(change) && SAYS_WRONG.test(`${change.role} ${change.name}`);

// ---- What kind of change it was

function saysHowItChanged(claim: string, change: PageChange, isKnown: (part: string) => boolean): boolean {
  const { what, name, after } = change;
  if (TELLS.some(([isMeant, telling]) => isMeant(change) && saysPlainly(claim, telling))) return true;
  if (what === 'order') return listsOrder(claim, name);
  const clauses = claim.split(CLAUSE_END);
  if (what === 'value' && !after) {
    return clauses.some(clause => LOSES.test(clause) && sharesWord(clause, name));
  }
  const isMissed = (clause: string) =>
    MISSING.test(clause) && sharedWords(clause, name).some(word => !isKnown(word));
  return (
    what === 'gone' &&
    clauses.some(clause => !HAS_NEGATION.test(clause) && (GONE.test(clause) || isMissed(clause)))
  );
}

/** How people tell of changes that have no text of their own. */
const TELLS: [isMeant: (change: PageChange) => boolean, telling: RegExp][] = [
  [
    ({ what, after = '' }) => what === 'state' && /^(?:checked|pressed|selected)/.test(after),
    matcherOf(
      '(?:turn(?:s|ed)?|switch(?:es|ed)?|flips?|goes|is|gets|becomes|shows?(?: as)?|set to)(?: now)? (?:on|checked|ticked|selected|pressed|active|activated|enabled|highlighted)|toggles|toggled|flips|' +
        'eingeschaltet|angehakt|ausgewählt|aktiviert|markiert|springt um|s.active|activée?|cochée?|sélectionnée?|bascule|se activa|activad[oa]|marcad[oa]|seleccionad[oa]',
    ),
  ],
  [
    ({ what, after = '' }) => what === 'state' && /^not (?:checked|pressed|selected)/.test(after),
    matcherOf(
      '(?:turn(?:s|ed)?|switch(?:es|ed)?|flips?|goes|gets|becomes)(?: now)? (?:off|unchecked|inactive)|toggles|toggled|flips|ausgeschaltet|abgehakt|deaktiviert|décochée?|désactivée?|desactivad[oa]|desmarcad[oa]',
    ),
  ],
  [
    ({ what, role }) => what === 'came' && /dialog/.test(role),
    matcherOf('dialogs?|modal|pop-?up|window|fenster|dialogue|fenêtre|di[áa]logo|ventana'),
  ],
  [
    ({ what }) => what === 'gone',
    matcherOf(
      `${wordsFor('vanishes')}|closes|closed|(?:is|are|was|were|gets|got|wird|wurde|ist|est|a été) (?:${wordsFor('removed')}|gone|archived|hidden|cleared)|` +
        'schließt sich|se ferme|se cierra|se (?:elimina|borra)',
    ),
  ],
  [
    ({ what }) => what === 'order',
    matcherOf(
      '(?<!still )comes? (?:first|last)|order is|at the (?:top|bottom)|sorts|is sorted|are sorted|reorders?|order changes|moves|moved|sortiert|wird sortiert|trie|est triée?|ordena|se ordena',
    ),
  ],
  [
    ({ what }) => what === 'address',
    matcherOf(
      '(?:leads?|led|takes?|took|redirect(?:s|ed)?|goes|went|jumps?|returns?|returned|land(?:s|ed)?|sends?|sent)(?: me| the user| users| back| straight){0,2} (?:to|on|at)|opens|opened|' +
        'führt|leitet|landet|öffnet|mène|redirige|renvoie|ouvre|revient|lleva|abre|vuelve',
    ),
  ],
  [
    ({ what }) => what === 'download',
    matcherOf(
      'downloads? (?:starts|a|an|the)|downloaded|file (?:is|comes|has)|heruntergeladen|téléchargée?|se descarga|descargad[oa]',
    ),
  ],
  [
    ({ what, after }) => what === 'value' && !after,
    matcherOf(
      'cleared|clears|emptied|empties|is (?:now )?empty|are (?:now )?empty|loses? (?:\\p{L}+ ){0,3}(?:input|entries|text|values?|data|fields?)|resets?|geleert|leert|(?:ist|sind) leer|vidée?s?|se vide(?:nt)?|est vide|se vac[íi]an?|vac[íi]os?',
    ),
  ],
  [
    change => growthOf(change) > 0,
    matcherOf(
      '(?:goes|went|counts?|jumps?) up|increases?|increased|rises?|rose|erhöht sich|steigt|augmente|aumenta|sube',
    ),
  ],
  [
    change => growthOf(change) < 0,
    matcherOf(
      '(?:goes|went|counts?|jumps?) down|drops?|dropped|decreases?|decreased|sinkt|diminue|baja|disminuye',
    ),
  ],
];

/** By how much a number went up, where nothing else has changed. */
function growthOf({ what, before = '', after = '' }: PageChange): number {
  if (what !== 'text' || withoutNumbers(before) !== withoutNumbers(after)) return 0;
  const [old, now] = [before, after].map(text => numbersIn(text).map(({ readings }) => readings[0] ?? 0));
  return now!.reduce((total, number, index) => total + number - (old![index] ?? 0), 0);
}

const LOSES = matcherOf(`${wordsFor('loses')}|wipe[sd]?|erase[sd]?|efface|borra`);
const GONE = matcherOf(`(?:is|are|was|were) (?:gone|lost)|${wordsFor('vanishes')}`);
const MISSING = matcherOf(`${wordsFor('removed')}|missing|fehlt|fehlen|manquent?|faltan?`);
const HAS_NEGATION = matcherOf(NOT);

const FEWEST_IN_ORDER = 3;

/** "The list is now chair, bed, table": the things in the very order in which they stand. */
function listsOrder(claim: string, order: string): boolean {
  const said = claim.toLowerCase();
  const places = order
    .split(', ')
    .map(item => said.indexOf(contentWords(item)[0] ?? item.toLowerCase()))
    .filter(place => place >= 0);
  return (
    places.length >= FEWEST_IN_ORDER &&
    places.every((place, index) => index === 0 || place > places[index - 1]!)
  );
}

// ---- Clauses

const DENIES = matcherOf(`${NOT}|${ABSENT}|nowhere|nirgend\\p{L}*|nulle part`);
/** What follows them is what somebody did, or what should have made a difference. */
const CIRCUMSTANCE =
  'although|though|when|once|if|while|obwohl|wenn|nachdem|sobald|als|quand|lorsqu\\p{L}*|après|bien que|aunque|cuando|tras|después';
export const CLAUSE_END = new RegExp(
  `[,.;:!?\\n]\\s|\\s(?:without|ohne|sans|sin|but|yet|aber|mais|pero)\\s|\\s(?=(?:after|${CIRCUMSTANCE})\\s)`,
  'iu',
);
const IS_CIRCUMSTANCE = new RegExp(`^\\s*(?:${CIRCUMSTANCE})\\s`, 'iu');

/** In a clause that denies anything, nobody can tell for certain what it says of the rest. */
const saysPlainly = (claim: string, words: RegExp): boolean =>
  claim.split(CLAUSE_END).some(clause => {
    const match =
      DENIES.test(clause) || IS_CIRCUMSTANCE.test(clause) || /^\s*after\s/.test(clause)
        ? undefined
        : words.exec(clause);
    return (
      match &&
      !OWN_ACTION.test(clause.slice(0, match.index)) &&
      !isWishedAt(clause, match.index, match.index + match[0].length)
    );
  });

/** "I switched to Euro" says what the agent did, and not what the page made of it. */
const OWN_ACTION = /(?:^|\s)(?:I|we|ich|wir|j['’]ai|yo|he)(?:\s(?:have|habe|then|first))?\s$/iu;
