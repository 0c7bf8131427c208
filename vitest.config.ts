import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findChromium } from './scripts/chromium.mjs';

const everywhere = ['packages', 'src', 'tests', 'bench', 'scripts'].map(folder => `${folder}/**`);

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          environment: 'node',
          include: everywhere.map(folder => `${folder}/*.test.ts`),
          exclude: ['**/node_modules/**', 'tests/e2e/**', '**/*.page.test.ts'],
        },
      },
      {
        // Components, and whatever else needs a real page: `*.page.test.ts(x)`.
        plugins: [react()],
        test: {
          name: 'page',
          include: ['packages/**/*.page.test.{ts,tsx}', 'src/**/*.page.test.{ts,tsx}'],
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
        // Whole paths through the built application.
        test: { name: 'e2e', environment: 'node', include: ['tests/e2e/**/*.test.ts'], testTimeout: 60_000, hookTimeout: 60_000 },
      },
    ],
  },
});
