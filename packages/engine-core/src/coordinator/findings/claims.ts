import type { PlanStep } from '@zorvanta/shared-types';
import type { FindingsSuggestion, FindingsVerdict, TestedArea } from '../../contracts/checkpoints.ts';

/** The findings as the model sees them. What the runtime knows better is not taken from here. */
export interface FindingsClaims {
  areas: AreaClaim[];
  verdict: Partial<FindingsVerdict>;
  suggestions: FindingsSuggestion[];
}

export interface AreaClaim extends Pick<TestedArea, 'name'> {
  status?: TestedArea['status'];
  /** Of a draft that was changed after it stood on an earlier card. */
  draft_steps?: PlanStep[];
  /** Id of the child whose work it is, when that is known for sure. */
  childId?: string;
}
