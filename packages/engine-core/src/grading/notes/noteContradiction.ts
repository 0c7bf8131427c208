// A passed step whose own evidence reports an error that the plan did not ask for is worth a warning at most.
import type { TestPlanV2StepResult } from '@zorvanta/shared-types';
import { ABSENT, isDeniedAt, matcherOf } from '../../reading/negation.ts';
import { textOf } from '../../reading/words.ts';

export interface NoteContradiction {
  stepIndex: number;
  /** Its position in the step's results, counted from 0. */
  criterionIndex: number;
  /** The word that tells of the error. */
  marker: string;
  snippet: string;
}

const MARKER = new RegExp(
  `${matcherOf('errors?|failed|failures?|time-?outs?|timed out|abort(?:ed|ing)?|exceptions?|went wrong').source}(?!-free)`,
  'giu',
);
/** "Errors: 0" */
const NONE_BEHIND = /^(?: (?:count|messages?))?\s?[:=]\s?(?:0|none|no)(?![\p{L}\p{N}]|[.,]\d)/iu;
const IN_ITS_PLACE = /\b(?:instead of|rather than|free of|free from|absence of)(?: [\p{L}\d-]+){0,2} ?$/iu;
/** Between two of them: "There are no errors or failed requests" denies both. */
const OR = /^["'\s,]*(?:[\p{L}-]+["'\s,]+){0,2}(?:n?or|oder|noch|ou|ni|o)\s+["']?$/iu;
const REACH = 60;

/** The first error that the text reports. */
function reportedErrorIn(text: string): { marker: string; index: number } | undefined {
  let denied: number | undefined;
  for (const { 0: marker, index } of text.matchAll(MARKER)) {
    const end = index + marker.length;
    const isNone =
      isDeniedAt(text, index, end) ||
      (denied !== undefined && OR.test(text.slice(denied, index))) ||
      NONE_BEHIND.test(text.slice(end, end + REACH)) ||
      IN_ITS_PLACE.test(text.slice(Math.max(0, index - REACH), index));
    if (!isNone) return { marker, index };
    denied = end;
  }
  return undefined;
}

/** When an error was there for a while, as in "the error disappears" or "no error before submitting". */
const FOR_A_WHILE = matcherOf(
  `${ABSENT}|no longer|any ?more|before|until|unless|after|once|when|while|if|bevor|bis|wenn|avant|quand|antes|cuando`,
);

/** "A wrong password is refused" expects an error, too. */
const REFUSED = matcherOf(
  '(?:reject|refus|forbid|prevent|block|validat)\\p{L}*|invalid|wrong|incorrect|expired|denied|unauthori[sz]ed|ungültig\\p{L}*|falsch\\p{L}*|abgelehnt|incorrecte?s?|invalides?|refusée?s?',
);

/** Whether a plan's text wants an error to be seen. "No error is shown" does not. */
const licensesError = (text: string): boolean =>
  REFUSED.test(text) ||
  reportedErrorIn(text) !== undefined ||
  (text.search(MARKER) >= 0 && FOR_A_WHILE.test(text));

const SNIPPET_REACH = 80;

function snippetAround(text: string, index: number): string {
  const [start, end] = [Math.max(0, index - SNIPPET_REACH), index + SNIPPET_REACH];
  const snippet = text.slice(start, end).replace(/\s+/g, ' ').trim();
  return `${start > 0 ? '…' : ''}${snippet}${end < text.length ? '…' : ''}`;
}

function contradictionsOf(result: TestPlanV2StepResult): NoteContradiction[] {
  const { stepIndex, status, step, criteriaResults = [] } = result;
  if (status !== 'passed' || licensesError(step?.text ?? '')) return [];
  return criteriaResults.flatMap(({ check, passed, note, groundingObservation: seen }, criterionIndex) => {
    if (!passed || licensesError(check)) return [];
    const text = [note, seen?.value, seen?.evidence].map(textOf).filter(Boolean).join(' ');
    const error = reportedErrorIn(text);
    if (!error) return [];
    return [{ stepIndex, criterionIndex, marker: error.marker, snippet: snippetAround(text, error.index) }];
  });
}

/** A sentence for people. */
export const reasonOfContradiction = ({ snippet }: NoteContradiction): string =>
  `Evidence for this step reports an error state the plan did not assert: "${snippet}". Verdict capped to warning.`;

/** Returns what it found, and with `enforce` takes the pass from each of these steps. */
export function applyNoteContradictionFloor(
  stepResults: readonly TestPlanV2StepResult[],
  { enforce }: { enforce: boolean },
): NoteContradiction[] {
  return stepResults.flatMap(result => {
    const findings = contradictionsOf(result);
    if (enforce && findings[0]) {
      result.status = 'warning';
      result.note = [reasonOfContradiction(findings[0]), result.note].filter(Boolean).join(' ');
    }
    return findings;
  });
}

/** A reported issue that speaks against a run which is said to have passed. */
export const reportedIssueCapsPassedRun = (severity: string, category: string): boolean =>
  ['high', 'medium'].includes(severity) && ['logical', 'environment'].includes(category);
