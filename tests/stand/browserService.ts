import type {
  BrowserActionArgs,
  BrowserActionName,
  BrowserSessionConfig,
  EnvState,
} from '@zorvanta/engine-core';
import { BasePlaywrightService, type BrowserServiceOptions } from '@zorvanta/engine-core/browser';
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';
import { findChromium } from '../../src/shell/findChromium.mjs';
import { type RunningSite, startSite } from './site/index.ts';

let sessions = 0;

/** Of all test files that run in this process: to start a browser takes longer than most tests. It ends with the process. */
const service = new BasePlaywrightService({
  sink: { emit() {}, async flush() {}, destroy() {} },
  findExecutable: async () => findChromium()!,
});
const usualPatience = { ...service.patience };

/** The agents' browser service on the stand's site, for one test file. */
export function openAgentBrowser({ patience }: Pick<BrowserServiceOptions, 'patience'> = {}) {
  let runningTests = 0;
  const opened: string[] = [];
  const openedInTests: string[] = [];
  const stand = {
    service,
    site: undefined as unknown as RunningSite,
    /**
     * A session of its own; `act` carries out one action in it. Addresses may begin at the site's root. It lasts as long
     * as the test that opens it, or as the file when it is opened outside of all tests.
     */
    openSession(config: Partial<BrowserSessionConfig> = {}) {
      const sessionId = `test-${++sessions}`;
      (runningTests > 0 ? openedInTests : opened).push(sessionId);
      const act = <Name extends BrowserActionName>(
        action: Name,
        args: Partial<BrowserActionArgs[Name]> & Record<string, unknown> = {},
      ): Promise<EnvState> => {
        const url =
          typeof args.url === 'string' && args.url.startsWith('/') ? stand.site.url + args.url : args.url;
        return service.invoke({
          sessionId,
          action,
          args: url === undefined ? args : { ...args, url },
          config: { model: 'test:model', screenWidth: 1280, screenHeight: 720, ...config },
        });
      };
      return { sessionId, act };
    },
  };
  beforeAll(async () => {
    Object.assign(service.patience, usualPatience, patience);
    stand.site = await startSite();
  });
  beforeEach(() => {
    runningTests += 1;
  });
  afterEach(() => {
    runningTests -= 1;
    // Pages that are left open go on working, and slow down all other tests.
    if (runningTests === 0) for (const id of openedInTests.splice(0)) void service.cleanupSession(id);
  });
  afterAll(async () => {
    await Promise.all(opened.splice(0).map(id => service.cleanupSession(id)));
    service.setBoundaryJudge();
    service.setExternalLoginNecessityJudge();
    service.setStartupNavigateReporter();
    await stand.site?.close();
  });
  return stand;
}

/** The reference that an outline gives to a control: `refOf(state, 'button "Save"')`. */
export function refOf({ aiSnapshot = '' }: EnvState, control: string): string {
  const line = aiSnapshot.split('\n').find(each => each.includes(control));
  const [, ref] = /\[ref=(\w+)\]/.exec(line ?? '') ?? [];
  if (!ref) throw new Error(`No ${control} in the outline:\n${aiSnapshot}`);
  return ref;
}
