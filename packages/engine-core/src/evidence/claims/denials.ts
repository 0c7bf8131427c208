// What kind of thing a claim denies. It need not be understood any better than this.

import { ABSENT, matcherOf, NOT } from '../../reading/negation.ts';
import { wordsFor } from '../../reading/vocabulary.ts';
import { DENIES_ELSEWHERE } from './asserted.ts';

/** "effect": nothing came of an action; "message": no answer in words; "other": anything else. */
export type Denial = 'effect' | 'message' | 'other';

/** Behind a preposition stands something else: "no time of the message" misses no message. */
const FEW_WORDS =
  "(?:\\s+(?!(?:of|for|in|on|from|to|with|by|der|des|für|von|im|de|du|des|del|para)\\s)[\\p{L}\\p{N}'-]+){0,3}?\\s+";

const NOTHING_DONE = matcherOf(
  [
    `(?:${NOT})${FEW_WORDS}(?:effects?|reactions?|reacts?|respond(?:s|ed|ing)?|happens?|happened|(?:do|does|doing|change|trigger|open) anything)`,
    '(?:does|do|did|doing|done|changes?|changed|triggers?|triggered)(?: absolutely| simply| just)? nothing',
    'nothing(?: at all| else| visible| whatsoever)? (?:happens?|happened|changes?|changed|opens?|opened|moves?)|no (?:visible )?changes?|work at all|(?:is|gives) no result',
    'unresponsive|dead|inert|no-?op|no (?:visible|apparent) results?|(?:does not|doesn.t|did not|didn.t) (?:produce|create|generate|download) (?:a |any |the )?(?:\\p{L}+ )?files?|no (?:\\p{L}+ )?(?:file|download) (?:is|was|starts?|started|comes?|came)(?: downloaded| saved| offered)?',
    '(?:passiert|geschieht|tut sich|bewirkt|macht|tut|ändert sich)(?: \\p{L}+)? nichts|nichts (?:passiert|geschieht|ändert sich)|reagiert nicht|öffnet nichts|(?:keine|ohne) (?:wirkung|reaktion)|wirkungslos|keine (?:änderung|veränderung)',
    'ne fait rien|n.ouvre rien|rien ne (?:se passe|change|bouge)|ne se passe rien|(?:aucun|sans) effet|aucune réaction|ne (?:réagit|répond) pas|aucun changement',
    'no (?:hace|abre|pasa|ocurre|sucede|cambia) nada|nada (?:pasa|ocurre|cambia)|sin (?:efecto|respuesta)|no (?:responde|reacciona)|ning[úu]n efecto|ninguna reacci[óo]n|ning[úu]n cambio',
  ].join('|'),
);

const MESSAGE = [
  'messages?|tooltips?|explanations?|notifications?|toasts?|confirmations?|confirmed|errors?|warnings?|alerts?|feedback|hints?|validation|questions?|ask(?:s|ed|ing)?|complaints?',
  '\\p{L}*(?:meldung|nachricht|hinweis|fehler|bestätigung|bestätigt|warnung|frage|prüfung)(?:en|n)?',
  "message d'erreur|avertissements?|erreurs?|demande",
  'mensajes?|notificaci[óo]n|confirmaci[óo]n|avisos?|advertencias?|alertas?|pregunt\\p{L}*|validaci[óo]n',
].join('|');
/** Who says that a form takes what it should refuse misses its complaint. */
const ACCEPTS =
  'accept(?:s|ed)?|allow(?:s|ed)?|akzeptiert|nimmt|accepte(?:nt)?|acceptée?s?|aceptan?|aceptad[oa]s?';
