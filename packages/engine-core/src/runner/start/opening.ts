import type { IssueRecord, ProjectMemoryItem } from '@zorvanta/shared-types';
import type { AuthPrepassDecision } from '../../accounts/authPrepass.ts';
import type { ProjectProfile } from '../../contracts/browserService.ts';
import type { StartState } from '../../runtime/startState.ts';
import type { RunEnd } from '../end/endRun.ts';
import type { PlanRun } from '../planRun.ts';

/** What the agent is told to do, above all that it reads of the app. */
export const OPENING = 'Execute the test plan now.';

/** What one stage leaves to the next. */
export interface Opening {
  run: PlanRun;
  end: RunEnd;
  memoryItems: ProjectMemoryItem[];
  knownIssues: IssueRecord[];
  profile?: ProjectProfile | null;
  signIn: AuthPrepassDecision;
  firstScreen?: StartState;
}
