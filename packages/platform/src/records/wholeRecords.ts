// A record that an older version, a web service or a half-finished import has left with a missing field must not bring
// down every screen that lists it. Whatever is read from a store gets here the fields that everyone relies on.
import { withOwnChecks } from '@zorvanta/engine-core';
import {
  type ActionEventDigest,
  type AppMap,
  type AppMapDelta,
  type AppMapEntity,
  type AppMapEntityState,
  type AppMapFlow,
  type AppMapSurface,
  type AreaCoverage,
  type BatchRunRecord,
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
  type JournalFindings,
  LAYOUT_PRESETS,
  type LabelRecord,
  MESSAGE_ROLES,
  type MobileConfig,
  PLAN_STEP_TYPES,
  type PlanCriterion,
  type PlanStep,
  type ProjectFileRecord,
  type ProjectMemoryItem,
  type ProjectRecord,
  RUN_STATUSES,
  type SmartAction,
  STEP_STATUSES,
  type TestPlanRecord,
  type TestPlanV2Run,
  type TestPlanV2StepResult,
  withInputNamed,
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
const maybeNumber = either(Number.isFinite);
const oneOf = <Value>(known: readonly Value[], otherwise: NoInfer<Value>) =>
  either(value => known.includes(value as Value), otherwise);
/** The furthest moments that a date can name. */
const isTime = (value: unknown) => typeof value === 'number' && Math.abs(value) <= 8.64e15;
/** Where a web service writes moments as texts, an older pass would look newer than the failure after it. */
const moment =
  (otherwise?: number): Mend =>
  value => {
    const read = typeof value === 'string' && /^\d{4}-\d\d-/.test(value) ? Date.parse(value) : value;
    return isTime(read) ? read : otherwise;
  };
const time = moment(0);
const maybeTime = moment();

/** Those that say nothing are left out. */
const texts: Mend = value => {
  const items = Array.isArray(value) ? value : [];
  return items === value && items.every(isText) ? value : items.filter(isText);
};

const maybe =
  (mend: Mend): Mend =>
  value =>
    value === undefined || value === null ? undefined : mend(value);

/** Every field of a record, so that a new one cannot be forgotten. */
type Mends<Stored> = Record<keyof Stored, Mend>;

const untouched: Mend = value => value;
/** The fields that nobody stumbles over, whatever they hold. */
const asIs = <Name extends string>(...names: Name[]) => eachAs(untouched, names);

/** What a newer version calls otherwise stays, as a word that nobody here knows. */
const maybeTexts = <Name extends string>(...names: Name[]) => eachAs(maybeText, names);
const maybeNumbers = <Name extends string>(...names: Name[]) => eachAs(maybeNumber, names);
const eachAs = <Name extends string>(mend: Mend, names: Name[]) =>
  Object.fromEntries(names.map(name => [name, mend])) as Record<Name, Mend>;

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

const grounding = maybe(fields({ ...maybeTexts('value', 'evidence', 'envKey'), greens: maybeNumber }));

/** Older versions kept a number as the model had written it. */
const exactValue: Mend = value => maybeText(Number.isFinite(value) ? String(value) : value);

const check = fields<PlanCriterion>({
  ...asIs('strict', 'basis'),
  ...maybeTexts('factKind', 'matchType'),
  grounding,
  check: text('This check is damaged. Write it again.'),
  expectedValue: exactValue,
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

const stepFields = fields<PlanStep>({
  ...maybeTexts('authRole', 'credentialRole'),
  verbatimInputSource: maybeRecord,
  authCheck: maybe(fields(maybeTexts('kind', 'pattern', 'text'))),
  // What a newer version calls otherwise might be a check, and nothing may pass because nobody has looked.
  type: value => (!value || PLAN_STEP_TYPES.includes(value as never) ? value || 'action' : 'verify'),
  // A step or a check that vanished in silence would let a run pass without it.
  text: text('This step is damaged. Write it again.'),
  verbatimInput: maybeText,
  criteria: maybe(listOf(withItsValue)),
  fileAssets: maybe(recordsOf<FileAsset>({ r2Url: maybeText, storedPath: text(), originalName: text() })),
});

const step: Mend = value => withInputNamed(stepFields(value) as PlanStep);

/** Older versions left checks at steps that do something, where no screen shows them and no run looks at them. */
const steps: Mend = value => {
  const whole = listOf(step)(value) as PlanStep[];
  const checked = whole.flatMap(withOwnChecks);
  return checked.length === whole.length ? whole : checked;
};

const message: Mends<ChatMessage> = {
  ...asIs('hasScreenshot', 'childAgent', 'passwords'),
  ...maybeTexts('screenshotUrl', 'a11ySnapshotText', 'a11ySnapshotKind', 'runId', 'traceId'),
  sessionId: text(),
  stepIndex: maybeNumber,
  id: text(),
  role: oneOf(MESSAGE_ROLES, 'model'),
  text: maybeText,
  timestamp: time,
  actionName: maybeText,
  actionArgs: maybeRecord,
  url: maybeText,
  attachments: maybe(
    recordsOf<ChatAttachment>({ ...asIs('id', 'sizeBytes'), mimeType: text(), originalName: text() }),
  ),
};

const stepResult: Mends<TestPlanV2StepResult> = {
  ...asIs('synthesized', 'reached'),
  evidence: maybeRecord,
  stepIndex: either(Number.isInteger, 0),
  status: oneOf(STEP_STATUSES, 'skipped'),
  note: maybeText,
  step: maybe(step),
  criteriaResults: maybe(
    recordsOf<CriterionResult>({
      ...asIs('strict', 'unauthored', 'healed'),
      criterionIndex: maybeNumber,
      driftVerdict: maybeText,
      observedShape: maybeRecord,
      groundingObservation: grounding,
      healProposal: maybe(fields(maybeTexts('fromValue', 'toValue', 'evidence', 'envKey'))),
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
  status: maybeText,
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
  ...asIs('id'),
  ...maybeTexts(
    'origin',
    'place',
    'layout',
    'ranBy',
    'terminationReason',
    'batchRunId',
    'retryOfSessionId',
    'supersededByRunId',
  ),
  batchSeq: maybeNumber,
  testPlanId: text(),
  projectId: text(),
  sessionId: text(),
  ...madeAndChanged,
  endedAt: maybeTime,
  status: oneOf(RUN_STATUSES, 'error'),
  stepResults: maybe(recordsOf(stepResult)),
  dismissedCauses: maybe(recordsOf({ issueId: text(), title: text(), expected: text() })),
  summary: maybeText,
  errorMessage: maybeText,
  videoUrl: maybeText,
  // Which chat they stand in, the run tells.
  messages: maybe(recordsOf({ ...message, sessionId: untouched })),
});

/** A newer version may have given the run an end that has no name here. */
const withReason: Mend = value => {
  const whole = run(value) as TestPlanV2Run;
  const { status } = value as { status?: unknown };
  if (whole.status === status || whole.errorMessage) return whole;
  const end = status === undefined ? 'Its record does not say so' : `"${String(status)}"`;
  return { ...whole, errorMessage: `This version does not know how the run ended: ${end}.` };
};

const item = { id: text(), name: text() };

const mobileConfig = maybe(
  fields<MobileConfig>({
    ...maybeTexts('platform', 'deviceMode', 'avdName', 'deviceId', 'simulatorUdid', 'simulatorName'),
    ...maybeTexts('deviceUdid', 'apkPath', 'appPath', 'appIdentifier', 'mobileAgentMode', 'emptiedAppInUse'),
    shouldReinstallApp: untouched,
    appLoadWaitSeconds: maybeNumber,
  }),
);

/** By the name of the store. */
const MENDS: Partial<Record<string, Mend>> = {
  projects: fields<ProjectRecord>({
    ...asIs('id', 'persistBrowserProfile', 'orgShared', 'isOwner'),
    ...maybeTexts('targetType', 'sharedVia'),
    ...madeAndChanged,
    name: text('Unnamed project'),
    defaultUrl: either(isText, null),
    mobileConfig,
    extensionPath: maybeText,
  }),
  testPlansV2: fields<TestPlanRecord>({
    ...asIs('id', 'projectId', 'teamAccess'),
    ...maybeTexts('authMode', 'sourceSessionId', 'chatSessionId', 'lastEditedBy', 'lastEditedByName'),
    ...madeAndChanged,
    title: text('Unnamed plan'),
    steps,
    config: maybe(fields({ ...maybeTexts('initialUrl', 'platform', 'layoutPreset'), mobileConfig })),
    labels: maybe(texts),
    sortIndices: maybeRecord,
  }),
  testPlanV2Runs: withReason,
  issues: fields<IssueRecord>({
    ...asIs('id', 'projectId', 'hasScreenshot'),
    ...maybeTexts('screenshotUrl', 'detectedInRunId', 'relatedTestPlanId'),
    relatedStepIndex: maybeNumber,
    detectedInSessionId: text(),
    confidence: either(Number.isFinite, 0),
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
        ...asIs('isUnweighed'),
        ...maybeTexts('account'),
        used: maybe(listOf(text())),
        layout: maybe(oneOf(LAYOUT_PRESETS, 'big_laptop')),
        measuredElapsed: maybe(fields(maybeNumbers('stepIndex', 'stepMs', 'runMs'))),
        retry: maybe(
          fields({
            attemptTimestamps: listOf(time),
            attemptDigests: listOf(recordsOf(issueAction)),
            ...maybeTexts('notRetriedReason', 'originalCategory'),
          }),
        ),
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
    ...asIs('id', 'projectId'),
    ...maybeTexts('source', 'category'),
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
    ...asIs('credentialLeaseId', 'toldToEngine'),
    ...madeAndChanged,
    title: text(),
    config: fields({}),
  }),
  chatMessages: fields(message),
  appMap: fields<AppMapRecord>({
    ...asIs('id', 'projectId', 'createdAt', 'updatedAt'),
    data: fields<AppMap>({
      surfaces: recordsOf<Omit<AppMapSurface, 'auth_required' | 'interaction_model'>>({
        ...item,
        kind: text(),
        ...maybeTexts('url', 'parent', 'description', 'business_purpose', 'lastSeenInSession'),
        entities: maybe(texts),
      }),
      entities: recordsOf<AppMapEntity>({
        ...item,
        ...{ key_attributes: maybe(texts), traits: maybe(texts), lastSeenInSession: maybeText },
        service_endpoints: maybe(recordsOf(eachAs(text(), ['name', 'method', 'url', 'sets_state']))),
        states: recordsOf<Pick<AppMapEntityState, 'name'>>({ name: text() }),
      }),
      flows: recordsOf<Pick<AppMapFlow, 'id' | 'name' | 'surfaces'>>({ ...item, surfaces: texts }),
    }),
  }),
  journal: fields<JournalEntry>({
    ...asIs('id', 'projectId', 'entityStatesReached', 'skipped', 'isTask'),
    sessionId: text(),
    turnIndex: either(Number.isFinite, 0),
    goal: text(),
    lane: text(),
    timestamp: maybeTime,
    createdAt: maybeTime,
    coverage: recordsOf<AreaCoverage>({ area: text(), tested: texts, notTested: maybe(texts) }),
    appMapDelta: fields<AppMapDelta>(
      maybeNumbers('surfacesAdded', 'entitiesAdded', 'flowsAdded', 'statesUpdated'),
    ),
    proposals: texts,
    findings: maybe(
      fields<JournalFindings>({
        summary: text(),
        ...maybeTexts('verdict', 'rationale'),
        ...{ scenarios: texts, areas: texts },
        issues: recordsOf({ title: text(), severity: oneOf(ISSUE_SEVERITIES, 'medium') }),
        steps: maybe(
          recordsOf({ type: text(), text: text(), area: maybeText, criteria: maybe(listOf(check)) }),
        ),
      }),
    ),
    smartActions: maybe(
      recordsOf<SmartAction>({
        ...eachAs(text(), ['label', 'why', 'prompt', 'entryId', 'kind']),
        issue: maybeText,
      }),
    ),
  }),
  batchRuns: fields<BatchRunRecord>({
    ...asIs('id', 'projectId'),
    ...madeAndChanged,
    endedAt: maybeTime,
    ...{ status: text(), mode: text(), planCount: maybeNumber },
  }),
  batchPlans: fields({ title: text('Unnamed plan'), labelIds: maybe(texts) }),
  projectFiles: fields<ProjectFileRecord>({
    ...eachAs(text(), ['id', 'mimeType', 'r2Key', 'r2Url']),
    name: text('Unnamed file'),
    ...eachAs(either(Number.isFinite, 0), ['sizeBytes', 'version']),
    updatedAt: time,
  }),
  sharedAccounts: fields({ name: text(), login: maybeText, slot: either(Number.isFinite, 0) }),
  serviceKeys: fields({ name: text(), createdAt: time, lastUsedAt: maybeTime }),
  projectActivity: fields({
    ...eachAs(text(), ['id', 'action', 'entityType', 'entityId']),
    entityName: maybeText,
    createdAt: time,
    actor: fields(maybeTexts('name', 'email')),
    summary: maybe(fields(maybeTexts('testPlanId'))),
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
  'batch-runs': 'batchRuns',
};

/** The record with every field that its readers rely on. The very same one when it has them. */
export function wholeRecord<T>(name: string, record: T): T {
  const mend = MENDS[OTHER_NAMES[name] ?? name];
  return mend && isRecord(record) ? (mend(record) as T) : record;
}

/** Nothing can be done with a record that has none. */
export const hasId = (item: unknown): boolean => isRecord(item) && typeof item.id === 'string';

/** For what is no list at all, too. */
export const wholeList = <T>(name: string, items: unknown): T[] =>
  (Array.isArray(items) ? items : []).filter(hasId).map(item => wholeRecord(name, item));
