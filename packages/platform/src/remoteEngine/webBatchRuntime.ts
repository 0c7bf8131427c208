import { type MessageAddedEvent, within } from '@zorvanta/engine-core';
import type { BatchRunResult } from '@zorvanta/engine-core/batch';
import {
  type BatchRunRecord,
  type ChatSession,
  isProjectRunInProgressError,
  resolveCredentialRoleScope,
  type TestPlanRecord,
  type TestPlanV2Run,
} from '@zorvanta/shared-types';
import { pageSettings } from '../bridge/pageSettings.ts';
import { askWebService, type RequestError } from '../bridge/webClient.ts';
import { demandCredentials } from './credentialCheck.ts';
import { type EngineAddress, refusalText } from './engineClient.ts';
import type { EngineSession } from './engineSession.ts';
import type { TurnEnd } from './remoteTurns.ts';
import { hasRunEnded, RunCompletion, TIDYING_MS, type WorkEnd } from './runCompletion.ts';
import { reportMessage } from './runReports.ts';
import { WebRuntimeBase } from './webRuntimeBase.ts';

export interface BatchOnEngine {
  batchRunId: string;
  mode: BatchRunRecord['mode'];
  plans: TestPlanRecord[];
  /** Each plan's chat. */
  planSessions: { id: string; testPlanId: string }[];
}

const pathOf = (batchRunId: string) => `/api/sync/entities/batch-runs/${encodeURIComponent(batchRunId)}`;

/** Several plans that an engine runs in one go. It alone knows when the next one begins. */
export class WebBatchRuntime extends WebRuntimeBase {
  protected readonly engineSessionKind = 'runner';
  readonly #tell: (type: string, payload: Record<string, unknown>) => void;
  readonly #completion: RunCompletion<BatchRunResult>;
  /** Of a session that cannot be reached and may still work. */
  #lostEngine: EngineSession | undefined;

  /** `tell` gets all that the engine says, with the chat of the plan that it says it of. */
  constructor(
    sessionId: string,
    address: EngineAddress,
    batchRunId: string,
    tell: (type: string, payload: Record<string, unknown>) => void,
  ) {
    super(sessionId, address);
    this.#tell = tell;
    const { runStallLimitMs: stallLimitMs } = pageSettings;
    this.#completion = new RunCompletion({ stallLimitMs, readEnd: () => readEnd(batchRunId) });
  }

  /** Fails, in words for the user, when it cannot begin. */
  async startBatchRun(session: ChatSession, { batchRunId, mode, plans, planSessions }: BatchOnEngine) {
    const { projectId } = session;
    await demandCredentials(projectId, plans);
    this.scopeOfRoles = poolNames => resolveCredentialRoleScope(plans, poolNames);
    await storeStart({ id: batchRunId, projectId, mode, planCount: plans.length });
    this.beginTurn();
    const engine = await this.open(session);
    const response = await engine.send('POST', '/batch-run', { plans, mode, batchRunId, planSessions });
    if (!response.ok) throw new Error(await refusalText(response, 'Failed to start batch run'));
    await this.noteTaken();
    this.#completion.noteWork();
  }

  /** The page that began it has gone away. */
  async goOn(): Promise<void> {
    await this.reconnectToExistingSession();
    if (this.isRunning) this.#completion.noteWork();
    else this.#completion.noteLoss('The window was closed before the batch began.', false);
  }

  /** Nothing when it was left before. */
  async end(): Promise<BatchRunResult | undefined> {
    const result: WorkEnd<BatchRunResult> = await this.#completion.ended;
    if (result === 'left') return undefined;
    if ('failure' in result) throw new Error(result.failure);
    if (this.engine) await within(TIDYING_MS, this.untilIdle());
    return result.end;
  }

  protected override async loseWork(error: string, engine: EngineSession | undefined): Promise<void> {
    this.#lostEngine = engine;
    this.#completion.noteLoss(error, engine !== undefined);
  }

  protected override endTurn(end: TurnEnd): Promise<void> {
    this.#completion.noteRest('Session went idle before batch:finished');
    return super.endTurn(end);
  }

  /** For good: the engine rests before others get its accounts. */
  override async cleanup(): Promise<void> {
    this.#completion.settle('left');
    if (this.isRunning) await (this.engine ?? this.#lostEngine)?.stopWork();
    await super.cleanup();
  }

  protected react(type: string, payload: Record<string, unknown>): boolean {
    this.#completion.noteWork();
    if (type === 'message:added') {
      reportMessage(payload as unknown as MessageAddedEvent, this.lease.secrets);
    }
    this.#tell(type, payload);
    if (type === 'batch:finished') {
      const { status, planResults } = payload as unknown as BatchRunResult;
      this.#completion.settle({ end: { status, planResults } });
    }
    return true;
  }
}

/** Where a team shares a project, one run or batch may use it at a time. Whatever else goes wrong stops no batch. */
async function storeStart(batch: Omit<BatchRunRecord, 'status' | 'createdAt' | 'updatedAt'>): Promise<void> {
  const now = Date.now();
  const json: BatchRunRecord = { ...batch, status: 'running', createdAt: now, updatedAt: now };
  try {
    await askWebService(pathOf(batch.id), { method: 'PUT', json });
  } catch (error) {
    const { code: reason, data: body } = error as Partial<RequestError>;
    const refusal = isProjectRunInProgressError({ reason, body });
    if (refusal) throw refusal;
  }
}

async function readEnd(batchRunId: string): Promise<BatchRunResult | undefined> {
  const { batchRun, runs = [] } = await askWebService<{ batchRun?: BatchRunRecord; runs?: TestPlanV2Run[] }>(
    pathOf(batchRunId),
  );
  if (!batchRun || batchRun.status === 'running') return undefined;
  const planResults = runs
    .filter(hasRunEnded)
    .map(({ id: runId, testPlanId, batchSeq: seq = 0, status }) => ({
      ...{ seq, testPlanId, runId },
      status: status as BatchRunResult['planResults'][number]['status'],
    }));
  return { status: batchRun.status, planResults };
}
