// A second verdict on a step, from its check as a logical form and the outline of its page. Only a contradiction that the
// page itself shows may fail the step, and nothing here ever passes one. For hosts that hand over a compiler of such forms
// (`predicateBasisCompiler`): this application has none.
import type {
  ConceptClassifier,
  Frames,
  PredicateBasisCompiler,
  PredicateBasisDecision,
  PredicateForm,
  PredicateTerm,
  TypedComparator,
  VerifyBucket,
} from '../../contracts/grading.ts';
import type { MeteringContext } from '../../contracts/metering.ts';
import type { LogLevel } from '../../contracts/sink.ts';
import { messageOf } from '../../errors/errorText.ts';
import { predicateBasisVerifyEnabled } from '../../ground/featureFlags.ts';
import { renderObservation, semanticToSpectrum } from '../screens/spectrum.ts';
import { classificationFor, deriveConcept } from './concept.ts';
import { evaluate } from './evaluate.ts';

export interface PredicateBasisVerifyArgs {
  assertion: string;
  frames: Frames;
  compile(assertion: string): ReturnType<PredicateBasisCompiler>;
  typedComparator?: TypedComparator;
  classifier?: ConceptClassifier;
  /** Whether the frames come from an outline. Counts that somebody estimated from a picture decide nothing. */
  bucketOptions: { domGrounded: boolean };
  meter?: MeteringContext;
  log?(level: LogLevel, message: string, data: object): void;
}

export interface PredicateBasisVerifyResult {
  disabled: boolean;
  called: boolean;
  calledClassifier: boolean;
  /** Null when switched off. */
  decision: PredicateBasisDecision | null;
}

export async function runPredicateBasisVerify(
  args: PredicateBasisVerifyArgs,
): Promise<PredicateBasisVerifyResult> {
  if (!predicateBasisVerifyEnabled()) {
    return { disabled: true, called: false, calledClassifier: false, decision: null };
  }
  const form = await compile(args);
  const decision =
    typeof form === 'string'
      ? undecided('not-groundable', form)
      : await decide(args, form).catch(error => {
          // A model wrote the form, and parts of it may be missing.
          args.log?.('warn', 'predicate_basis_verify_form_error', { error: messageOf(error) });
          return undecided('not-groundable', 'malformed_form');
        });
  return { disabled: false, called: true, calledClassifier: decision.via === 'semantic', decision };
}

/** The form, or why there is none. */
async function compile({
  assertion,
  compile,
  log,
}: PredicateBasisVerifyArgs): Promise<PredicateForm | string> {
  try {
    const compiled = await compile(assertion);
    if (!compiled) return 'compile_disabled';
    return 'predicate' in compiled ? compiled.predicate : compiled.reason;
  } catch (error) {
    log?.('warn', 'predicate_basis_verify_compile_error', { error: messageOf(error) });
    return 'compile_error';
  }
}

async function decide(
  { frames, typedComparator, classifier, bucketOptions, meter, log }: PredicateBasisVerifyArgs,
  form: PredicateForm,
): Promise<PredicateBasisDecision> {
  const bucket = classifyVerifyBucket(form, bucketOptions);
  if (bucket === 'not-groundable') return undecided(bucket, 'compiled_abstain');
  if (bucket === 'vision-canvas') return undecided(bucket, 'vision_abstain');

  const denotation = evaluate(form, frames, { typedComparator });
  const basis = { denotationReason: denotation.reason, denotationDetail: denotation.detail };
  if (denotation.verdict !== 'inconclusive') {
    const { verdict, reason } = denotation;
    return { band: 'verified', verdict, reason, bucket, enforce: true, via: 'deterministic', ...basis };
  }
  const concept = deriveConcept(form);
  if (!concept || !classifier) return { ...undecided(bucket, denotation.reason, 'deterministic'), ...basis };
  try {
    const judged = await classifier({ concept, observation: renderObservation(frames.after) }, meter);
    const spectrum = semanticToSpectrum(classificationFor(form, judged));
    return { ...spectrum, bucket, enforce: spectrum.band === 'verified', via: 'semantic', ...basis };
  } catch (error) {
    log?.('warn', 'predicate_basis_verify_classifier_error', { error: messageOf(error) });
    return { ...undecided(bucket, 'semantic_classifier_error', 'semantic'), ...basis };
  }
}

const undecided = (
  bucket: VerifyBucket,
  reason: string,
  via: PredicateBasisDecision['via'] = 'none',
): PredicateBasisDecision => ({ band: 'inconclusive', reason, bucket, enforce: false, via });

function classifyVerifyBucket(
  form: PredicateForm,
  { domGrounded }: PredicateBasisVerifyArgs['bucketOptions'],
): VerifyBucket {
  if (form.op === 'abstain') return 'not-groundable';
  if (form.op === 'comparison' && form.tolerance === 'semantic') return 'semantic';
  return readsCountTally(form) && !domGrounded ? 'vision-canvas' : 'dom';
}

function readsCountTally(form: PredicateForm): boolean {
  if (form.op === 'transition') return form.mode === 'count-changed';
  return form.op === 'comparison' && [form.left, form.right].some(holdsCount);
}

const holdsCount = (term: PredicateTerm): boolean =>
  term.kind === 'count-of' || (term.kind === 'arith' && [term.left, term.right].some(holdsCount));

// ---- What follows for the step

export type VerifyStepAction = 'force-fail' | 'warn' | 'none';

export function verifyStepAction({ band, verdict, enforce }: PredicateBasisDecision): VerifyStepAction {
  if (enforce && verdict === 'would_fail') return 'force-fail';
  return band === 'assessed' ? 'warn' : 'none';
}

/** A run can complete several times, and its notes say each thing once. */
export function appendPredicateBasisNote(note: string | undefined, sentence: string): string {
  const written = note?.trim() ?? '';
  return written.includes(sentence) ? written : `${written} ${sentence}`.trim();
}
