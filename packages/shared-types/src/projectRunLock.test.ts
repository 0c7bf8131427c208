/*
 * Checks both ends of a refusal's way to the user: the message that the error builds from the
 * service's body, and how the error is recognised again once only parts of it are left.
 */
import { expect, test } from 'vitest';
import {
  isProjectRunInProgressError,
  type ProjectRunInProgressBody,
  ProjectRunInProgressError,
} from './projectRunLock.ts';

const code = 'PROJECT_RUN_IN_PROGRESS';
const body: ProjectRunInProgressBody = {
  code,
  error: '',
  runId: 'run_1',
  kind: 'batch',
  startedAt: '10:15',
  startedByLabel: 'Anna',
};

test('a refusal names who holds the project, unless the service has said it already', () => {
  const refusal = new ProjectRunInProgressError(body);
  // "10:15" alone is no date that can be parsed, so it is shown as it came.
  expect(refusal.message).toMatch(
    /^This project already has a batch in progress, started by Anna at 10:15\./,
  );
  expect(refusal).toMatchObject({ holderRunId: 'run_1', holderKind: 'batch', body });
  const { message } = new ProjectRunInProgressError({ ...body, startedAt: '2027-01-31T12:15:00.000Z' });
  // Locale and time zone of the machine shape this text, so the pattern is loose. Minutes may be
  // 15 or 45, as 12:15 UTC is 17:45 where clocks are five and a half hours ahead.
  expect(message).toMatch(/started by Anna at \D*3.* \d+:[14]5/);
  expect(new ProjectRunInProgressError({ ...body, error: ' Busy ' }).message).toBe('Busy');
  expect(isProjectRunInProgressError(refusal)).toBe(refusal);
});

test.each([
  [{ reason: code, body }, { holderRunId: 'run_1' }],
  [
    { code, message: 'Conflict' },
    { message: 'Conflict', holderRunId: '', holderKind: 'run' },
  ],
  [{ code }, { message: expect.stringContaining('started by  at . ') }],
])('knows a refusal by what is left of it: %j', (error, refusal) => {
  const known = isProjectRunInProgressError(error);
  expect(known).toBeInstanceOf(ProjectRunInProgressError);
  expect(known).toMatchObject(refusal);
});

// The reason without a body is not enough, whereas the code alone is.
test.each([[{ reason: code }], [{ code: 'OTHER' }], [code], [409], [null]])(
  '%j is no such refusal',
  error => {
    expect(isProjectRunInProgressError(error)).toBeNull();
  },
);
