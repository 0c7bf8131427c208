// `npm test`: everything that must hold before a change lands, and one line at the end that says how it went.
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { runStep, STATIC_CHECKS } from './steps.ts';

const REPORT = 'dist/test-report.json';

const checks = await Promise.all(STATIC_CHECKS.map(runStep));

mkdirSync('dist', { recursive: true });
rmSync(REPORT, { force: true });
const tests = await runStep({
  name: 'tests',
  command: ['vitest', 'run', '--reporter=default', '--reporter=json', `--outputFile.json=${REPORT}`],
  live: true,
});

const failedSteps = [...checks, tests].filter(step => !step.passed).map(step => step.name);
console.log(
  failedSteps.length
    ? `\nNot sound yet: ${failedSteps.join('; ')}.`
    : '\nAll sound: types, format, lint and tests.',
);
console.log(countTests());
process.exitCode = failedSteps.length ? 1 : 0;

function countTests(): string {
  try {
    const report = JSON.parse(readFileSync(REPORT, 'utf8'));
    const skipped = report.numPendingTests ? `, ${report.numPendingTests} skipped` : '';
    return `tests: ${report.numPassedTests} passed, ${report.numFailedTests} failed${skipped}`;
  } catch {
    return 'tests: 0 passed, 1 failed';
  }
}
