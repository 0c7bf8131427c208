// What a plan owes to the user's own words: texts that are typed letter by letter, and checks that must not get lost.
import type { AttachmentMeta, PlanStep } from '@zorvanta/shared-types';
import type { PlanRequest } from '../contracts/explorer.ts';
import type { IAttachmentStorageService } from '../contracts/files.ts';
import type { ChatRepo } from '../contracts/services.ts';
import { messageOf } from '../errors/errorText.ts';
import { verbatimInputPinEnabled, verifyOracleFidelityEnabled } from '../ground/featureFlags.ts';
import { storedPathOf } from '../runtime/attachments.ts';
import type { RuntimeLog } from '../runtime/runtimeLog.ts';
import { type Asker, type PlanReading, readOwedChecks } from './owedChecks.ts';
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
  /** The files among it. */
  files: string[];
  /** Something could not be read, so a text that is missing here may be the user's all the same. */
  collectionFailed: boolean;
}

/** Everything that the user wrote or attached as text. A draft may pin the user's own words only. */
export async function collectUserProvenanceCorpus(runtime: UserTextsHost): Promise<UserProvenanceCorpus> {
  const { baseDeps, knownAttachments } = runtime;
  const { chatRepo, attachmentStorageService: storage } = baseDeps;
  const sources = await Promise.allSettled([
    chatRepo
      .listMessages(userSessionId(runtime), { withOutlines: false })
      .then(messages => messages.filter(({ role }) => role === 'user').map(({ text = '' }) => text)),
    ...readTextFiles(storage, knownAttachments),
  ]);
  const [written = [], ...read] = sources.map(source =>
    source.status === 'fulfilled' ? source.value.filter(text => text.trim()) : [],
  );
  return {
    corpus: [...written, ...read.flat()],
    files: read.flat(),
    collectionFailed: sources.some(({ status }) => status === 'rejected'),
  };
}

/** Each for itself: one that cannot be read takes no other along. */
export const readTextFiles = (
  storage: Pick<IAttachmentStorageService, 'read'> | undefined,
  files: readonly AttachmentMeta[],
): Promise<string[]>[] =>
  files
    .filter(({ category }) => storage && category === 'text')
    .map(async file => [(await storage!.read(storedPathOf(file))).content]);

/** In a child's own session the user's part is played by the lead agent, under whose session id the child's begins. */
function userSessionId({ sessionId, baseDeps }: UserTextsHost): string {
  const end = sessionId.lastIndexOf(':');
  return baseDeps.isChildAgent && end > 0 ? sessionId.slice(0, end) : sessionId;
}

/** `typed` is what the agent itself wrote into the app, if it did. */
export function pinVerbatimTexts(
  runtime: RuntimeLog,
  steps: PlanStep[],
  { corpus, collectionFailed }: Pick<UserProvenanceCorpus, 'corpus' | 'collectionFailed'>,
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

/** Nothing where nobody can tell. */
export async function findOwedChecks(
  runtime: RuntimeLog,
  steps: readonly PlanStep[],
  request: PlanRequest,
  asker: Asker,
): Promise<PlanReading | undefined> {
  if (!verifyOracleFidelityEnabled() || steps.length === 0) return undefined;
  try {
    const reading = await readOwedChecks(asker, steps, request);
    const { owed, faulty, forbidden } = reading;
    const details = { owed: owed.length, faulty: faulty.length, forbidden: forbidden.length };
    if ([owed, faulty, forbidden].some(steps => steps.length > 0))
      runtime.log('info', runtime.runtimeName, 'A plan does not check what it should', details);
    return reading;
  } catch (error) {
    asker.abortSignal?.throwIfAborted();
    const details = { error: messageOf(error) };
    runtime.log('warn', runtime.runtimeName, 'Nobody could tell which checks a plan lacks', details);
    return undefined;
  }
}
