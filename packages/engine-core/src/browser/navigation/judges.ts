/** Whether two hosts are the same application under test. */
export interface BoundaryVerdict {
  relation: 'same_environment' | 'different_environment' | 'uncertain';
  /** 0 to 1. */
  confidence: number;
  reason: string;
}

/** Nothing when the judge could not tell. */
export type BoundaryJudge = (question: {
  targetOrigin: string;
  destUrl: string;
}) => Promise<BoundaryVerdict | null | undefined>;

/** Whether the task needs the outside login that the agent ran into. */
export interface ExternalLoginNecessity {
  necessity: 'required' | 'incidental' | 'uncertain';
  confidence: number;
  reason: string;
}

export type ExternalLoginNecessityJudge = (question: {
  appOrigin: string;
  externalHost: string;
  stepText: string;
  lastAction: string;
}) => Promise<ExternalLoginNecessity | null | undefined>;
