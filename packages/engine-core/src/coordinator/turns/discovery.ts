// A look around the whole app, and the scope that follows from it.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { resultFirstDiscoveryEnabled } from '../../featureFlags.ts';
import { isFileProtocolUrl, isValidDiscoveryUrl } from '../../scope/navigationScope.ts';
import { showBarrier } from '../checkpoints/findings.ts';
import { spawn } from '../children/spawn.ts';
import { runModelLoop } from '../conversation/modelLoop.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { addInstruction } from '../conversation/openConversation.ts';
import type { CoordinatorRuntime } from '../coordinatorRuntime.ts';
import { executeCapturedScope } from '../fanOut/capturedScope.ts';
import { buildDiscoveryPrompt } from '../intent/childTask.ts';
import { buildDiscoveryStoppedSummary } from './discoveryStopped.ts';

/**
 * Whether `request` is undefined decides three things together: the text given to the model loop,
 * the origins that areas are to get, and `hasUserScope`. An empty string still counts as a request
 * in all three.
 */
interface DiscoveryRequest {
  url: string;
  /** In the user's words; absent when nobody has written anything yet. */
  request?: string;
  /** Shown when nothing can be reached by the address. */
  invalidUrlText: string;
}

/** Maps the app, lets the model present its scope and tests the riskiest areas, unless the user wants to approve them. */
export async function discoverAndTest(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  { url, request, invalidUrlText }: DiscoveryRequest,
): Promise<void> {
  // Comparing with `true` turns a missing service or a missing method into a plain "no".
  const allowLocalFileUrls = runtime.baseDeps.computerUseService?.allowsLocalFileUrls?.() === true;
  if (!isValidDiscoveryUrl(url, { allowLocalFileUrls })) {
    // A file address gets its own explanation, because the caller's text about a malformed address
    // would not tell the user what to do.
    const text = isFileProtocolUrl(url) ? describeFileUrl(url) : invalidUrlText;
    return emitCoordinatorMessage(runtime, session, text);
  }
  const found = await lookAround(runtime, session, url);
  if (!found) return;
  const runsAtOnce = resultFirstDiscoveryEnabled(session);
  // Has to come before the loop, which presents the scope from the areas that this puts into the
  // conversation.
  await addInstruction(runtime, session, describeTask({ url, request, runsAtOnce }), [describeAreas(found)]);
  await runModelLoop(runtime, session, request ?? 'Present the scope of the app', 'afterDiscovery');
  await executeCapturedScope(runtime, session, { hasUserScope: request !== undefined });
}

const describeFileUrl = (url: string): string =>
  `Local file URLs like \`${url}\` need the Zorvanta desktop app's local execution — the cloud browser has no access to your computer's filesystem. Open this file in the desktop app, or serve its folder over a local http:// server and use that URL.`;

/** Nothing when there is no scope to present: then the user knows why. */
async function lookAround(
  runtime: CoordinatorRuntime,
  session: ChatSession,
  url: string,
): Promise<ExplorerResult | undefined> {
  const { turn, runState } = runtime;
  const prompt = buildDiscoveryPrompt(url, session.config.platform === 'mobile');
  const args = { type: 'explorer' as const, label: 'Discovery', prompt, scope: [url], is_discovery: true };
  const outcome = await spawn(runtime, { session, args });
  const tell = (text: string) => emitCoordinatorMessage(runtime, session, text);
  const tellFailed = (reason: string) =>
    tell(`I couldn't look around at ${url}: ${reason}\n\nReply "continue" to retry.`);
  // `void` drops the value but still waits for the message, so a refused spawn ends as undefined
  // like the other cases without a scope.
  if (outcome.kind === 'refused') return void (await tellFailed(outcome.reason));

  const { result } = outcome.child;
  // Asked before the result is judged, or a stopped discovery would be told as a failed one. What
  // was found until then is summed up only if the user stopped it.
  if (turn.signal.aborted) {
    // Whoever writes on has other worries.
    if (result && runState.getStopReason() === 'user_stopped')
      await tell(buildDiscoveryStoppedSummary(url, result));
    return undefined;
  }
  // The user was asked for what is missing.
  if (turn.isPaused || !result) return undefined;
  const { status, summary, issues, discoveredAreas = [] } = result;
  // Issues alone are enough: a completed run with 0 areas and 1 issue goes on to the scope, while
  // one with neither falls through to the messages below.
  if (status === 'completed' && discoveredAreas.length + issues.length > 0) return result;
  // When a barrier is shown, it takes the place of the failure texts below.
  if (await showBarrier(runtime, session)) return undefined;
  // Three endings remain. An error with 1 area and no issue is told as a failure with a retry; an
  // error with 1 area and 1 issue gets the summary of what was found; a run that found nothing and
  // reports no error, even a completed one, is told as unreachable.
  runtime.log('warn', 'CoordinatorRuntime', 'Discovery failed — skipping scope checkpoint', { url, status });
  // The start page alone is no map: then the failure is what matters.
  if (status === 'error' && discoveredAreas.length < 2 && issues.length === 0) await tellFailed(summary);
  else if (discoveredAreas.length + issues.length > 0) await tell(buildDiscoveryStoppedSummary(url, result));
  else await tell(describeUnreachable(url, summary));
  return undefined;
}

const describeUnreachable = (url: string, reason: string): string =>
  `Discovery couldn't reach ${url}: ${reason}\n\nPlease verify the URL is correct and reachable, then send another message.`;

const RUNS_AT_ONCE =
  'Present the SCOPE checkpoint now from the discovered areas. Its riskiest areas are then tested at once, and you are asked for the findings: do NOT re-run discovery, and do not wait for the user.';
const WAITS = 'Present the SCOPE checkpoint now from the discovered areas. Do NOT re-run discovery.';

/**
 * The areas may be absent when only issues were found; the default makes the model read `[]`
 * instead of the word "undefined".
 */
const describeAreas = ({ summary, discoveredAreas = [] }: ExplorerResult): string =>
  `Discovery summary: ${summary}\nDiscovered areas JSON:\n${JSON.stringify(discoveredAreas)}`;

interface ScopeTask {
  url: string;
  request?: string;
  runsAtOnce: boolean;
}

/**
 * Both checks of `request` must agree, or the model would be told to mark areas as the user's
 * without having a request to compare them with. For "test the login", a login area gets
 * `user_scope` and a discovered cart gets `discovered`.
 */
const describeTask = ({ url, request, runsAtOnce }: ScopeTask): string =>
  [
    `Discovery of ${url} is complete.`,
    request === undefined ? 'The user has not sent a chat message yet.' : `Original user request: ${request}`,
    runsAtOnce ? RUNS_AT_ONCE : WAITS,
    request === undefined
      ? "The user has not stated a scope, so mark every area origin='discovered'."
      : "Every area that the request names, even a small one, gets origin='user_scope'; everything else gets origin='discovered'. A request for the whole app names none.",
  ].join('\n');
