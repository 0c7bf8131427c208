// One record of each kind with all that it may hold, to be damaged.
import type { CriterionResult, IssueEvidenceAction, PlanStep } from '@zorvanta/shared-types';

/**
 * A fixed moment in milliseconds instead of the current time, so the records come out the same in
 * each run and can be compared as a whole.
 */
const time = 1_700_000_000_000;
/**
 * For records with both times but no `projectId`: the project itself and the entry of the
 * project's activity. Pool entries, files and service keys list their few fields by themselves.
 */
const times = { createdAt: time, updatedAt: time };
/**
 * For what belongs to the project whose id is 'p1'. The records also point at each other by id:
 * the run names 'plan' and 'batch', the issue names 'run' and 'plan', and the plan carries the
 * label 'labels'. Whoever renames an id has to follow it through the others.
 */
const own = { ...times, projectId: 'p1' };

/**
 * Used twice: with a status and a count added it is the grounding of the criterion below, and as
 * it stands it is the observation in `result`.
 */
const learned = { value: '5', evidence: 'Total 5', envKey: 'shop', observedAt: '2026', runId: 'run' };
/**
 * One step of each type, each with the optional fields that go with it. The run makes one step
 * result out of every entry, with `stepIndex` counted from 1, so these three become 1, 2 and 3.
 * Fields brought in by a spread escape TypeScript's check for unknown properties, so a misspelt
 * optional name in there would not be reported.
 */
const steps: PlanStep[] = [
  {
    ...{ type: 'setup', text: 'Sign in', credentialRole: 'ADMIN', authRole: 'login' },
    authCheck: { kind: 'textVisible', text: 'Hello' },
  },
  {
    ...{ type: 'action', text: 'Upload a lamp', verbatimInput: 'lamp' },
    verbatimInputSource: { sourceActionId: 'a', inputRole: 'other' },
    fileAssets: [{ storedPath: 'a/lamp.png', originalName: 'lamp.png', r2Url: 'https://files.test/lamp' }],
  },
  {
    ...{ type: 'verify', text: 'Total' },
    criteria: [
      {
        ...{ check: 'Total is 5', strict: true, expectedValue: '5', factKind: 'value', matchType: 'literal' },
        grounding: { ...learned, status: 'candidate', greens: 1 },
      },
    ],
  },
];
/**
 * Tells one story with the criterion of the verifying step: 5 was expected, 6 was observed, and
 * the proposal leads from '5' to '6'. `criterionIndex` 0 is that step's single criterion. The same
 * object hangs in all three step results of the run, so a test that damages a record has to copy
 * it deeply first, or the change shows up in the others too.
 */
const result: CriterionResult = {
  ...{ check: 'Total is 5', strict: true, passed: false, note: 'It is 6', observed: '6', criterionIndex: 0 },
  ...{ driftVerdict: 'cosmetic', healed: true, groundingObservation: learned },
  healProposal: { fromValue: '5', toValue: '6', evidence: 'Total 6', envKey: 'shop' },
};
/**
 * Has an entry in each of its four lists of events, so that every kind can be damaged. The issue
 * holds this one object twice, among its `actions` and in the digest of an earlier attempt.
 */
const action: IssueEvidenceAction = {
  ...{
    timestamp: time,
    toolName: 'click',
    intent: 'Buy',
    url: 'https://shop.test',
    status: 'ok',
    error: 'x',
  },
  events: {
    consoleErrors: [{ text: 'x' }],
    pageErrors: [{ name: 'x', message: 'x' }],
    recentWrites: [{ method: 'POST', url: 'https://shop.test/buy', status: 200, durationMs: 5 }],
    failedRequests: [{ method: 'GET', url: 'https://shop.test/cart', error: 'x' }],
  },
};
/**
 * Shared by the project and the configuration of its test plan, which therefore agree on the
 * device.
 */
const mobileConfig = { platform: 'android', deviceMode: 'avd', avdName: 'Pixel', apkPath: '/shop.apk' };

