/*
 * Takes a remembered sign-in through its whole course in a browser: a first session signs in, its
 * state is captured as a project profile, the plan is rewritten to begin with a probe, and new
 * sessions start from the configuration that results. The order matters, because capturing fills
 * the profile and migrating yields the plan that `resolveProjectAuthContext` then combines.
 */
import type { PlanStep, SessionConfig, TestPlanRecord } from '@zorvanta/shared-types';
import { expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../tests/stand/browserService.ts';
import { DEMO_ACCOUNT } from '../../../../tests/stand/site/index.ts';
import type { IComputerUseService, ProjectProfile } from '../contracts/browserService.ts';
import { resolveProjectAuthContext } from './authContext.ts';
import { inferAuthCheckFromUrl, migratePlanWithCapturedAuth } from './authRecipe.ts';
import { captureProjectBrowserProfile } from './browserProfile.ts';

const stand = openAgentBrowser();
const { service } = stand;
/**
 * The request is sent from inside the page, so a relative path needs a page of the shop to be open
 * in that session first.
 */
const post = (sessionId: string, path: string, fields = {}) =>
  service.evaluate(
    sessionId,
    `fetch('${path}', { method: 'POST', body: new URLSearchParams(${JSON.stringify(fields)}) }).then(() => true)`,
  );

test('a plan learns its sign-in, and skips it until the shop has forgotten who it is', async () => {
  const first = stand.openSession();
  const signIn = await first.act('navigate', { url: '/sign-in' });
  await post(first.sessionId, '/sign-in', { email: DEMO_ACCOUNT.email, password: DEMO_ACCOUNT.password });
  const landing = await first.act('navigate', { url: '/account' });

  let capturedProfile: ProjectProfile | undefined;
  const computerUseService = {
    getStorageState: id => service.getStorageState(id),
    saveProjectProfile: async (_project, profile) => {
      capturedProfile = profile;
    },
  } as Partial<IComputerUseService> as IComputerUseService;
  await captureProjectBrowserProfile(first.sessionId, 'shop', { computerUseService }, 'Buyer');
  const steps: PlanStep[] = ['Open the sign-in page', "Sign in as 'Buyer'", 'Order a lamp'].map(text => ({
    text,
    type: 'action',
  }));
  const authCheck = inferAuthCheckFromUrl(landing.url, signIn.url)!;
  // Index 1 is the last sign-in step. Both sign-in steps are merged into one behind the probe,
  // which is why the steps to skip are 0 and 1 and "Order a lamp" stays out.
  const testPlan = migratePlanWithCapturedAuth({ steps } as TestPlanRecord, 1, authCheck, { name: 'Buyer' });

  const { sessionConfigPatch, runner } = resolveProjectAuthContext({
    runKind: 'runner_plan',
    sessionConfig: { persistBrowserProfile: true },
    testPlan,
    capturedProfile,
  });
  expect(runner?.conditionalAuthStepIndexes).toEqual([0, 1]);
  // Opens another session from the same patch each time, so two differing answers can come only
  // from what the shop remembers, not from the seed.
  const beginsSignedIn = async () => {
    const next = stand.openSession(sessionConfigPatch as SessionConfig);
    await next.act('navigate', { url: '/account' });
    return service.checkAuthState(next.sessionId, testPlan.steps[0]!.authCheck!);
  };
  expect(await beginsSignedIn()).toBe(true);
  // Signing out in the first session ends the sign-in at the shop, and the copy seeded into later
  // sessions is worth nothing from then on.
  await post(first.sessionId, '/sign-out');
  expect(await beginsSignedIn()).toBe(false);
});
