// How often reading a picture decides nothing, for each kind of surface. Past the bar, a reader trained for it would pay
// off. It is only logged.
import type { EscalationReason, Parity } from '../../contracts/grading.ts';

/**
 * This order is also the order of the surfaces in the evaluation.
 */
const SURFACES = ['canvas', 'image_or_svg', 'partial_capture'] as const;
export type Surface = (typeof SURFACES)[number];

/**
 * Reasons without an entry are left out of the metric altogether.
 */
const SURFACE_OF: Partial<Record<EscalationReason, Surface>> = {
  canvas_dominant: 'canvas',
  thin: 'image_or_svg',
  incremental: 'partial_capture',
  non_full: 'partial_capture',
};

const COUNTER_OF = {
  extractor_abstain: 'extractorAbstain',
  comparator_inconclusive: 'comparatorInconclusive',
  agree: 'agree',
  disagree: 'disagree',
} as const;
export type FineTuneOutcome =
  'extractor_abstain' | 'comparator_inconclusive' | Exclude<Parity, 'inconclusive'>;

/**
 * Indexing by the outcome ties the two together: an outcome without a counter above does not
 * compile.
 */
type Counters = Record<(typeof COUNTER_OF)[FineTuneOutcome], number>;
export type FineTuneMetric = Map<Surface, Counters>;

export const newFineTuneMetric = (): FineTuneMetric => new Map();

export function foldFineTuneOutcome(
  metric: FineTuneMetric,
  reason: EscalationReason,
  outcome: FineTuneOutcome,
): void {
  const surface = SURFACE_OF[reason];
  if (!surface) return;
  // Counters start with the first outcome of a surface, so a surface missing from the map had
  // none. The map is changed in place.
  const counters = metric.get(surface) ?? {
    extractorAbstain: 0,
    comparatorInconclusive: 0,
    agree: 0,
    disagree: 0,
  };
  counters[COUNTER_OF[outcome]] += 1;
  metric.set(surface, counters);
}

const FINETUNE_TRIGGER_BAR = { minSample: 50, maxExtractorAbstainRate: 0.2, maxInconclusiveRate: 0.4 };

/**
 * With 10 abstained, 15 inconclusive, 20 agreeing and 5 disagreeing, the total of 50 is just
 * enough. The abstain rate of 0.2 does not exceed its limit, but 25 undecided of 50 give 0.5,
 * above 0.4, so the surface triggers. Disagreement is measured among the 25 decided ones alone.
 */
function evaluateSurface(surface: Surface, counters: Counters, bar = FINETUNE_TRIGGER_BAR) {
  const { extractorAbstain, comparatorInconclusive, agree, disagree } = counters;
  const undecided = extractorAbstain + comparatorInconclusive;
  const total = undecided + agree + disagree;
  const extractorAbstainRate = rate(extractorAbstain, total);
  const inconclusiveRate = rate(undecided, total);
  const insufficientSample = total < bar.minSample;
  return {
    surface,
    total,
    ...counters,
    extractorAbstainRate,
    inconclusiveRate,
    disagreementRate: rate(disagree, agree + disagree),
    insufficientSample,
    wouldTriggerFineTune:
      !insufficientSample &&
      (extractorAbstainRate > bar.maxExtractorAbstainRate || inconclusiveRate > bar.maxInconclusiveRate),
  };
}

/**
 * Gives 0 instead of NaN, for instance when no reading was decided and disagreement has nothing to
 * be measured against.
 */
const rate = (part: number, whole: number): number => (whole === 0 ? 0 : part / whole);

export function evaluateFineTuneTrigger(metric: FineTuneMetric, bar = FINETUNE_TRIGGER_BAR) {
  const surfaces = SURFACES.flatMap(surface => {
    const counters = metric.get(surface);
    return counters ? [evaluateSurface(surface, counters, bar)] : [];
  });
  // The bar goes along with the rates so that they can be read against the limits that applied.
  return {
    bar,
    surfaces,
    anyWouldTrigger: surfaces.some(({ wouldTriggerFineTune }) => wouldTriggerFineTune),
  };
}
