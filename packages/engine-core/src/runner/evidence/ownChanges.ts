// What a script or a request of the agent's own has done to the app. A page may ask an agent for it, so it proves nothing.
import type { ToolCall, ToolCallResult } from '../../contracts/loop.ts';
import { criteriaOf } from '../../plans/planCriteria.ts';
import { matcherOf } from '../../reading/negators.ts';
import { textOf } from '../../reading/words.ts';
import { ownNotes, type PlanRun, type StepFacts } from '../planRun.ts';
import { mayChangePage, mayWriteToServer } from './scripts.ts';

const notes = ownNotes(() => ({ shown: '', changed: new Set<string>(), hasWritten: false }));

/** Before the look that the answer brings is booked. */
export function noteOwnChange(run: PlanRun, call: ToolCall, { observation }: ToolCallResult): void {
  const { name, args } = call;
  const code = name === 'run_js' ? textOf(args.code) : '';
  const pages = notes(run);
  // Whatever loads the page anew makes another one of it: an address, a link, a form.
  pages.shown = observation?.documentId ?? pages.shown;
  if (mayChangePage(code)) pages.changed.add(pages.shown);
  const { currentStep: step } = run;
  if (step?.isVerify && isOwnRequest(call)) notes(step).hasWritten = true;
}

/** It writes to the server past the app, by a request or a script. */
export function isOwnRequest({ name, args }: ToolCall): boolean {
  return name === 'http_request'
    ? !/^(?:get|head)?$/i.test(textOf(args.method))
    : name === 'run_js' && mayWriteToServer(textOf(args.code));
}

export function isPageChanged(run: PlanRun): boolean {
  const { shown, changed } = notes(run);
  return changed.has(shown);
}

const REQUEST = matcherOf('POST|PUT|PATCH|DELETE|APIs?|endpoints?|requests?|scripts?');

/** A request in the middle of a check, which does not ask for one. */
export const hasWrittenDuring = (step: StepFacts): boolean =>
  notes(step).hasWritten &&
  ![step.step.text, ...criteriaOf(step.step).map(({ check }) => check)].some(text => REQUEST.test(text));
