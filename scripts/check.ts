// `npm run check`: the fast half of `npm test`.
import { runStep, STATIC_CHECKS } from './steps.ts';

const results = await Promise.all([
  ...STATIC_CHECKS.map(runStep),
  runStep({ name: 'quick tests', command: 'vitest run --project unit --reporter=dot' }),
]);
process.exitCode = results.every(result => result.passed) ? 0 : 1;
