import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { findChromium } from './src/shell/findChromium.mjs';

const FOLDERS = '{packages,src,tests,bench,scripts}';

/** Where real browsers share a machine, a moment's delay may strike any test. `npm test` names those that needed this. */
const SECOND_ATTEMPT = { retry: 1 };

/** Large files begin first, as they mostly take longest. Whole runs on a phone take longer than any of them. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => moduleId.includes('/tests/stand/phone/');
    const bySize = await super.sort(files);
    return bySize.toSorted((one, other) => Number(isLong(other)) - Number(isLong(one)));
  }
}

// Tests that start browsers need the machine for themselves, so the kinds run one after the other.
export default defineConfig({
  test: {
    setupFiles: ['tests/eachFile.ts'],
    // Whoever looks for a failure is to read what that test has said, and not thousands of lines of all others.
    silent: 'passed-only',
    // What a test waits for comes late on a busy machine. Nobody promised it within the usual second.
    expect: { poll: { timeout: 15_000 } },
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          name: 'unit',
          include: [`${FOLDERS}/**/*.test.ts`],
          exclude: ['**/node_modules/**', '**/*.{page,browser}.test.ts', 'tests/e2e/**'],
          sequence: { groupOrder: 0 },
          // Loading the model library alone takes seconds on a busy machine: once for each process, not for each file.
          isolate: false,
          testTimeout: 20_000,
        },
      },
      {
        // Components, and whatever else needs to run in a real page.
        plugins: [react()],
        // All packages are found at the start: one that turns up in the middle would reload the page under its test.
        optimizeDeps: { entries: ['src/ui/index.html', `${FOLDERS}/**/*.page.test.{ts,tsx}`] },
        test: {
          name: 'page',
          include: [`${FOLDERS}/**/*.page.test.{ts,tsx}`],
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          ...SECOND_ATTEMPT,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium() } }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // Runs in Node and drives a real browser.
        test: {
          name: 'browser',
          include: [`${FOLDERS}/**/*.browser.test.ts`],
          globalSetup: ['scripts/inPageBuild.ts', 'tests/stand/leftProfiles.ts'],
          sequence: { groupOrder: 2 },
          // Files that run one after the other in the same process share its browser.
          isolate: false,
          // One browser alone keeps two cores busy.
          maxWorkers: '75%',
          testTimeout: 60_000,
          hookTimeout: 60_000,
          ...SECOND_ATTEMPT,
        },
      },
      {
        // Whole paths through the built application.
        test: {
          name: 'e2e',
          include: ['tests/e2e/**/*.test.ts'],
          globalSetup: ['tests/e2e/setup.ts'],
          sequence: { groupOrder: 3 },
          testTimeout: 180_000,
          hookTimeout: 60_000,
          ...SECOND_ATTEMPT,
        },
      },
    ],
  },
});
