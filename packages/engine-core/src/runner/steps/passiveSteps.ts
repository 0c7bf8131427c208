// Steps that nobody has to do anything for, by their words. Who waits, reads or leaves a field empty has done them.
import type { PlanStep } from '@zorvanta/shared-types';
import { expectationOf } from '../../plans/planCriteria.ts';
import { CONDITION, maskQuotes } from '../../plans/stepControls.ts';
import { sentencesOf, withoutConditions } from '../../reading/clauses.ts';
import { matcherOf } from '../../reading/negators.ts';
import { unifyQuotes } from '../../reading/words.ts';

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

const ARTICLE = 'the|an?|all|no|der|die|das|eine?|keine?|es|le|la|les|une?|el|los|las';
const IS =
  'is|are|has|have|shows|contains?|ist|sind|zeigt|enthält|est|sont|contient|está|están|tiene|contiene';
const APPEARS = "appears?|erschein(?:t|en)|angezeigt|s'affiche(?:nt)?|apparaît|apparaissent|aparecen?";
/** "The total is €5", "Cart is empty". With more words and no article, it may be an order: "Open the page that shows it" */
const STATES = new RegExp(
  `^\\s*(?:(?:${ARTICLE})\\s(?:[^\\s:]+\\s){1,4}?|(?:[^\\s:]+\\s){1,2}?)(?:(?:${IS})\\s|(?:${APPEARS})(?!\\p{L}))`,
  'iu',
);

function isStatement({ type, text, authRole }: PlanStep): boolean {
  const [sentence = '', ...others] = sentencesOf(withoutConditions(maskQuotes(unifyQuotes(text))));
  const [first = '', ...next] = sentence.split(NEXT);
  const isOrder = authRole || others.length > 0 || [first, ...next].some(demandsDeed);
  return type === 'action' && !isOrder && STATES.test(first);
}

/**
 * Where a plan checks nothing else, what it says behind all that is to be done can only be what should come of it. Before that,
 * it may be what the plan takes as given.
 */
export function withStatedChecks(steps: PlanStep[]): PlanStep[] {
  if (steps.some(step => step.type === 'verify' || expectationOf(step) !== undefined)) return steps;
  const lastDeed = steps.findLastIndex(step => !isStatement(step) && !needsNoDeed(step.text));
  return steps.map((step, place) =>
    place > lastDeed && isStatement(step) ? { ...step, type: 'verify' } : step,
  );
}
