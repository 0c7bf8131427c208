// What a plan types may have letters for which a phone has no keys. That says nothing of the app, so there is no verdict.
import { kindOf } from '../../contracts/actionKinds.ts';
import type { ToolCall, ToolCallResult } from '../../contracts/loop.ts';
import { UntestableError } from '../../errors/untestable.ts';
import { resolveTokens } from '../../ground/textTokens.ts';
import { textOf, wordsOnly } from '../../reading/words.ts';
import type { PlanRun } from '../planRun.ts';
import { textOfStep } from './deeds.ts';

/** In the host's words. */
const LACKING = /^(?:\w*Error: )?This phone has (no keys for .*?), so nothing was typed/s;

/** Another text will do where the plan names none. */
export function demandKeys(run: PlanRun, { name, args }: ToolCall, { response }: ToolCallResult): void {
  const [, lack] = LACKING.exec(textOf(response.error)) ?? [];
  const step = run.currentStep;
  if (!lack || !step) return;
  const text = wordsOnly(resolveTokens(textOf(args.text), run.tokenValues));
  const isPlanned = wordsOnly(textOfStep(run, step)).includes(text);
  if (kindOf(name) !== 'secret' && !isPlanned) return;
  throw new UntestableError(
    `Step ${step.index} cannot be tested on this phone: it has ${lack}. Change what the plan types, take another phone, or install the app "com.mobilenext.devicekit" on this one, which types all letters.`,
  );
}
