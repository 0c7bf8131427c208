// What no card has shown yet, and the wait for the user: kept in the stored session, so that neither a failure nor a
// restart loses it.
import { type AttachmentMeta, type ChatSession, isRecord, type SessionConfig } from '@zorvanta/shared-types';
import type {
  ApprovedPlan,
  AskedFor,
  ChildState,
  ForbiddenPlace,
  Move,
  ResumableWaitPause,
  TestedPlace,
  UnfinishedWork,
} from '../../contracts/coordinator.ts';
import { messageOf } from '../../errors/errorText.ts';
import { mapTexts } from '../../sinks/hiding.ts';
import type { LeadAgent } from '../lead.ts';
import { areaLabelKey } from '../project/areaNames.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { isRepeatedBy } from './runsInWords.ts';
import { withoutTypedSecrets } from './typedCredentials.ts';

/** At the start of each turn: earlier results, drafts, issues and the wait come back. */
export function takeUpUnfinishedWork({ chat }: LeadAgent, turn: CoordinatorTurn, session: ChatSession): void {
  // A store that failed meanwhile knows less than this agent.
  chat.unfinished ??= readUnfinishedWork(session.unfinishedWork);
  const { children, wait, attachments = [], earlierAttachments = [] } = chat.unfinished;
  chat.wait = wait;
  if (chat.attachments.length === 0) chat.attachments = attachments;
  if (chat.earlierAttachments.length === 0) chat.earlierAttachments.push(...earlierAttachments);
  turn.userTexts = [...(chat.unfinished.earlierTexts ?? []), ...turn.userTexts];
  const earlier = children.map(child => ({ ...child, isEarlier: true as const }));
  turn.earlierRuns = earlier.filter(isRun);
  for (const child of earlier) if (!isRun(child)) turn.childStates.set(child.id, child);
}

const isRun = ({ type }: ChildState): boolean => type === 'runner';

/** Older versions and broken records have none. */
export function readUnfinishedWork(stored: unknown): UnfinishedWork {
  const work = isRecord(stored) ? stored : {};
  const { asked, children, approved, approvedSince, wait, waitSince, attachments, places, placesSince } =
    work;
  const { testedPlaces, moves, forbiddenPlaces, earlierAttachments, earlierTexts } = work;
  return {
    children: Array.isArray(children) ? children : [],
    ...(Array.isArray(asked) && { asked }),
    ...(Array.isArray(approved) && { approved, approvedSince: Number(approvedSince) || 0 }),
    ...(Array.isArray(attachments) && { attachments }),
    ...(Array.isArray(earlierAttachments) && { earlierAttachments }),
    ...(Array.isArray(earlierTexts) && { earlierTexts }),
    ...(Array.isArray(places) && { places, placesSince: Number(placesSince) || 0 }),
    ...(Array.isArray(testedPlaces) && { testedPlaces }),
    ...(Array.isArray(moves) && { moves }),
    ...(Array.isArray(forbiddenPlaces) && { forbiddenPlaces }),
    ...(isRecord(wait) && { wait: wait as unknown as ResumableWaitPause, waitSince: Number(waitSince) || 0 }),
  };
}

/** At each child's end, whatever kind of end it is. */
export async function keepChildResult(runtime: LeadAgent, child: ChildState): Promise<void> {
  const told = mapTexts(child, text => withoutTypedSecrets(runtime, text));
  const kept: ChildState = isRun(child) ? { ...told, isUntold: true } : told;
  await change(runtime, ({ children, ...others }) => ({
    ...others,
    children: [...children.filter(other => other.id !== child.id && !isRepeatedBy(other, child)), kept],
  }));
}

/** The user has read how they ended. */
export async function keepRunsTold(runtime: LeadAgent): Promise<void> {
  if (!runtime.chat.unfinished?.children.some(({ isUntold }) => isUntold)) return;
  await change(runtime, ({ children, ...others }) => ({
    ...others,
    children: children.map(({ isUntold: _, ...child }) => child),
  }));
}

export async function keepWait(runtime: LeadAgent, wait: ResumableWaitPause | undefined): Promise<void> {
  const { chat, turn } = runtime;
  const browserOf = (each: typeof wait) => each && turn.childStates.get(each.childId)?.browserId;
  const left = browserOf(chat.wait);
  if (left && left !== browserOf(wait)) closeBrowser(runtime, left);
  chat.wait = wait;
  await change(runtime, ({ wait: _, waitSince: _since, ...others }) => ({
    ...others,
    ...(wait && { wait, waitSince: Date.now() }),
  }));
}

export const keepAsked = (runtime: LeadAgent, asked: readonly AskedFor[]): Promise<void> =>
  change(runtime, others => ({ ...others, asked }));

/** What this chat goes on with was asked for in another one, and what was forbidden there holds here until the end. */
export async function keepEarlierTexts(runtime: LeadAgent, texts: readonly string[]): Promise<void> {
  const { turn } = runtime;
  const { messageAt: at = turn.startedAt } = turn;
  const earlierTexts = texts.map(text => ({ text, at }));
  turn.userTexts = [...earlierTexts, ...turn.userTexts];
  await change(runtime, others => ({ ...others, earlierTexts }));
}

/** "Again", after a failure, must not test at the old address, and neither must "the usual one", after "Where?". */
export async function keepPlaces(runtime: LeadAgent, places: readonly string[] | undefined): Promise<void> {
  if (!places && !runtime.chat.unfinished?.places) return;
  const { messageAt = Date.now() } = runtime.turn;
  await change(runtime, ({ places: _, placesSince = messageAt, ...others }) => ({
    ...others,
    ...(places && { places, placesSince }),
  }));
}

