// Brings the app under test before the agent, signed in where the browser has kept that.
import type { AuthCheck, ChatSession } from '@zorvanta/shared-types';
import { pageOfAuthCheck } from '../../accounts/authRecipe.ts';
import { messageOf } from '../../errors/errorText.ts';
import { within } from '../../ground/abort.ts';
import { takePhone } from '../../runtime/phoneLine.ts';
import { readMobileStartState, readWebStartState } from '../../runtime/startState.ts';
import type { PlanRun } from '../planRun.ts';
import { OPENING, type Opening } from './opening.ts';

const PROBE_PATIENCE_MS = 5000;

/** However long others need it. */
export async function waitForPhone({ run: { runtime, session, plan } }: Opening): Promise<void> {
  await takePhone(runtime, session, plan.title);
}

export async function startPhone(opening: Opening): Promise<void> {
  const { run } = opening;
  const { runtime, session, plan } = run;
  // An earlier run may have left the very screen that this one is to reach.
  const request = { opening: OPENING, isFirstMessage: true, beginsAnew: true, task: plan.title };
  opening.firstScreen = await readMobileStartState(runtime, session, request);
  run.startPage = opening.firstScreen.page;
}

export async function openApp(opening: Opening): Promise<void> {
  const { run, signIn } = opening;
  const { runtime, session, plan } = run;
  const { computerUseService } = runtime.baseDeps;
  const startedAt = Date.now();
  computerUseService.setStartupNavigateReporter?.((sessionId, milestone, data) => {
    const details = { ...data, sessionId, sinceStartupMs: Date.now() - startedAt };
    runtime.log('info', 'StartupNavigate', `startup_navigate:${milestone}`, details);
  });
  try {
    const check = signIn.mode === 'probe' && plan.steps.find(({ authCheck }) => authCheck)?.authCheck;
    const { initialUrl = '' } = session.config;
    const insidePage = check ? pageOfAuthCheck(check, initialUrl) : undefined;
    await look(opening, insidePage ? openingAt(session, insidePage) : session);
    if (!check) return;
    run.beganSignedIn = await isSignedIn(run, check);
    if (!run.beganSignedIn && insidePage) await look(opening, session, initialUrl);
  } finally {
    computerUseService.setStartupNavigateReporter?.();
  }
}

const openingAt = (session: ChatSession, initialUrl: string): ChatSession => ({
  ...session,
  config: { ...session.config, initialUrl },
});

/** Without an address, at the page with which the session begins. */
async function look(opening: Opening, session: ChatSession, address = ''): Promise<void> {
  const { run, memoryItems } = opening;
  opening.firstScreen = await readWebStartState(
    run.runtime,
    session,
    // Not the first step's text: an address there may be what the step checks, and opening it is for the agent to do.
    { opening: OPENING, sourceText: address, sourceLabel: 'step', isFirstMessage: true },
    { memoryItems: session.config.initialUrl ? [] : memoryItems, withSnapshot: true },
  );
  run.startPage = opening.firstScreen.page;
}

async function isSignedIn({ runtime, session }: PlanRun, check: AuthCheck): Promise<boolean> {
  const { computerUseService } = runtime.baseDeps;
  try {
    const answer = computerUseService.checkAuthState?.(session.id, check);
    return (await within(PROBE_PATIENCE_MS, Promise.resolve(answer))) === true;
  } catch (error) {
    runtime.log('warn', 'RunnerRuntime', 'authPrepass:probe_error', { error: messageOf(error) });
    return false;
  }
}

/** Also the look whether anybody is signed in: it was the Runner's own, and an agent would take a no for a failure. */
export async function leaveOutSignIn({ run, signIn }: Opening): Promise<void> {
  const { steps, beganSignedIn } = run;
  const setup = signIn.mode === 'probe' && beganSignedIn ? signIn.setupStepIndexes : [];
  for (const facts of steps) {
    facts.isSkipped = facts.step.authRole === 'probe' || setup.includes(facts.index - 1);
  }
}
