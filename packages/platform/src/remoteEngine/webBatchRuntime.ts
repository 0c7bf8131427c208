import { type MessageAddedEvent, within } from '@zorvanta/engine-core';
import type { BatchRunResult } from '@zorvanta/engine-core/batch';
import {
  type BatchRunRecord,
  type ChatSession,
  resolveCredentialRoleScope,
  type TestPlanRecord,
} from '@zorvanta/shared-types';
import { pageSettings } from '../bridge/pageSettings.ts';
import { readBatchEnd } from '../runs/readBatch.ts';
import { type EngineAddress, refusalText } from './engineClient.ts';
import { RunCompletion, TIDYING_MS } from './runCompletion.ts';
import { reportMessage } from './runReports.ts';
import { WebRuntimeBase } from './webRuntimeBase.ts';

export interface BatchOnEngine {
  batchRunId: string;
  mode: BatchRunRecord['mode'];
  plans: TestPlanRecord[];
  /** Each plan's chat. */
  planSessions: { id: string; testPlanId: string }[];
}

/** Several plans that an engine runs in one go. It alone knows when the next one begins. */
export class WebBatchRuntime extends WebRuntimeBase {
  protected readonly engineSessionKind = 'runner';
  protected override readonly completion: RunCompletion<BatchRunResult>;
  readonly #tell: (type: string, payload: Record<string, unknown>) => void;

  /** `tell` gets all that the engine says, with the chat of the plan that it says it of. */
  constructor(
    sessionId: string,
    address: EngineAddress,
    batchRunId: string,
    tell: (type: string, payload: Record<string, unknown>) => void,
  ) {
    super(sessionId, address);
    this.#tell = tell;
    this.completion = new RunCompletion({
      endEvent: 'batch:finished',
      stallLimitMs: pageSettings.runStallLimitMs,
      readEnd: () => readBatchEnd(batchRunId),
    });
  }

  /** Fails, in words for the user, when it cannot begin. */
  async startBatchRun(session: ChatSession, { batchRunId, mode, plans, planSessions }: BatchOnEngine) {
    this.scopeOfRoles = poolNames => resolveCredentialRoleScope(plans, poolNames);
    this.beginTurn();
    const response = await this.begin(session, '/batch-run', { plans, mode, batchRunId, planSessions }, true);
    if (!response) return this.completion.settle('left');
    if (!response.ok) throw new Error(await refusalText(response, 'Failed to start batch run'));
    await this.noteTaken();
    this.completion.noteWork();
  }

  /** The page that began it has gone away. */
  goOn(): Promise<void> {
    return this.goOnWithWork('batch');
  }

  /** Nobody waits for an engine that is out of reach, or has forgotten the batch: it hears of the end as soon as it can. */
  override async stop(): Promise<void> {
    await super.stop();
    this.completion.settle('left');
  }

  /** Nothing when it was left before. */
  async end(): Promise<BatchRunResult | undefined> {
    const result = await this.completion.ended;
    if (result === 'left') return undefined;
    if ('failure' in result) throw new Error(result.failure);
    if (this.engine) await within(TIDYING_MS, this.untilIdle());
    return result.end;
  }

  protected react(type: string, payload: Record<string, unknown>): boolean {
    this.completion.noteWork();
    this.completion.noteRun(type, payload);
    if (type === 'message:added') {
      reportMessage(payload as unknown as MessageAddedEvent, this.lease.secrets);
    }
    this.#tell(type, payload);
    if (type === 'batch:finished') {
      const { status, planResults } = payload as unknown as BatchRunResult;
      this.completion.settle({ end: { status, planResults } });
    }
    return true;
  }
}
