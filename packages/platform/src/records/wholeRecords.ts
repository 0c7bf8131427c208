// A record that an older version, a web service or a half-finished import has left with a missing field must not bring
// down every screen that lists it. Whatever is read from a store gets here the fields that everyone relies on.
import {
  type ActionEventDigest,
  type AppMap,
  type AppMapEntity,
  type AppMapEntityState,
  type AppMapFlow,
  type AppMapSurface,
  type ChatAttachment,
  type ChatMessage,
  type ChatSession,
  type CredentialRecord,
  type CriterionResult,
  type FileAsset,
  ISSUE_CATEGORIES,
  ISSUE_SEVERITIES,
  ISSUE_STATUSES,
  type IssueEvidence,
  type IssueEvidenceAction,
  type IssueRecord,
  isRecord,
  type JournalEntry,
  type LabelRecord,
  MESSAGE_ROLES,
  PLAN_STEP_TYPES,
  type PlanCriterion,
  type PlanStep,
  type ProjectMemoryItem,
  type ProjectRecord,
  RUN_STATUSES,
  STEP_STATUSES,
  type TestPlanRecord,
  type TestPlanV2Run,
  type TestPlanV2StepResult,
} from '@zorvanta/shared-types';
import type { AppMapRecord } from './entityRepositories.ts';

/** Gives back the very same value when nothing is wrong with it. */
type Mend = (value: unknown) => unknown;

const either =
  (fits: (value: unknown) => boolean, otherwise?: unknown): Mend =>
  value =>
    fits(value) ? value : otherwise;

const isText = (value: unknown) => typeof value === 'string';
const text = (otherwise = '') => either(isText, otherwise);
const maybeText = either(isText);
const maybeRecord = either(isRecord);
const oneOf = <Value>(known: readonly Value[], otherwise: NoInfer<Value>) =>
  either(value => known.includes(value as Value), otherwise);
/** The furthest moments that a date can name. */
const isTime = (value: unknown) => typeof value === 'number' && Math.abs(value) <= 8.64e15;
const time = either(isTime, 0);
const maybeTime = either(isTime);

const maybe =
  (mend: Mend): Mend =>
  value =>
    value === undefined || value === null ? undefined : mend(value);

/** Every field of a record, so that a new one cannot be forgotten. */
type Mends<Stored> = Record<keyof Stored, Mend>;

const untouched: Mend = value => value;
/** The fields that nobody stumbles over, whatever they hold. */
const asIs = <Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map(name => [name, untouched])) as Record<Name, Mend>;

function fields<Stored>(mends: Mends<Stored>): Mend {
  const entries = Object.entries<Mend>(mends).filter(([, mend]) => mend !== untouched);
  return value => {
    const record = isRecord(value) ? value : {};
    const changes = entries.flatMap(([name, mend]) => {
      const whole = mend(record[name]);
      return whole === record[name] ? [] : [[name, whole]];
    });
    return changes.length === 0 ? record : { ...record, ...Object.fromEntries(changes) };
  };
}

/** Every item keeps its place: results name the steps and checks of a plan by theirs. */
const listOf =
  (mend: Mend): Mend =>
  value => {
    if (!Array.isArray(value)) return [];
    const whole = value.map(mend);
    return whole.every((item, place) => item === value[place]) ? value : whole;
  };

/** Items that say nothing at all are left out. */
const recordsOf = <Stored>(mends: Mends<Stored>): Mend => {
  const mend = listOf(fields(mends));
  return value => mend(Array.isArray(value) && !value.every(isRecord) ? value.filter(isRecord) : value);
};

const madeAndChanged = { createdAt: time, updatedAt: time };

const check = fields<PlanCriterion>({
  ...asIs('strict', 'factKind', 'grounding', 'matchType', 'basis'),
  check: text('This check is damaged. Write it again.'),
  expectedValue: maybeText,
});

/** Older editors left an exact value among the words when it had a line of its own, and no run ever compared it. */
const withItsValue: Mend = value => {
  const criterion = check(value) as { check: string; expectedValue?: string };
  const lines = criterion.check.split('\n');
  const [, exact] = /^\s*→\s*(\S.*)$/.exec(lines.at(-1)!) ?? [];
  const words = lines.slice(0, -1).join('\n').trim();
  return exact && words && !criterion.expectedValue
    ? { ...criterion, check: words, expectedValue: exact.trim() }
    : criterion;
};

