// Steps that nobody has to do anything for, by their words. Who waits, reads or leaves a field empty has done them.
import { CONDITION } from '../../plans/stepControls.ts';
import { sentencesOf } from '../../reading/clauses.ts';
import { matcherOf } from '../../reading/negators.ts';

const beginningWith = (verbs: string): RegExp =>
  new RegExp(`^\\s*(?:please |bitte )?(?:${verbs})(?!\\p{L})`, 'iu');

const PASSIVE = beginningWith(
  [
    'wait|look|make sure|ensure|check (?:that|whether|if)|verify|confirm that|read|note|remember|observe|watch|take a|save .{0,60}memory',
    'given|assume|you (?:are|should)|be on|locate|identify|count|compare|inspect|review|memori[sz]e|scroll',
    "leave|keep|stay|remain|skip|do not|don['’]t",
    'warten?|schaue?n?|lies|lesen|merken?|notieren?|prüfen?|lassen?|bleiben?',
    'attend(?:s|re|ez)|regarde[rz]?|lis|lire|lisez|note[rz]?|laisse[rz]?|ne',
    'esper[ae]r?|mir[ae]r?|lee[r]?|anot[ae]r?|dej[ae]r?|no',
  ].join('|'),
);
const ACTS = matcherOf(
  [
    'click|press|tap|select|choose|pick|enter|type|fill|write|submit|send|add|create|delete|remove|drag|upload|follow|sign in|log in|log out',
    'klick\\p{L}*|drück\\p{L}*|wähl\\p{L}*|gib|schreib\\p{L}*|send\\p{L}*|lösch\\p{L}*|füg\\p{L}*',
    'cliqu\\p{L}*|appu\\p{L}*|choisi\\p{L}*|saisi\\p{L}*|envo\\p{L}*|ajout\\p{L}*|supprim\\p{L}*',
    'puls\\p{L}*|elig\\p{L}*|escrib\\p{L}*|enví\\p{L}*|añad\\p{L}*|elimin\\p{L}*',
  ].join('|'),
);

/** Whether its words leave no doubt that something has to be done. */
export const demandsDeed = (stepText: string): boolean => BEGINS_TO_ACT.test(stepText);
const BEGINS_TO_ACT = new RegExp(`^\\s*(?:please |bitte )?${ACTS.source}`, 'iu');

/** Between what a sentence asks for first and next. */
export const NEXT = /[,;]|\s(?:and|then|und|dann|et|puis|y|luego)\s/i;

/** What only a condition calls for may not have been called for. */
export const needsNoDeed = (stepText: string): boolean =>
  sentencesOf(stepText).every(sentence => {
    const [first = '', ...next] = sentence.split(NEXT);
    const isPassive = PASSIVE.test(first) && next.every(clause => PASSIVE.test(clause) || !ACTS.test(clause));
    return isPassive || CONDITION.test(sentence);
  });

const APP =
  'apps?|application|(?:web ?)?site|shop|store|(?:home|start|landing) ?page|browser|anwendung|startseite|accueil|inicio';
const OPENS = beginningWith(
  `(?:open|visit|load|launch|start|(?:go|navigate|browse) to|öffnen?|ouvr(?:e|ir|ez)|abr(?:e|ir)) (?:.{0,60}(?<!\\p{L}))?(?:https?:\\S+|${APP})`,
);

/** The run itself does that when it begins. */
export const onlyOpensApp = (stepText: string): boolean => OPENS.test(stepText) && !ACTS.test(stepText);
