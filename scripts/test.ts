// `npm test`: everything that must hold before a change lands, and one line at the end that says how it went.
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { relative } from 'node:path';
import { runStep, STATIC_CHECKS } from './steps.ts';

const REPORT = 'dist/test-report.json';

/**
 * The static checks run at the same time. None of them is live, so each prints its output in one
 * piece when it ends, and the outputs do not mix.
 */
const checks = await Promise.all(STATIC_CHECKS.map(runStep));

mkdirSync('dist', { recursive: true });
// A report of an earlier run must not stay: if vitest ended before it wrote one, the old results
// would be told as those of this run.
rmSync(REPORT, { force: true });
const tests = await runStep({
  name: 'tests',
  command: `vitest run --reporter=default --reporter=json --outputFile.json=${REPORT}`,
  live: true,
});

const failedSteps = [...checks, tests].filter(step => !step.passed).map(step => step.name);
const { summary, failed, repeated } = readReport();
// Whoever sees only the last lines of a long log is to know which tests they were.
for (const test of repeated) console.log(`passed at the second attempt: ${test}`);
for (const test of failed) console.log(`FAILED: ${test}`);
console.log(
  failedSteps.length
    ? `\nNot sound yet: ${failedSteps.join('; ')}.`
    : '\nAll sound: types, format, lint and tests.',
);
console.log(summary);
// Only the steps decide this, not the counts in the report. Setting the code instead of exiting
// lets pending output be written first.
process.exitCode = failedSteps.length ? 1 : 0;

interface Report {
  numPassedTests: number;
  numFailedTests: number;
  numPendingTests: number;
  testResults: {
    name: string;
    assertionResults: { status: string; fullName: string; failureMessages: string[] }[];
  }[];
}

function readReport(): { summary: string; failed: string[]; repeated: string[] } {
  try {
    const report: Report = JSON.parse(readFileSync(REPORT, 'utf8'));
    const skipped = report.numPendingTests ? `, ${report.numPendingTests} skipped` : '';
    // Chosen by messages and not by status, because a test that passed when repeated keeps the
    // message of its first attempt. Such a test has the status "passed" with one message and goes
    // to `repeated`; one with another status goes to `failed`.
    const failures = report.testResults.flatMap(({ name, assertionResults }) =>
      assertionResults
        .filter(({ failureMessages }) => failureMessages.length > 0)
        .map(({ status, fullName, failureMessages: [message = ''] }) => {
          const [reason] = message.split('\n');
          return { status, text: `${relative('.', name)}: ${fullName}\n  ${reason}` };
        }),
    );
    const those = (hasPassed: boolean) =>
      failures.filter(({ status }) => (status === 'passed') === hasPassed).map(({ text }) => text);
    return {
      summary: `tests: ${report.numPassedTests} passed, ${report.numFailedTests} failed${skipped}`,
      failed: those(false),
      repeated: those(true),
    };
  } catch {
    // Without a readable report the summary counts one failure, and no test is named.
    return { summary: 'tests: 0 passed, 1 failed', failed: [], repeated: [] };
  }
}