/** By the names that the web service has for them. */
export const SOUND_RECORDS: Readonly<Record<string, { id: string }>> = {
  projects: {
    ...{
      ...times,
      id: 'p1',
      name: 'Shop',
      targetType: 'mobile',
      defaultUrl: 'https://shop.test',
      mobileConfig,
    },
    ...{ extensionPath: '/extension', persistBrowserProfile: true, orgShared: true, isOwner: true },
  },
  'test-plans': {
    ...{ ...own, id: 'plan', title: 'Buy', steps, authMode: 'precondition', labels: ['labels'] },
    ...{ sortIndices: { all: 1 }, teamAccess: true, lastEditedBy: 'ben', lastEditedByName: 'Ben' },
    config: { initialUrl: 'https://shop.test', platform: 'mobile', layoutPreset: 'mobile', mobileConfig },
  },
  'test-plan-runs': {
    ...{
      ...own,
      id: 'run',
      testPlanId: 'plan',
      sessionId: 'chat',
      status: 'failed',
      endedAt: time,
      ranBy: 'Ben',
    },
    ...{ place: 'https://shop.test', layout: 'mobile' },
    ...{ origin: 'web', batchRunId: 'batch', batchSeq: 0, summary: 'Bad', errorMessage: 'x', videoUrl: 'x' },
    messages: [
      { id: 'm', role: 'model', text: 'Hi', timestamp: time, actionName: 'click', actionArgs: { a: 1 } },
    ],
    stepResults: steps.map((step, place) => ({
      ...{ stepIndex: place + 1, status: 'failed', note: 'x', step, criteriaResults: [result] },
      evidence: { screenshotId: 's', captureMode: 'cdp_full', cropMode: 'uncropped', planStepIndex: 1 },
    })),
  },
  'batch-runs': { ...own, id: 'batch', status: 'completed', mode: 'parallel', planCount: 1, endedAt: time },
  issues: {
    ...{ ...own, id: 'issues', status: 'confirmed', title: 'Bug', description: 'x', severity: 'high' },
    ...{ category: 'visual', confidence: 1, reproSteps: ['Buy'], url: 'https://shop.test', detectedAt: time },
    ...{
      detectedInSessionId: 'chat',
      detectedInRunId: 'run',
      relatedTestPlanId: 'plan',
      relatedStepIndex: 1,
    },
    evidence: {
      ...{ capturedAt: time, actions: [action], measuredElapsed: { stepIndex: 1, stepMs: 5, runMs: 9 } },
      retry: { attempts: 2, attemptTimestamps: [time], attemptDigests: [[action]] },
    },
  },
  labels: { ...own, id: 'labels', name: 'smoke', color: '#ff0000' },
  memory: { ...own, id: 'memory', text: 'Lamps cost 5', source: 'user', category: 'data' },
  credentials: { ...own, id: 'credentials', name: 'ADMIN', secret: 'x', login: 'anna@shop.test' },
  'app-map': {
    ...{ ...own, id: 'app-map' },
    data: {
      surfaces: [{ id: 's', name: 'Cart', kind: 'page', auth_required: true, entities: ['e'] }],
      entities: [
        { id: 'e', name: 'Order', states: [{ name: 'paid', reachable: true }], traits: ['monetary'] },
      ],
      flows: [{ id: 'f', name: 'Buy', surfaces: ['s'] }],
    },
  },
  journal: {
    ...{ ...own, id: 'journal', sessionId: 'chat', turnIndex: 1, timestamp: time, goal: 'Buy', lane: 'test' },
    ...{ coverage: [{ area: 'Cart', tested: ['a'], notTested: ['b'] }], proposals: ['Pay'] },
    appMapDelta: { surfacesAdded: 1, entitiesAdded: 1, flowsAdded: 0, statesUpdated: 0 },
    findings: { summary: 'x', scenarios: ['x'], issues: [{ title: 'x', severity: 'high' }], areas: ['Cart'] },
    smartActions: [{ label: 'Pay', why: 'x', prompt: 'Pay', entryId: 'journal', kind: 'cover_gap' }],
  },
  'project-activity': {
    ...{ ...times, id: 'activity', action: 'plan_created', entityType: 'test-plan', entityId: 'plan' },
    ...{ actor: { name: 'Ben', email: 'ben@shop.test' }, entityName: 'Buy', summary: { testPlanId: 'plan' } },
  },
  'credential-pool': { id: 'pool', name: 'ADMIN', login: 'x', slot: 0, busy: true },
  files: { id: 'file', name: 'lamp.png', mimeType: 'image/png', sizeBytes: 5, version: 1, updatedAt: time },
  'service-keys': { id: 'key', name: 'CI', createdAt: time, lastUsedAt: time },
} as Readonly<Record<string, { id: string }>>;
