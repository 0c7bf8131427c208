// For hosts whose memory keeps a proof beside each fact. The application's own does not, and so its lead agent is never
// offered the tool that leads here.
import { newId, type ProjectMemoryItem } from '@zorvanta/shared-types';
import type { MemoryRepo, TestPlanRunRepo } from '../contracts/services.ts';
import {
  type EvidenceVerdict,
  evaluateKindEvidence,
  isMemoryWriteKind,
  type MemoryClaim,
  type MemoryWriteKind,
} from './memoryEvidence.ts';
import {
  evaluateMemoryWriteGate,
  type MemoryWritebackState,
  type MemoryWriteParams,
  type MemoryWriteRefusal,
} from './memoryWriteGate.ts';

/**
 * One request to save a fact. The claim's fields come from MemoryClaim, but its text arrives here
 * as raw `text` and is trimmed before it is judged as `factText`. Kind, text and run id may be
 * missing, which leads to a refusal and not to an exception.
 */
export interface VerifiedMemoryWrite extends Omit<MemoryClaim, 'factText'> {
  projectId: string | undefined;
  sessionId: string;
  /** Whether the session may write facts at all. */
  enabled: boolean;
  /** As the model gave it. */
  kind: string | undefined;
  text: string | undefined;
  runId: string | undefined;
  params?: MemoryWriteParams;
  /**
   * The clock and the id maker can be replaced, for fixed values; otherwise Date.now and newId are
   * used.
   */
  now?: () => number;
  makeId?: () => string;
}

export interface MemoryWriteRepos {
  memoryRepo: Pick<MemoryRepo, 'list' | 'upsertVerified'>;
  testPlanV2RunRepo: Pick<TestPlanRunRepo, 'get'>;
}

/** Stored beside the fact, so that somebody can check it later. */
export interface MemoryGateEvidence extends Omit<Extract<EvidenceVerdict, { ok: true }>, 'ok'> {
  kind: MemoryWriteKind;
  runId: string;
  criterion?: string;
  verifiedAt: number;
}

/**
 * The first two are decided in runVerifiedMemoryWrite, the others by the write gate.
 */
type Refusal = 'disabled' | 'no-evidence' | MemoryWriteRefusal;

/**
 * `accepted` tells the two forms apart: only a written fact carries its evidence and the stored
 * item.
 */
export type MemoryWriteOutcome = {
  /** For the model. */
  response: string;
  kind: MemoryWriteKind;
} & (
  | { accepted: true; reason: 'written'; gateEvidence: MemoryGateEvidence; item: ProjectMemoryItem }
  | { accepted: false; reason: Refusal }
);

export interface MemoryWriteDiagnostic {
  text: string;
  kind: MemoryWriteKind;
  accepted: boolean;
  reason: MemoryWriteOutcome['reason'];
  runId: string;
}

/**
 * Being a Record over every gate refusal, this stops compiling when a new reason has no answer for
 * the model.
 */
const GATE_RESPONSES: Readonly<Record<MemoryWriteRefusal, string>> = {
  'near-dup': 'Not saved — a near-duplicate fact already exists.',
  capped: 'Not saved — the per-run write cap was reached.',
  volume: 'Not saved — the per-session write volume cap was reached.',
};

/** Stores a fact that an agent has learned, if a run of the project proves it. */
export async function runVerifiedMemoryWrite(
  write: VerifiedMemoryWrite,
  { memoryRepo, testPlanV2RunRepo }: MemoryWriteRepos,
  state: MemoryWritebackState,
  emitDiag: (diagnostic: MemoryWriteDiagnostic) => void,
): Promise<MemoryWriteOutcome> {
  const { projectId, sessionId, criterion, params, now = Date.now, makeId = () => newId('mem') } = write;
  const text = write.text?.trim() ?? '';
  const runId = write.runId?.trim() ?? '';
  // A refusal has to name a valid kind too, so an unknown one is reported as 'selector-repair'. It
  // is never stored as such, because the check of `write.kind` below still refuses it.
  const kind = isMemoryWriteKind(write.kind) ? write.kind : 'selector-repair';
  // Every refusal goes through here, so that each one is also reported as a diagnostic.
  const refuse = (reason: Refusal, response: string): MemoryWriteOutcome => {
    emitDiag({ text, kind, accepted: false, reason, runId });
    return { accepted: false, reason, response, kind };
  };

  if (!write.enabled || !memoryRepo.upsertVerified) {
    return refuse('disabled', 'Verified-memory writeback is not enabled for this session.');
  }
  // Text and run id are already trimmed, so a text of blanks alone counts as missing.
  if (!projectId || !text || !runId || !isMemoryWriteKind(write.kind)) {
    return refuse(
      'no-evidence',
      'Could not save — a verified fact needs project context, non-empty text, a valid kind, and a confirming run_id.',
    );
  }
  const run = await testPlanV2RunRepo.get?.(runId);
  // The trimmed text is what gets judged, the same string that is compared and stored later.
  const verdict = evaluateKindEvidence(kind, run, projectId, { ...write, factText: text });
  if (!verdict.ok) return refuse('no-evidence', `Not saved — ${verdict.reason}.`);

  // Read before the write and raised by one after it: with two facts already written for this run,
  // the gate sees 2 and the map then holds 3.
  const writesThisRun = state.writesByRun.get(runId) ?? 0;
  const decision = evaluateMemoryWriteGate({
    candidate: text,
    existingTexts: [...(await storedTexts(memoryRepo, projectId)), ...state.writtenTextsThisSession],
    writesThisRun,
    writesThisSession: state.writesThisSession,
    params,
  });
  if (!decision.accept) return refuse(decision.reason, GATE_RESPONSES[decision.reason]);

  const savedAt = now();
  // Without `ok`, the rest of the verdict is the proof that is stored.
  const { ok, ...proof } = verdict;
  const gateEvidence: MemoryGateEvidence = {
    kind,
    runId,
    ...proof,
    ...(criterion && { criterion }),
    verifiedAt: savedAt,
  };
  const item: ProjectMemoryItem = {
    id: makeId(),
    projectId,
    text,
    source: 'agent',
    createdAt: savedAt,
    updatedAt: savedAt,
  };
  try {
    // The store gets its own shallow copy of the evidence, since the outcome returns the original
    // object.
    await memoryRepo.upsertVerified(item, { runId, sessionId, gateEvidence: { ...gateEvidence } });
  } catch (error) {
    const message = (error as Error | undefined)?.message || 'unknown error';
    return refuse('no-evidence', `Could not persist the verified fact: ${message}`);
  }
  // The caller's state changes only once the store has taken the fact, so refused or failed writes
  // use up no cap and do not count as duplicates later.
  state.writesThisSession += 1;
  state.writesByRun.set(runId, writesThisRun + 1);
  state.writtenTextsThisSession.push(text);
  emitDiag({ text, kind, accepted: true, reason: 'written', runId });
  const response = `Saved verified ${kind} fact to project memory: "${text}" (confirmed by run ${runId}).`;
  return { accepted: true, reason: 'written', response, kind, gateEvidence, item };
}

/** The texts written in this session are known anyway, so an unreadable store does not stand in the way. */
async function storedTexts(memoryRepo: Pick<MemoryRepo, 'list'>, projectId: string): Promise<string[]> {
  try {
    return (await memoryRepo.list(projectId)).map(item => item.text);
  } catch {
    return [];
  }
}
