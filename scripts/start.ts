// `npm start`: builds the page when its sources changed, then runs the host in this very process.
import { BlockedBundlerError } from './bundler.ts';
import { buildPageIfChanged } from './pageBuild.ts';

try {
  await buildPageIfChanged();
} catch (error) {
  if (!(error instanceof BlockedBundlerError)) throw error;
  console.error(error.message);
  process.exit(1);
}
await import('../src/main/main.ts');
