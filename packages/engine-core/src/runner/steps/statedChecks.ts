// Many people write a plan as they would tell it: what to do, and at the end how it should be then, "The total is €5".
import type { PlanStep } from '@zorvanta/shared-types';
import { expectationOf } from '../../plans/planCriteria.ts';
import { maskQuotes } from '../../plans/stepControls.ts';
import { sentencesOf, withoutConditions } from '../../reading/clauses.ts';
import { unifyQuotes } from '../../reading/words.ts';
import { demandsDeed, NEXT, needsNoDeed } from './passiveSteps.ts';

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
