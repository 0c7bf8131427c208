// A phone with the small apps, and a browser for what they show, as long as a file of tests lasts.
import { afterAll, beforeAll, vi } from 'vitest';
import { createPhones } from '../../../src/main/phones/phones.ts';
import { openAgentBrowser } from '../browserService.ts';
import { smallPhoneApps } from '../smallApps/onPhone.ts';
import { serveSmallApps } from '../smallApps/runs.ts';
import { type StandPhone, startStandPhone } from './index.ts';

export interface PhoneForRuns {
  service: ReturnType<typeof openAgentBrowser>['service'];
  phones: ReturnType<typeof createPhones>;
  /** Both are there from the first test on. */
  siteUrl: string;
  phone: StandPhone;
}

/** An agent waits for the screen to rest after each action, and on a busy machine twice as long. */
const RUN_LIMIT_MS = 180_000;

export function preparePhone(): PhoneForRuns {
  vi.setConfig({ testTimeout: RUN_LIMIT_MS });
  const { service } = openAgentBrowser();
  const phones = createPhones({
    getProjectCredentialSecret: async () => '',
    listProjectSecrets: async () => [],
  });
  const prepared = { service, phones } as PhoneForRuns;
  let site: Awaited<ReturnType<typeof serveSmallApps>> | undefined;
  beforeAll(async () => {
    for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
    site = await serveSmallApps();
    prepared.siteUrl = site.url;
    prepared.phone = await startStandPhone({ apps: smallPhoneApps(site.url) });
    for (const [name, value] of Object.entries(prepared.phone.environment)) vi.stubEnv(name, value);
  });
  afterAll(async () => {
    await phones.end();
    await prepared.phone?.end();
    site?.close();
  });
  return prepared;
}
