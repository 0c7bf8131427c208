// The agents that run and discuss plans. Each belongs to one chat of a plan, and to no more than one run.
import { type PlanRunner, within } from '@zorvanta/engine-core';
import type { ChatSession } from '@zorvanta/shared-types';
import { leaveApp } from '../services/agentPhones.ts';
import { followRunner } from './followRunner.ts';

/** One that works elsewhere leaves something there until it is told to go. */
export type HostedRunner = PlanRunner & { cleanup?(): Promise<void> };

export type CreateRunner = (session: ChatSession) => Promise<HostedRunner>;

let createRunner: CreateRunner | undefined;

/** Called once, before the first screen. */
export function setRunners(create: CreateRunner): void {
  createRunner = create;
}

/** Whether plans can run here: an ordinary browser without a web service has nobody who drives one. */
export function canRunPlans(): boolean {
  return createRunner !== undefined;
}

interface HeldRunner {
  session: ChatSession;
  /** Kept from the first moment: whoever asks while it is being made gets the same one. */
  creation: Promise<HostedRunner>;
}

/** By session. */
const runners = new Map<string, HeldRunner>();

export function getOrCreateRunner(session: ChatSession): Promise<PlanRunner> {
  const known = runners.get(session.id);
  if (known) return known.creation;
  if (!createRunner) return Promise.reject(new Error('Plans run in the Zorvanta application.'));
  const creation = createRunner(session);
  runners.set(session.id, { session, creation });
  creation.then(
    runner => followRunner(session, runner),
    // The next attempt makes another one.
    () => runners.delete(session.id),
  );
  return creation;
}

/** Those of lead agents, while they work. The user can stop them from the page of their plan as well. */
const childRunners = new Map<string, PlanRunner>();

export function noteChildRunner<Runner extends PlanRunner>(sessionId: string, runner: Runner): Runner {
  runner.on('session:status-changed', ({ status }) => {
    if (status === 'running') childRunners.set(sessionId, runner);
    else childRunners.delete(sessionId);
  });
  return runner;
}

/** Its pictures are many. Whoever talks about the run later gets another agent, which reads the conversation. */
export async function forgetRunner(sessionId: string): Promise<void> {
  const held = runners.get(sessionId);
  runners.delete(sessionId);
  try {
    await (await held?.creation)?.cleanup?.();
  } catch (error) {
    console.warn('[runs] An agent was not put away cleanly:', error);
  }
}

/** Longer than an agent needs to put its things away, and no longer than a user waits after a stop. */
export const STOP_PATIENCE_MS = 4500;

/** Resolves when it does nothing any more. Never fails: the run that it belongs to has to end all the same. */
export async function stopRunner(sessionId: string): Promise<void> {
  const own = await runners.get(sessionId)?.creation.catch(() => undefined);
  const runner = own ?? childRunners.get(sessionId);
  if (!runner) return;
  try {
    const stopping = runner.stop('user_stopped').then(() => true);
    const hasEnded = await within(STOP_PATIENCE_MS, stopping);
    // Whatever it still waits for, it touches the app no more.
    if (!hasEnded) await leaveApp(sessionId);
  } catch (error) {
    console.warn('[runs] An agent was not stopped cleanly:', error);
  }
}

/** Stops and forgets those of a plan, a project or a chat. */
export async function removeRunners(isGone: (session: ChatSession) => boolean): Promise<void> {
  const gone = [...runners.keys()].filter(id => isGone(runners.get(id)!.session));
  const stopping = gone.map(stopRunner);
  const left = gone.map(id => runners.get(id)!.creation);
  for (const id of gone) runners.delete(id);
  await Promise.all(stopping);
  await Promise.allSettled(left.map(async creation => (await creation).cleanup?.()));
}

/** Those of a plan that answer the user or run it. */
export async function stopRunnersOf(testPlanId: string): Promise<void> {
  const own = [...runners.values()].filter(({ session }) => session.testPlanId === testPlanId);
  await Promise.all(own.map(({ session }) => stopRunner(session.id)));
}
