// `npm start`: runs the host in this very process, and builds the page when its sources changed.
import { runApplication } from '../src/main/application.ts';
import { ShellError } from '../src/shell/shell.ts';

await runApplication(async () => {
  const [{ buildPageIfChanged }, { BlockedBundlerError }] = await Promise.all([
    import('./pageBuild.ts'),
    import('./bundler.ts'),
  ]);
  try {
    await buildPageIfChanged();
  } catch (error) {
    throw error instanceof BlockedBundlerError ? new ShellError(error.message) : error;
  }
});
