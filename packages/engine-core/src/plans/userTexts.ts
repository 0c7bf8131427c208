// What a plan owes to the user's own words: texts that are typed letter by letter, and checks that must not get lost.
import type { AttachmentMeta, PlanStep } from '@zorvanta/shared-types';
import type { PlanRequest } from '../contracts/explorer.ts';
import type { IAttachmentStorageService } from '../contracts/files.ts';
import type { ChatRepo } from '../contracts/services.ts';
import type { LogLevel } from '../contracts/sink.ts';
import { messageOf } from '../errors/errorText.ts';
import { runVerifyOracleFidelityGate } from '../evidence/verifyOracleFidelity.ts';
import { verbatimInputPinEnabled, verifyOracleFidelityEnabled } from '../ground/featureFlags.ts';
import { storedPathOf } from '../runtime/attachments.ts';
import type { RuntimeLog } from '../runtime/runtimeLog.ts';
import { type Asker, readListedChecks } from './listedChecks.ts';
import { type PinArgs, pinVerbatimInputStepsWithDiagnostics } from './verbatimInputPin.ts';

export interface UserTextsHost {
  readonly sessionId: string;
  /** All files that the user attached. */
  readonly knownAttachments: readonly AttachmentMeta[];
  readonly baseDeps: {
    chatRepo: Pick<ChatRepo, 'listMessages'>;
    attachmentStorageService?: Pick<IAttachmentStorageService, 'read'>;
    isChildAgent?: boolean;
  };
}

export interface UserProvenanceCorpus {
  corpus: string[];
  /** Something could not be read, so a text that is missing here may be the user's all the same. */
  collectionFailed: boolean;
}

/** Everything that the user wrote or attached as text. A draft may pin the user's own words only. */
export async function collectUserProvenanceCorpus(runtime: UserTextsHost): Promise<UserProvenanceCorpus> {
  const { baseDeps, knownAttachments } = runtime;
  const { chatRepo, attachmentStorageService: storage } = baseDeps;
  const files = storage ? knownAttachments.filter(({ category }) => category === 'text') : [];
  const sources = await Promise.allSettled([
    chatRepo
      .listMessages(userSessionId(runtime), { withOutlines: false })
      .then(messages => messages.filter(({ role }) => role === 'user').map(({ text = '' }) => text)),
    ...files.map(async file => [(await storage!.read(storedPathOf(file))).content]),
  ]);
  return {
    corpus: sources
      .flatMap(source => (source.status === 'fulfilled' ? source.value : []))
      .filter(text => text.trim()),
    collectionFailed: sources.some(({ status }) => status === 'rejected'),
  };
}

/** In a child's own session the user's part is played by the lead agent, under whose session id the child's begins. */
function userSessionId({ sessionId, baseDeps }: UserTextsHost): string {
  const end = sessionId.lastIndexOf(':');
  return baseDeps.isChildAgent && end > 0 ? sessionId.slice(0, end) : sessionId;
}

/** `typed` is what the agent itself wrote into the app, if it did. */
export function pinVerbatimTexts(
  runtime: RuntimeLog,
  steps: PlanStep[],
  { corpus, collectionFailed }: UserProvenanceCorpus,
  typed: Pick<PinArgs, 'typedValues' | 'typedInputs'> = {},
): PlanStep[] {
  if (!verbatimInputPinEnabled()) return steps;
  const { steps: pinned, strippedPins } = pinVerbatimInputStepsWithDiagnostics({
    steps,
    userCorpus: corpus,
    ...typed,
    provenanceUncheckable: collectionFailed,
  });
  const details = {
    before: countPins(steps),
    after: countPins(pinned),
    capturedValues: typed.typedValues?.length ?? 0,
    strippedPins,
  };
  if (collectionFailed) {
    const reason = 'corpus_collection_failed';
    const message = 'verbatim_pin: provenance uncheckable, kept pins';
    runtime.log('warn', runtime.runtimeName, message, { ...details, reason });
  } else if (details.before !== details.after || strippedPins.length > 0) {
    runtime.log('info', runtime.runtimeName, 'Pinned verbatim input payloads', details);
  }
  logSources(runtime, pinned);
  return pinned;
}

const countPins = (steps: readonly PlanStep[]): number =>
  steps.filter(({ verbatimInput }) => typeof verbatimInput === 'string').length;

function logSources(runtime: RuntimeLog, steps: readonly PlanStep[]): void {
  const bindings = steps.flatMap(({ verbatimInputSource }, stepIndex) =>
    verbatimInputSource ? [{ stepIndex, ...verbatimInputSource }] : [],
  );
  if (bindings.length === 0) return;
  runtime.log('info', runtime.runtimeName, 'verbatim_pin: source-bound replay inputs', { bindings });
}

/** Checks that the user listed and the plan lacks. */
export async function addMissingUserChecks(
  runtime: RuntimeLog,
  steps: PlanStep[],
  { own, shared = [], others }: PlanRequest,
  asker: Asker,
): Promise<PlanStep[]> {
  const log = (level: LogLevel, message: string, data: object) =>
    runtime.log(level, runtime.runtimeName, message, data);
  const apply = verifyOracleFidelityEnabled();
  const reading = apply ? readListedChecks(asker, [...own, ...shared]) : undefined;
  const listed = await reading?.catch(error => {
    asker.abortSignal?.throwIfAborted();
    log('warn', 'oracle_fidelity: lists unread', { error: messageOf(error) });
    return undefined;
  });
  return runVerifyOracleFidelityGate({
    steps,
    userCorpus: own,
    sharedCorpus: shared,
    others,
    listed,
    apply,
    log,
  });
}
