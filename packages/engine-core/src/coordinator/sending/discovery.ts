// An agent looks around the whole app.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ExplorerResult } from '../../contracts/explorer.ts';
import { isFileProtocolUrl, isOpenableUrl } from '../../scope/navigationScope.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import type { LeadAgent } from '../lead.ts';
import { showBarrier } from './barrier.ts';
import { buildDiscoveryStoppedSummary } from './discoveryStopped.ts';
import { spawn } from './spawn.ts';

export interface DiscoveryRequest {
  url: string;
  /** In the user's words; absent when nobody has written anything yet. */
  request?: string;
  /** Shown when nothing can be reached by the address. */
  invalidUrlText: string;
}

/** Nothing when there is no scope to present: then the user knows why. */
export async function lookAround(
  runtime: LeadAgent,
  session: ChatSession,
  { url, invalidUrlText }: DiscoveryRequest,
): Promise<ExplorerResult | undefined> {
  const { turn, runState } = runtime;
  const tell = (text: string) => emitCoordinatorMessage(runtime, session, text);
  const allowLocalFileUrls = runtime.baseDeps.computerUseService?.allowsLocalFileUrls?.() === true;
  if (!isOpenableUrl(url, { allowLocalFileUrls })) {
    await tell(isFileProtocolUrl(url) ? describeFileUrl(url) : invalidUrlText);
    return undefined;
  }
  const prompt = buildDiscoveryPrompt(url, session.config.platform === 'mobile');
  const args = { type: 'explorer' as const, label: 'Discovery', prompt, scope: [url], is_discovery: true };
  const outcome = await spawn(runtime, { session, args });
  const tellFailed = (reason: string) =>
    tell(`I couldn't look around at ${url}: ${reason}\n\nReply "continue" to retry.`);
  if (outcome.kind === 'refused') return void (await tellFailed(outcome.reason));

  const { result } = outcome.child;
  if (turn.signal.aborted) {
    // Whoever writes on has other worries.
    if (result && runState.getStopReason() === 'user_stopped')
      await tell(buildDiscoveryStoppedSummary(url, result));
    return undefined;
  }
  // The user was asked for what is missing.
  if (turn.isPaused || !result) return undefined;
  const { status, summary, issues, discoveredAreas = [] } = result;
  if (status === 'completed' && discoveredAreas.length + issues.length > 0) return result;
  if (await showBarrier(runtime, session)) return undefined;
  runtime.log('warn', 'CoordinatorRuntime', 'Discovery failed — skipping scope checkpoint', { url, status });
  // The start page alone is no map: then the failure is what matters.
  if (status === 'error' && discoveredAreas.length < 2 && issues.length === 0) await tellFailed(summary);
  else if (discoveredAreas.length + issues.length > 0) await tell(buildDiscoveryStoppedSummary(url, result));
  else await tell(describeUnreachable(url, summary));
  return undefined;
}

const describeUnreachable = (url: string, reason: string): string =>
  `Discovery couldn't reach ${url}: ${reason}\n\nPlease verify the URL is correct and reachable, then send another message.`;

const describeFileUrl = (url: string): string =>
  `Local file URLs like \`${url}\` need the Zorvanta desktop app's local execution — the cloud browser has no access to your computer's filesystem. Open this file in the desktop app, or serve its folder over a local http:// server and use that URL.`;

// ---- What it is told

const AUTH_PAGES =
  'When a page shows a "Sign up", "Register", "Create account", "Forgot password" or "Reset password" link, in whatever language, you MUST click it and map what opens as an area of its own: only login and sign-up pages lead there, and these links are no external ones.';
const ANCHOR_LINKS =
  'Do not click links that begin with "#" (such as "#features" or "#pricing"): they only scroll the page. Go on with the next link to a path (such as "/pricing"), and do not map sections of a page as areas. Links that begin with "#/" do lead to pages. Where everything has one address, each view that a menu, tab or button opens counts as a page.';

function buildDiscoveryPrompt(targetUrl: string, isMobile = false): string {
  const sentences = isMobile
    ? [
        'Launch the app. Explore all reachable screens by tapping navigation tabs, menu items and buttons.',
        'Note of each screen its name, what it contains (forms, lists, buttons, inputs) and whether it requires authentication.',
        AUTH_PAGES,
        'Do NOT leave the app. Report ALL screens you found. Include discoveredAreas in your report with structured data for each screen.',
      ]
    : [
        `Visit the page at ${targetUrl}. Click every navigation link visible ON THAT PAGE to map the site structure.`,
        AUTH_PAGES,
        ANCHOR_LINKS,
        'Note of each page its URL, what it contains (forms, content, interactive elements) and whether it requires authentication.',
        'Do NOT follow external links or guess URLs. Report ALL pages you found. Include discoveredAreas in your report with structured data for each page.',
      ];
  return sentences.join(' ');
}