const step = fields<PlanStep>({
  ...asIs('verbatimInputSource', 'authRole', 'authCheck', 'credentialRole'),
  // What a newer version calls otherwise might be a check, and nothing may pass because nobody has looked.
  type: value => (!value || PLAN_STEP_TYPES.includes(value as never) ? value || 'action' : 'verify'),
  // A step or a check that vanished in silence would let a run pass without it.
  text: text('This step is damaged. Write it again.'),
  verbatimInput: maybeText,
  criteria: maybe(listOf(withItsValue)),
  fileAssets: maybe(recordsOf<FileAsset>({ ...asIs('r2Url'), storedPath: text(), originalName: text() })),
});

const message: Mends<ChatMessage> = {
  ...asIs('sessionId', 'stepIndex', 'hasScreenshot', 'screenshotUrl', 'a11ySnapshotText', 'a11ySnapshotKind'),
  ...asIs('runId', 'childAgent', 'traceId'),
  id: text(),
  role: oneOf(MESSAGE_ROLES, 'model'),
  text: maybeText,
  timestamp: time,
  actionName: maybeText,
  actionArgs: maybeRecord,
  url: maybeText,
  attachments: maybe(
    recordsOf<ChatAttachment>({ ...asIs('id', 'mimeType', 'sizeBytes'), originalName: text() }),
  ),
};

const stepResult: Mends<TestPlanV2StepResult> = {
  ...asIs('evidence', 'synthesized', 'reached'),
  stepIndex: either(Number.isInteger, 0),
  status: oneOf(STEP_STATUSES, 'skipped'),
  note: maybeText,
  step: maybe(step),
  criteriaResults: maybe(
    recordsOf<CriterionResult>({
      ...asIs('strict', 'observedShape', 'criterionIndex', 'unauthored', 'groundingObservation'),
      ...asIs('driftVerdict', 'healed', 'healProposal'),
      check: text(),
      passed: either(value => value === true, false),
      note: maybeText,
      observed: maybeText,
    }),
  ),
};

const eventTexts = (...names: string[]) =>
  maybe(recordsOf(Object.fromEntries(names.map(name => [name, text()]))));

const issueAction: Mends<IssueEvidenceAction> = {
  ...asIs('status'),
  timestamp: time,
  toolName: text(),
  intent: maybeText,
  url: maybeText,
  error: maybeText,
  events: maybe(
    fields<ActionEventDigest>({
      consoleErrors: eventTexts('text'),
      pageErrors: eventTexts('name', 'message'),
      recentWrites: eventTexts('method', 'url'),
      failedRequests: eventTexts('method', 'url', 'error'),
    }),
  ),
};

const run = fields<TestPlanV2Run>({
  ...asIs('id', 'testPlanId', 'projectId', 'sessionId', 'origin', 'ranBy', 'terminationReason'),
  ...asIs('batchRunId', 'batchSeq', 'retryOfSessionId', 'supersededByRunId'),
  ...madeAndChanged,
  endedAt: maybeTime,
  status: oneOf(RUN_STATUSES, 'error'),
  stepResults: maybe(recordsOf(stepResult)),
  summary: maybeText,
  errorMessage: maybeText,
  videoUrl: maybeText,
  messages: maybe(recordsOf(message)),
});

/** A newer version may have given the run an end that has no name here. */
const withReason: Mend = value => {
  const whole = run(value) as TestPlanV2Run;
  const { status } = value as { status?: unknown };
  if (whole.status === status || whole.errorMessage) return whole;
  return { ...whole, errorMessage: `This version does not know how the run ended: "${String(status)}".` };
};

const item = { id: text(), name: text() };