/** "The user is not told that the file was saved": that it was saved, nobody has told. */
const UNTOLD_CONTENT =
  /(?:\b(?:not|never|nothing|nobody|nicht|nie|nichts|pas|rien|no|nada)|n't)\s[^.!?\n]{0,40}?(?:told|informed|notified|tells?|says?|indicates|sagt|informiert|dit|informe|dice|informa)\s(?:that|dass|que)\s[^.!?\n]*/giu;
const WHETHER = /\b(?:whether|ob|si)\s[^.!?\n]*/giu;
export const withoutUntold = (claim: string): string =>
  claim.replace(UNTOLD_CONTENT, '').replace(WHETHER, '');

/** Who is not told why has to know of what the page did say. */
const UNTOLD = [
  '(?:not|never|nobody|no one|isn.t|aren.t)(?: \\p{L}+)? (?:told|informed|notified|warned)|(?:do|does|did)(?: not|n.t) (?:tell|explain|say) (?:me|users?|anyone|people|why|which|what)|(?:no|without an?y?|without)(?: \\p{L}+)? (?:explanation|reason|hint|indication)|nothing (?:says|tells|explains|indicates)|(?:un|not )clear (?:if|whether)|(?:not|n.t) (?:know|learn|see) (?:if|whether)|acknowledg\\p{L}*',
  '(?:keine?|ohne)(?: \\p{L}+)? (?:erklärung|begründung|grund)|(?:sagt|erklärt|erfährt) nicht|nichts (?:sagt|erklärt)|(?:weiß|sieht|erfährt) nicht,? ob|unklar,? ob',
  '(?:aucune?|sans)(?: \\p{L}+)? (?:explication|raison)|rien (?:ne dit|n.explique|n.indique)|(?:sait|voit) pas si|n.est pas (?:informée?|prévenue?|avertie?)',
  '(?:ninguna?|sin)(?: \\p{L}+)? (?:explicación|motivo|indicación)|no (?:se )?sabe si|no (?:se )?(?:avisa|informa|explica)',
].join('|');
const NO_MESSAGE = matcherOf(
  `${UNTOLD}|(?:${NOT}|${ABSENT})${FEW_WORDS}(?:${MESSAGE})|(?:${MESSAGE})(?: \\p{L}+){0,3} (?:${ABSENT})|${ACCEPTS}`,
);

/** The app lacks something to use, which no effect of an action makes good. */
const NO_WAY = matcherOf(
  '(?:not|nicht|pas|no se) (?:offered|angeboten|proposée?s?|ofrecen?)|(?:cannot|can.t|nicht|pas|no)[^.!?\\n]{0,30} (?:several|multiple|more than one|mehrere|plusieurs|vari[oa]s)|no (?:\\p{L}+ )?(?:way|possibility|button|link|option|means|field|menu|checkbox|control|switch)|(?:cannot|can.t) (?:be )?\\p{L}+ again|(?:keine?|ohne) (?:\\p{L}+ )?(?:möglichkeit|schaltfläche|knopf|link|option)|aucun (?:moyen|bouton|lien)|aucune option|(?:no hay|ninguna|sin) (?:forma|manera|opción|posibilidad)|ningún (?:botón|enlace)|rien ne permet|n.existe (?:pas de|aucun) (?:bouton|lien|moyen)|no existe (?:\\p{L}+ )?(?:botón|forma|opción)|nichts erlaubt|нет (?:кнопк\\p{L}*|возможности|способа)',
);

const STAYS = [
  wordsFor('stays'),
  wordsFor('loses'),
  'always|unchanged|empty|blank|fails?|failed|broken|immer|unverändert|leer|inchangée?s?|vides?|siempre|vac[íi][oa]s?',
].join('|');
const DENIES = matcherOf(`${NOT}|${ABSENT}|${STAYS}`);
export const STAYS_ELSEWHERE =
  /残|оста[её]тся|осталс[яь]|остались|остаются|по-прежнему|залишається|παραμένει|μένει|ακόμα|まま|仍|还是|還是|依然|여전히|그대로|עדיין|ما زال|لا يزال/u;

/** No effect of an action speaks for or against how a text is written. */
const ABOUT_WORDING =
  /alternative text|screen reader|asterisk|translat|untranslated|misspel|spelling|typo(?!graph)|übersetz|rechtschreib|tippfehler|tradui|traduct|traduc|orthograph|ortograf|перев[её]ден|翻訳|翻译|번역/iu;

const NOTHING_ELSEWHERE =
  /ничего не (?:делает|происходит|меняется)|не реагирует|(?:никакой|без) реакции|何も起こら|何も起き|反応し?(?:ない|ませ)|(?:没有|沒有|毫无|无)(?:任何)?反[应應]/iu;

/** Who has seen another result than the right one says nothing about a dead control. */
export const saysNothingCame = (sentence: string): boolean => {
  const said = sentence.replace(/"[^"\n]*"/g, '""');
  return NOTHING_DONE.test(said) || NOTHING_ELSEWHERE.test(said);
};

/** What the page says is no denial of whoever quotes it. */
export const denialOf = (claim: string): Denial | undefined => denialIn(claim.replace(/"[^"\n]*"/g, '""'));

function denialIn(claim: string): Denial | undefined {
  if (saysNothingCame(claim)) return 'effect';
  if (ABOUT_WORDING.test(claim)) return undefined;
  if (NO_WAY.test(claim)) return undefined;
  if (NO_MESSAGE.test(claim)) return 'message';
  const isDenial = [DENIES, DENIES_ELSEWHERE, STAYS_ELSEWHERE].some(pattern => pattern.test(claim));
  return isDenial ? 'other' : undefined;
}
