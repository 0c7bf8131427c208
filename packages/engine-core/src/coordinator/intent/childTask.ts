// What the Coordinator's own code, and not its model, tells an Explorer to do.
import type { PlanItem } from '../../contracts/checkpoints.ts';
import { broadenScopeForSignup } from '../../scope/navigationScope.ts';
import { comparableUrl, sameHttpOrigin } from './explicitUrl.ts';

/**
 * Shared by the mobile and the web prompt, so its wording has to suit both.
 */
const AUTH_PAGES =
  'When a page shows a "Sign up", "Register", "Create account", "Forgot password" or "Reset password" link, in whatever language, you MUST click it and map what opens as an area of its own: only login and sign-up pages lead there, and these links are no external ones.';
/**
 * Goes into the web prompt alone. The exception for "#/" matters for apps that keep their routes
 * in the fragment: without it their pages would be passed over as mere anchors.
 */
const ANCHOR_LINKS =
  'Do not click links that begin with "#" (such as "#features" or "#pricing"): they only scroll the page. Go on with the next link to a path (such as "/pricing"), and do not map sections of a page as areas. Links that begin with "#/" do lead to pages.';

/**
 * Picks one of two lists of sentences and joins it into a single paragraph. With `isMobile` the
 * `targetUrl` goes unused, because that agent launches the app instead of visiting an address.
 */
export function buildDiscoveryPrompt(targetUrl: string, isMobile = false): string {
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

interface PlanPromptOptions {
  isMobile: boolean;
  /** Typed by the user after the app was explored. */
  latestExplicitUrl?: string;
  /** The typed address takes the place of the plan's own. */
  overrideWithLatestExplicitUrl?: boolean;
}

/** One planned area as a child's task and scope. */
export function buildChildPromptFromPlan(
  plan: PlanItem,
  { isMobile, latestExplicitUrl, overrideWithLatestExplicitUrl }: PlanPromptOptions,
): { prompt: string; scope: string[] } {
  // A missing or blank name still has to read well in the prompt, and it may become the scope as
  // well.
  const area = plan.area?.trim() || 'target area';
  // An empty list yields no text, so that no "Focus on:" stands there without goals below it.
  const goals = plan.focus?.length ? `\n\nFocus on:\n${plan.focus.map(goal => `- ${goal}`).join('\n')}` : '';
  const skip = plan.skip?.trim() ? `\n\nSkip: ${plan.skip.trim()}` : '';
  const task = `${goals}${skip}\n\nReport what you found, any issues encountered, and include draftTestCase + coverage in your report.`;
  // Returns before any address is looked at: for a mobile app neither the plan's URL nor a typed
  // one has an effect.
  if (isMobile) return { prompt: `Navigate to the ${area} screen and test it.${task}`, scope: [area] };

  const isCorrected = !!latestExplicitUrl && sameHttpOrigin(plan.url, latestExplicitUrl);
  const overrides = isCorrected && overrideWithLatestExplicitUrl === true;
  const url = overrides ? latestExplicitUrl : plan.url;
  const opening = url
    ? `Navigate to ${url} and test the ${area} area.`
    : `Find the ${area} area and test it.`;
  // When both addresses compare as equal there is nothing to correct, and the notice is left out
  // even if the override is set.
  const notice =
    isCorrected && comparableUrl(plan.url, latestExplicitUrl) !== comparableUrl(latestExplicitUrl)
      ? correctionNotice(plan.url, latestExplicitUrl, overrides)
      : '';
  // The scope is built from the same `url` that opens the prompt, so after an override both point
  // to the typed address. Without an address the area's name takes its place.
  return {
    prompt: `${opening}${notice}${task}`,
    scope: broadenScopeForSignup(plan, [url || area]),
  };
}

const correctionNotice = (planUrl: string, typedUrl: string, overrides: boolean): string =>
  `\n\nLatest user-supplied same-origin URL/path correction: ${typedUrl}. ${
    overrides
      ? `Start from this corrected URL instead of the earlier checkpoint URL ${planUrl}. Preserve the supplied path unless runtime evidence proves it invalid.`
      : `If ${planUrl} returns 404 or appears stale, try the supplied URL or ask a concise clarification before reporting a missing-route defect.`
  }`;
