// A record that an older version, a web service or a half-finished import has left with a missing field must not bring
// down every screen that lists it. Whatever is read from a store gets here the fields that everyone relies on.
import { isRecord } from '@zorvanta/shared-types';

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
const oneOf = (...known: unknown[]) => either(value => known.includes(value), known[0]);
/** The furthest moments that a date can name. */
const isTime = (value: unknown) => typeof value === 'number' && Math.abs(value) <= 8.64e15;
const time = either(isTime, 0);
const maybeTime = either(isTime);

const maybe =
  (mend: Mend): Mend =>
  value =>
    value === undefined || value === null ? undefined : mend(value);

const fields =
  (mends: Record<string, Mend>): Mend =>
  value => {
    const record = isRecord(value) ? value : {};
    const changes = Object.entries(mends).flatMap(([name, mend]) => {
      const whole = mend(record[name]);
      return whole === record[name] ? [] : [[name, whole]];
    });
    return changes.length === 0 ? record : { ...record, ...Object.fromEntries(changes) };
  };

/** Every item keeps its place: results name the steps and checks of a plan by theirs. */
const listOf =
  (mend: Mend): Mend =>
  value => {
    if (!Array.isArray(value)) return [];
    const whole = value.map(mend);
    return whole.every((item, place) => item === value[place]) ? value : whole;
  };

/** Items that say nothing at all are left out. */
const recordsOf = (mends: Record<string, Mend>): Mend => {
  const mend = listOf(fields(mends));
  return value => mend(Array.isArray(value) && !value.every(isRecord) ? value.filter(isRecord) : value);
};

const madeAndChanged = { createdAt: time, updatedAt: time };

const check = fields({ check: text('This check is damaged. Write it again.'), expectedValue: maybeText });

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

const step = fields({
  type: oneOf('action', 'setup', 'verify'),
  // A step or a check that vanished in silence would let a run pass without it.
  text: text('This step is damaged. Write it again.'),
  verbatimInput: maybeText,
  criteria: maybe(listOf(withItsValue)),
  fileAssets: maybe(recordsOf({ storedPath: text(), originalName: text() })),
});

const message = {
  id: text(),
  role: oneOf('model', 'user', 'system'),
  text: maybeText,
  timestamp: time,
  actionName: maybeText,
  actionArgs: maybeRecord,
  url: maybeText,
  attachments: maybe(recordsOf({ originalName: text() })),
};

const stepResult = {
  stepIndex: either(Number.isInteger, 0),
  status: oneOf('skipped', 'passed', 'failed', 'warning'),
  note: maybeText,
  step: maybe(step),
  criteriaResults: maybe(
    recordsOf({
      check: text(),
      passed: either(value => value === true, false),
      note: maybeText,
      observed: maybeText,
    }),
  ),
};

const eventTexts = (...names: string[]) =>
  maybe(recordsOf(Object.fromEntries(names.map(name => [name, text()]))));

const issueAction = {
  timestamp: time,
  toolName: text(),
  intent: maybeText,
  url: maybeText,
  error: maybeText,
  events: maybe(
    fields({
      consoleErrors: eventTexts('text'),
      pageErrors: eventTexts('name', 'message'),
      recentWrites: eventTexts('method', 'url'),
      failedRequests: eventTexts('method', 'url', 'error'),
    }),
  ),
};

/** By the name of the store. */
const MENDS: Partial<Record<string, Mend>> = {
  projects: fields({
    ...madeAndChanged,
    name: text('Unnamed project'),
    defaultUrl: either(isText, null),
    mobileConfig: maybeRecord,
    extensionPath: maybeText,
  }),
  testPlansV2: fields({
    ...madeAndChanged,
    title: text('Unnamed plan'),
    steps: listOf(step),
    config: maybeRecord,
    labels: maybe(listOf(text())),
    sortIndices: maybeRecord,
  }),
  testPlanV2Runs: fields({
    ...madeAndChanged,
    endedAt: maybeTime,
    status: oneOf('error', 'running', 'passed', 'failed', 'blocked', 'cancelled'),
    stepResults: maybe(recordsOf(stepResult)),
    summary: maybeText,
    errorMessage: maybeText,
    videoUrl: maybeText,
    messages: maybe(recordsOf(message)),
  }),
  issues: fields({
    ...madeAndChanged,
    detectedAt: time,
    resolvedAt: maybeTime,
    dismissedAt: maybeTime,
    title: text('Unnamed issue'),
    description: text(),
    // Where the user finds it, and can delete it.
    status: oneOf('confirmed', 'draft', 'pending', 'dismissed', 'resolved'),
    severity: oneOf('medium', 'high', 'low'),
    category: oneOf('logical', 'visual', 'content', 'ux', 'environment'),
    reproSteps: listOf(text()),
    url: text(),
    evidence: maybe(fields({ capturedAt: time, actions: recordsOf(issueAction) })),
  }),
  labels: fields({
    ...madeAndChanged,
    name: text('Unnamed label'),
    color: either(value => isText(value) && /^#[\da-f]{6}$/i.test(value as string), '#888888'),
  }),
  projectMemoryItems: fields({ ...madeAndChanged, text: text() }),
  credentials: fields({ ...madeAndChanged, name: text(), login: maybeText }),
  chatSessions: fields({ ...madeAndChanged, title: text(), config: fields({}) }),
  chatMessages: fields(message),
};

/** The record with every field that its readers rely on. The very same one when it has them. */
export function wholeRecord<T>(storeName: string, record: T): T {
  const mend = MENDS[storeName];
  return mend && isRecord(record) ? (mend(record) as T) : record;
}
