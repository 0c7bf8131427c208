// Questions that the rules leave open. A host that has a language model may answer them.
import type { BoundaryVerdict, ExternalLoginNecessity } from '../../scope/navigationBoundary.ts';

/** Whether two hosts of one domain are the same application under test. Nothing when the judge could not tell. */
export type BoundaryJudge = (question: {
  targetOrigin: string;
  destUrl: string;
}) => Promise<BoundaryVerdict | null | undefined>;

/** Whether the task needs the outside sign-in that the agent ran into. */
export type ExternalLoginNecessityJudge = (question: {
  appOrigin: string;
  externalHost: string;
  stepText: string;
  lastAction: string;
}) => Promise<ExternalLoginNecessity | null | undefined>;
