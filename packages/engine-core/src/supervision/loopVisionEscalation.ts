import type { LoopBlockMechanism } from '../contracts/guards.ts';

/** Stops that the loop detector calls without seeing the screen, and sometimes for legitimate work. */
export const ESCALATING_MECHANISMS: ReadonlySet<LoopBlockMechanism> = new Set<LoopBlockMechanism>([
  'screen_cycling',
  'structural',
  'cumulative_warn',
]);

export const isEscalatingMechanism = (mechanism: LoopBlockMechanism): boolean =>
  ESCALATING_MECHANISMS.has(mechanism);

export const LOOP_VISION_MAX_GRANTS_PER_STEP = 4;
/** More, because a judge who has to name new progress cannot be talked into going on for ever. */
export const LOOP_VISION_MAX_GRANTS_PER_STEP_DIFFERENTIAL = 12;

/** Counts the extensions that judges have granted in the current step. */
export class LoopVisionEscalation {
  #grants = 0;

  get grantsUsed(): number {
    return this.#grants;
  }

  decide(
    mechanism: LoopBlockMechanism,
    maxGrants: number = LOOP_VISION_MAX_GRANTS_PER_STEP,
  ): 'consult' | 'ceiling' {
    return isEscalatingMechanism(mechanism) && this.#grants < maxGrants ? 'consult' : 'ceiling';
  }

  recordGrant(): void {
    this.#grants++;
  }

  reset(): void {
    this.#grants = 0;
  }
}
