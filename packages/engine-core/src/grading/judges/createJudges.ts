/*
 * Binds a language model to five judging functions, so that their callers hand over only a
 * question or items and, if they like, a meter. Each returned function first resolves the model
 * and then delegates to the judge of its kind. No state is kept between calls.
 */
import type { GradingJudges } from '../../contracts/grading.ts';
import type { LanguageModel } from '../../llm/modelClient.ts';
import { runBlindRead } from './blindReader.ts';
import { runConceptClassification } from './conceptClassifier.ts';
import { judgeCriterionDrift } from './criterionDriftJudge.ts';
import { runCriterionRegrade } from './criterionRegrader.ts';
import { runStateExtraction } from './stateExtractor.ts';

/** The judges of a Runner. A function is asked on every use: the user may choose another model between two runs. */
export function createJudges(
  model: LanguageModel | (() => LanguageModel | Promise<LanguageModel>),
): Required<Omit<GradingJudges, 'predicateBasisCompiler'>> {
  // Resolves the model within each call and not once at creation. A call that is already running
  // keeps the model it began with, and a plain model takes the same path as a function.
  const current = async () => (typeof model === 'function' ? model() : model);
  return {
    driftJudge: async (items, meter) => judgeCriterionDrift(await current(), items, meter),
    blindReader: async (question, meter) => runBlindRead(await current(), question, meter),
    criterionRegrader: async (question, meter) => runCriterionRegrade(await current(), question, meter),
    stateExtractor: async (question, meter) => runStateExtraction(await current(), question, meter),
    conceptClassifier: async (question, meter) => runConceptClassification(await current(), question, meter),
  };
}
