// The web service runs one thing at a time in a project. This is how its refusal reaches the user.
import { isRecord } from './isRecord.ts';

/** Other programs compare it literally. */
export const PROJECT_RUN_IN_PROGRESS_CODE = 'PROJECT_RUN_IN_PROGRESS';

/** The refusal as the service sends it, with the run or batch that holds the project. */
export interface ProjectRunInProgressBody {
  /** Ready to show; may be empty. */
  error?: string;
  code: typeof PROJECT_RUN_IN_PROGRESS_CODE;
  runId: string;
  kind: 'run' | 'batch';
  startedAt: string;
  startedByLabel: string;
}

export function projectRunInProgressMessage({
  kind,
  startedByLabel,
  startedAt,
}: Pick<ProjectRunInProgressBody, 'kind' | 'startedByLabel' | 'startedAt'>): string {
  const noun = kind === 'batch' ? 'batch' : 'run';
  return `This project already has a ${noun} in progress, started by ${startedByLabel} at ${localTime(startedAt)}. Only one run or batch can be active per project at a time — wait for it to finish, or stop it first.`;
}

/** The service may tell it for machines. */
function localTime(time: string): string {
  const date = new Date(time);
  return Number.isNaN(date.getTime())
    ? time
    : date.toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
}

export class ProjectRunInProgressError extends Error {
  override readonly name = 'ProjectRunInProgressError';
  readonly reason = PROJECT_RUN_IN_PROGRESS_CODE;
  readonly holderRunId: string;
  readonly holderKind: 'run' | 'batch';
  readonly startedAt: string;
  readonly startedByLabel: string;
  readonly body: ProjectRunInProgressBody;

  constructor(body: ProjectRunInProgressBody) {
    super(body.error?.trim() || projectRunInProgressMessage(body));
    this.holderRunId = body.runId;
    this.holderKind = body.kind;
    this.startedAt = body.startedAt;
    this.startedByLabel = body.startedByLabel;
    this.body = body;
  }
}

/** The typed refusal that an error stands for, whatever is left of it after its way here; else null. */
export function isProjectRunInProgressError(error: unknown): ProjectRunInProgressError | null {
  if (error instanceof ProjectRunInProgressError) return error;
  if (!isRecord(error)) return null;

  const { reason, code, body, message } = error;
  if (reason === PROJECT_RUN_IN_PROGRESS_CODE && isRefusalBody(body)) {
    return new ProjectRunInProgressError(body);
  }
  if (code !== PROJECT_RUN_IN_PROGRESS_CODE) return null;
  return new ProjectRunInProgressError({
    error: typeof message === 'string' ? message : '',
    code: PROJECT_RUN_IN_PROGRESS_CODE,
    runId: '',
    kind: 'run',
    startedAt: '',
    startedByLabel: '',
  });
}

function isRefusalBody(body: unknown): body is ProjectRunInProgressBody {
  return isRecord(body) && body.code === PROJECT_RUN_IN_PROGRESS_CODE;
}
