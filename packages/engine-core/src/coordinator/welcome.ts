/*
 * Turns the project's configured address into a first test run and books it as a chat turn whose
 * goal is that address. The start is noted first, then the address enters the conversation, then
 * testing runs or is skipped, and last the completion is noted and the turn drained and concluded.
 * `whyNoWelcome` reads the address through the same `addressOf`, so both agree on what counts as
 * one.
 */
import type { ChatSession } from '@zorvanta/shared-types';
import { postUserMessage } from '../ground/postMessage.ts';
import { ensureUrlProtocol } from '../scope/navigationScope.ts';
import { discoverAndTest } from './carryOut.ts';
import { noteRouting } from './chat/routing.ts';
import { addUserEntry } from './conversation/openConversation.ts';
import { concludeTurn, postLoopDrain } from './findings/afterLoop.ts';
import { refusedGenericTarget, tellGenericTargetSkipped } from './hearing/genericTarget.ts';
import type { LeadAgent } from './lead.ts';

/** The first look around in a new project, before the user has written anything. */
export async function startWelcomeBootstrap(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn } = runtime;
  const url = addressOf(session);
  Object.assign(turn, { goal: url, lane: 'coordinator', scope: 'broad' });
  // A start time noted by an earlier run is kept; only without one does the clock count.
  const { bootstrapStartedAt = Date.now() } = session.routingContext ?? {};
  // The chat begins no second first look.
  await noteRouting(runtime, session, { bootstrapStartedAt, routingMode: 'mapper_then_coordinator' });
  await writeAddress(runtime, session, url);

  // A refused host skips the testing only: completion is still noted and the turn still concluded.
  const host = refusedGenericTarget(runtime, session);
  if (host) await tellGenericTargetSkipped(runtime, session, host);
  else await discoverAndTest(runtime, session, { url, invalidUrlText: describeInvalidUrl(url) });
  await noteRouting(runtime, session, { bootstrapCompletedAt: Date.now() });
  await postLoopDrain(runtime, session);
  await concludeTurn(runtime, session);
}

/** What speaks against a first look, if anything does. */
export const whyNoWelcome = (session: ChatSession): string | undefined =>
  addressOf(session) ? undefined : 'No target URL configured for welcome bootstrap';

function addressOf({ config }: ChatSession): string {
  const url = ensureUrlProtocol(config.initialUrl ?? '');
  // A blank page counts as no address, and the empty string makes `whyNoWelcome` give its reason.
  return url === 'about:blank' ? '' : url;
}

const describeInvalidUrl = (url: string): string =>
  `The URL \`${url}\` doesn't look like a valid web address — it has no recognizable hostname. Please provide a complete URL (for example \`https://your-app.example.com\`) and try again.`;

/** As if the user had sent it. A repeated first look finds it there. */
async function writeAddress(runtime: LeadAgent, session: ChatSession, url: string): Promise<void> {
  const { turn } = runtime;
  // Any user message counts here, not just the address, and `messageAt` then stays as it is.
  if (turn.messages.some(({ role }) => role === 'user')) return;
  const { timestamp } = await postUserMessage(runtime, url);
  turn.messageAt = timestamp;
  await addUserEntry(runtime, session, url);
}
