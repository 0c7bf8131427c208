// The words by which English, German, French and Spanish deny something, and those that end a denial's reach.

import { wordsFor } from './vocabulary.ts';

const alternatives = (...lines: string[]): string => lines.join(' ').replaceAll(' ', '|');
const oneOf = (...lines: string[]): RegExp => new RegExp(`^(?:${alternatives(...lines)})$`, 'u');

/** Finds whole words and phrases in any letter case, for which "é" is a letter like any other. */
export const matcherOf = (phrases: string): RegExp =>
  new RegExp(`(?<![\\p{L}\\p{N}])(?:${phrases})(?![\\p{L}\\p{N}])`, 'iu');

export const NEGATION = wordsFor('not');
/** Right before a word they turn it around: "not in stock", "non disponible", "not yet a member". */
export const JUST_NOT =
  "(?:not|never|no|non|nicht|kein\\p{L}*|pas|n['’]est plus|не|нет|nie|niet|não|inte|ikke)(?: (?:longer|yet|currently|been|be|accept|support|include|have|mehr|noch|an?|the|in|at|der|die|das|eine?|une?))*";
/** They deny what follows. For use inside larger patterns, like `ABSENT`. */
export const NOT = `${NEGATION}|zero|0`;
export const NEGATOR = oneOf(NOT);
/** From here on: "failed to load", "is missing its price". */
export const NEGATING_PHRASE = /^(?:fail\p{L}* to|unable to|missing (?:the|an?|its|any|all)) /u;
/** "No longer than a minute", "not only" */
export const NO_NEGATOR =
  /^(?:(?:no|not) (?:longer|more|later|less|fewer) than|no (?:matter|doubt)|not (?:only|just|merely)|nicht nur|pas seulement|no s[oó]lo) /;

/** "Invoice no 5" */
export const NUMBERED = oneOf(
  'order invoice item line row ticket case step article document part request offer contract reference room page',
);

/** Behind a negator they deny their subject: "was not shown", "did not appear". */
export const IS_THERE = new RegExp(
  `^(?:(?:be|been|being|yet|longer|any|more|anymore|actually|mehr|wieder|été|está|fue) )*(?:${[
    `${wordsFor('shown')}|(?:appear|exist|occur)\\p{L}*`,
    '(?:show|open|load)(?: up)?(?= $)|(?:in|on) the (?:list|table|page|screen|cart|basket|menu|results?|inbox|dashboard|board|calendar|sidebar|header|footer|folder)',
    '(?:im|(?:in|auf) (?:der|dem)) (?:liste|tabelle|seite|warenkorb|kalender|menü|ordner)|dans (?:la|le) (?:liste|page|panier)|en (?:la|el) (?:lista|página|carrito)',
    'da(?: ist| sind| war| waren)?(?= $)',
    'se (?:muestran?|ven?)|aparec\\p{L}*|existen?',
  ].join('|')}) `,
  'u',
);
/** Where the verb stands before its negator: "erscheint nicht", "n'apparaît pas". */
export const APPEARS = oneOf("erschein\\p{L}* erschien\\p{L}* (?:n')?appara[iî]\\p{L}* s'affich\\p{L}*");
/** They deny their subject without a negator, and with one they deny nothing. */
export const ABSENT = `${wordsFor('vanishes')}|${wordsFor('gone')}`;
export const IS_GONE = oneOf(ABSENT);
/** "Falta el botón": the subject may come behind them. */
export const LACKS = oneOf('fehlt fehlen manquent? faltan?');
export const VANISHES = oneOf(wordsFor('vanishes'));
export const NOT_BEHIND = oneOf('nicht pas');
export const NONE = oneOf('no none nothing kein\\p{L}* nichts aucune? ning[uú]n\\p{L}*');
export const ARTICLE = oneOf(
  'the an? all any some these those der die das ein eine le la les une? el los las una',
);

/** What follows tells where, when or how, and stays true. */
export const PREPOSITION = oneOf(
  'in on at after before with for from by during under over into onto within despite until since via inside',
  'im am auf nach vor bei mit für von beim während trotz',
  'dans sur après avant avec pour pendant chez en con para tras por durante después antes',
);
export const CONJUNCTION = oneOf(
  'but however although though because while whereas when if that which who so then instead',
  'aber sondern weil obwohl während wenn dass stattdessen mais car lorsque quand pero sino porque aunque cuando',
);
export const AND = oneOf('and und et y');
export const OR = oneOf('or nor oder noch ou ni o');
/** Behind "and" they begin a new statement rather than the next thing in a list. */
export const SUBJECT = oneOf(
  'the an? it they he she we i you this that these those there its another only',
  "der die das ein eine es sie le la les un une il elle l'\\p{L}* el los las una",
);
export const VERB = oneOf(
  'is are was were has have had do does did will can could appears? appeared shows? showed opens? opened fails? failed',
  "(?:is|are|was|were|do|does|did|has|have|had|ca|wo|could)n't",
  'ist sind war waren wird werden wurde wurden hat haben erscheint erschien',
  'est sont était a ont apparaît es son está están fue ha han aparece',
);
