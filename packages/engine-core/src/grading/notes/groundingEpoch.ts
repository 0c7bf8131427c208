// A value that the page showed only after a later step proves nothing for the step that was passed with it.
import { clipped } from '../../reading/words.ts';

export interface GroundingEpochInput {
  stepIndex: number;
  /** Text of the check. */
  criterion: string;
  passed: boolean;
  carriedForward?: boolean;
  /** Positions among the run's page snapshots: the step's own, and the first that shows the value. */
  stepEpoch?: number;
  groundingEpoch?: number;
  /** Later steps whose pages show the value, such as "step:4". */
  epochDriftRefs: readonly string[];
}

export interface GroundingEpochDrift {
  stepIndex: number;
  criterion: string;
  groundingEpoch: number;
  stepEpoch: number;
  epochDriftRefs: string[];
}

const LONGEST_CRITERION = 200;
const MOST_REFS = 8;

export const findGroundingEpochDrifts = (inputs: readonly GroundingEpochInput[]): GroundingEpochDrift[] =>
  inputs.flatMap(input => decideGroundingEpoch(input) ?? []);

export function decideGroundingEpoch(input: GroundingEpochInput): GroundingEpochDrift | undefined {
  const { stepIndex, criterion, passed, carriedForward, stepEpoch, groundingEpoch, epochDriftRefs } = input;
  if (!passed || carriedForward || stepEpoch === undefined || groundingEpoch === undefined) return undefined;
  if (!(groundingEpoch > stepEpoch)) return undefined;
  return {
    stepIndex,
    criterion: clipped(criterion, LONGEST_CRITERION),
    groundingEpoch,
    stepEpoch,
    epochDriftRefs: epochDriftRefs.slice(0, MOST_REFS),
  };
}