/** By the name of the store. */
const MENDS: Partial<Record<string, Mend>> = {
  projects: fields<ProjectRecord>({
    ...asIs('id', 'targetType', 'persistBrowserProfile', 'orgShared', 'isOwner', 'sharedVia'),
    ...madeAndChanged,
    name: text('Unnamed project'),
    defaultUrl: either(isText, null),
    mobileConfig: maybeRecord,
    extensionPath: maybeText,
  }),
  testPlansV2: fields<TestPlanRecord>({
    ...asIs('id', 'projectId', 'authMode', 'sourceSessionId', 'chatSessionId', 'teamAccess'),
    ...asIs('lastEditedBy', 'lastEditedByName'),
    ...madeAndChanged,
    title: text('Unnamed plan'),
    steps: listOf(step),
    config: maybeRecord,
    labels: maybe(listOf(text())),
    sortIndices: maybeRecord,
  }),
  testPlanV2Runs: withReason,
  issues: fields<IssueRecord>({
    ...asIs('id', 'projectId', 'confidence', 'hasScreenshot', 'screenshotUrl', 'detectedInSessionId'),
    ...asIs('detectedInRunId', 'relatedTestPlanId', 'relatedStepIndex'),
    ...madeAndChanged,
    detectedAt: time,
    resolvedAt: maybeTime,
    dismissedAt: maybeTime,
    title: text('Unnamed issue'),
    description: text(),
    // Where the user finds it, and can delete it.
    status: oneOf(ISSUE_STATUSES, 'confirmed'),
    severity: oneOf(ISSUE_SEVERITIES, 'medium'),
    category: oneOf(ISSUE_CATEGORIES, 'logical'),
    reproSteps: listOf(text()),
    url: text(),
    evidence: maybe(
      fields<IssueEvidence>({
        ...asIs('retry', 'measuredElapsed', 'isUnweighed'),
        capturedAt: time,
        actions: recordsOf(issueAction),
      }),
    ),
  }),
  labels: fields<LabelRecord>({
    ...asIs('id', 'projectId'),
    ...madeAndChanged,
    name: text('Unnamed label'),
    color: either(value => isText(value) && /^#[\da-f]{6}$/i.test(value as string), '#888888'),
  }),
  projectMemoryItems: fields<ProjectMemoryItem>({
    ...asIs('id', 'projectId', 'source', 'category'),
    ...madeAndChanged,
    text: text(),
  }),
  credentials: fields<CredentialRecord>({
    ...asIs('id', 'projectId', 'secret', 'pooled'),
    ...madeAndChanged,
    name: text(),
    login: maybeText,
  }),
  chatSessions: fields<ChatSession>({
    ...asIs('id', 'projectId', 'kind', 'isArchived', 'status', 'activeRunId', 'testPlanId'),
    ...asIs('conversationTrace', 'contextSummary', 'summarizedUpToMessageId', 'lastTokenCount'),
    ...asIs('pauseState', 'unfinishedWork', 'routingContext', 'turnIntent', 'engineSessionId'),
    ...asIs('credentialLeaseId'),
    ...madeAndChanged,
    title: text(),
    config: fields({}),
  }),
  chatMessages: fields(message),
  appMap: fields<AppMapRecord>({
    ...asIs('id', 'projectId', 'createdAt', 'updatedAt'),
    data: fields<AppMap>({
      surfaces: recordsOf<Pick<AppMapSurface, 'id' | 'name'>>(item),
      entities: recordsOf<Pick<AppMapEntity, 'id' | 'name' | 'states'>>({
        ...item,
        states: recordsOf<Pick<AppMapEntityState, 'name'>>({ name: text() }),
      }),
      flows: recordsOf<Pick<AppMapFlow, 'id' | 'name' | 'surfaces'>>({ ...item, surfaces: listOf(text()) }),
    }),
  }),
  journal: fields<Pick<JournalEntry, 'goal' | 'coverage' | 'proposals' | 'timestamp'>>({
    goal: text(),
    timestamp: maybeTime,
    coverage: recordsOf({}),
    proposals: listOf(text()),
  }),
};

/** What the web service and the copies of its records call them. */
const OTHER_NAMES: Partial<Record<string, string>> = {
  testPlans: 'testPlansV2',
  'test-plans': 'testPlansV2',
  testPlanRuns: 'testPlanV2Runs',
  'test-plan-runs': 'testPlanV2Runs',
  memory: 'projectMemoryItems',
  'app-map': 'appMap',
};

/** The record with every field that its readers rely on. The very same one when it has them. */
export function wholeRecord<T>(name: string, record: T): T {
  const mend = MENDS[OTHER_NAMES[name] ?? name];
  return mend && isRecord(record) ? (mend(record) as T) : record;
}