/** Until the user wants a test there after all. */
export async function keepForbidden(
  runtime: LeadAgent,
  forbiddenPlaces: readonly ForbiddenPlace[],
): Promise<void> {
  if (forbiddenPlaces.length === 0 && !runtime.chat.unfinished?.forbiddenPlaces) return;
  await change(runtime, others => ({ ...others, forbiddenPlaces }));
}

/** "Back to the shop" is said without its address, also after a restart. */
export const keepTestedPlaces = (runtime: LeadAgent, testedPlaces: readonly TestedPlace[]): Promise<void> =>
  change(runtime, others => ({ ...others, testedPlaces }));

/** The message that says where may be taken back. */
export const keepMove = (runtime: LeadAgent, { initialUrl, replacedUrl }: SessionConfig): Promise<void> =>
  change(runtime, ({ moves = [], ...others }) => {
    const at = runtime.turn.messageAt ?? Date.now();
    return { ...others, moves: [...moves, { at, initialUrl, replacedUrl }] };
  });

/** Nobody waits for it to close. */
export function closeBrowser(runtime: LeadAgent, browserId: string): void {
  runtime.baseDeps.computerUseService?.cleanupSession(browserId).catch(error => {
    const details = { browserId, error: messageOf(error) };
    runtime.log('warn', 'CoordinatorRuntime', "An agent's browser could not be closed", details);
  });
}

/** So that no area of the scope is forgotten when its test breaks off. */
export const keepApprovedPlans = (
  runtime: LeadAgent,
  approved: ApprovedPlan[],
  approvedSince: number,
): Promise<void> => change(runtime, others => ({ ...others, approved, approvedSince }));

/** Otherwise the user has gone on to something else, and the rest of the scope is no part of that. */
export const isOfApprovedScope = ({ chat, turn }: LeadAgent, childId: string): boolean => {
  const area = areaLabelKey(turn.childStates.get(childId)?.label);
  return chat.unfinished?.approved?.some(({ plan }) => areaLabelKey(plan.area) === area) ?? false;
};

/**
 * Findings stand in the chat. What a child brings only now is for the next card. How a saved plan fares is known until it runs
 * again: no later card may be green beside one that fails.
 */
export async function forgetShownResults(runtime: LeadAgent): Promise<void> {
  const { childStates } = runtime.turn;
  // With the one that still waits for the user another agent goes on.
  const isShown = ({ id }: ChildState) =>
    childStates.get(id)?.endTime !== undefined && id !== runtime.chat.wait?.childId;
  await change(runtime, ({ children, approved: _, approvedSince: _since, ...others }) => ({
    ...others,
    children: children.filter(child => isRun(child) || !isShown(child)),
  }));
}

/** The user knows what came of them, and no card has to tell it. */
export const forgetResults = (runtime: LeadAgent, told: readonly ChildState[]): Promise<void> =>
  change(runtime, ({ children, ...others }) => ({
    ...others,
    children: children.filter(({ id }) => !told.some(child => child.id === id)),
  }));

/** The user takes back what was said from that time on. The first move that goes with it, if there is one. */
export async function forgetWorkSince(
  runtime: LeadAgent,
  session: ChatSession,
  time: number,
): Promise<Move | undefined> {
  const { chat } = runtime;
  chat.unfinished ??= readUnfinishedWork(session.unfinishedWork);
  if (chat.attachments.length === 0) chat.attachments = chat.unfinished.attachments ?? [];
  if (chat.attachments.length > 0) chat.attachments = await attachedBefore(runtime, time);
  const { moves = [] } = chat.unfinished;
  await change(
    runtime,
    ({
      asked = [],
      children,
      approved,
      approvedSince = 0,
      wait,
      waitSince = 0,
      places,
      placesSince = 0,
      ...kept
    }) => ({
      ...(kept.testedPlaces && { testedPlaces: kept.testedPlaces }),
      earlierTexts: kept.earlierTexts?.filter(({ at }) => at < time),
      forbiddenPlaces: kept.forbiddenPlaces?.filter(({ at }) => at < time),
      moves: moves.filter(({ at }) => at < time),
      asked: asked.filter(({ at }) => at < time),
      children: children.filter(({ startTime }) => startTime < time),
      ...(approved && approvedSince < time && { approved, approvedSince }),
      ...(wait && waitSince < time && { wait, waitSince }),
      ...(places && placesSince < time && { places, placesSince }),
    }),
  );
  chat.wait = chat.unfinished.wait;
  return moves.find(({ at }) => at >= time);
}

async function attachedBefore(
  { chat, sessionId, baseDeps }: LeadAgent,
  time: number,
): Promise<AttachmentMeta[]> {
  const messages = await baseDeps.chatRepo.listMessages(sessionId, { withOutlines: false });
  const { attachments = [] } =
    messages.findLast(each => each.timestamp < time && each.attachments?.length) ?? {};
  const known = [...chat.attachments, ...chat.earlierAttachments];
  return attachments.flatMap(({ id }) => known.find(file => file.id === id) ?? []);
}

/** This agent knows it at once, whatever the store does. Never fails. */
async function change(runtime: LeadAgent, changed: (work: UnfinishedWork) => UnfinishedWork): Promise<void> {
  const { chat, sessionId, baseDeps } = runtime;
  const { attachments, earlierAttachments } = chat;
  chat.unfinished = {
    ...changed(chat.unfinished ?? { children: [] }),
    ...(attachments.length > 0 && { attachments }),
    ...(earlierAttachments.length > 0 && { earlierAttachments: [...earlierAttachments] }),
  };
  try {
    await baseDeps.chatRepo.updateSessionFields(sessionId, { unfinishedWork: chat.unfinished });
  } catch (error) {
    const details = { error: messageOf(error) };
    runtime.log('error', 'CoordinatorRuntime', 'Unfinished work could not be stored', details);
  }
}
