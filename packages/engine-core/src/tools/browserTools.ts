// What the engine knows about browser actions by their name alone.
import { actionsOf, browserActionsOf, kindOf } from '../contracts/actionKinds.ts';
import { extractHttpUrls } from '../scope/navigationScope.ts';
import { browserActionTools } from './browserToolDefs.ts';

export const BROWSER_ACTION_NAMES: ReadonlySet<string> = new Set(browserActionTools.map(({ name }) => name));

/** False for "snapshot", which is a way of looking and no step of a test. */
export const isBrowserAction = (name: string): boolean => BROWSER_ACTION_NAMES.has(name);

/** Waits for one text, which thereby becomes a check of the page. Old conversations know the second name. */
export const VERIFICATION_WAIT_TOOLS: ReadonlySet<string> = new Set([...actionsOf('check'), 'wait_for_text']);
export const WAIT_TOOLS: ReadonlySet<string> = new Set([...actionsOf('wait'), ...VERIFICATION_WAIT_TOOLS]);

/** After these the agent sees another screen, so what it noticed on the last one has to be noted before. */
export const OBSERVATION_STATE_CHANGING_WEB_ACTIONS: ReadonlySet<string> = new Set([
  ...browserActionsOf('click', 'navigate'),
  // Who closes a tab is done with it.
  'switch_tab',
]);

export const isCredentialAction = (name: string): boolean => kindOf(name) === 'secret';

/** Secrets are looked up by project. A project that the model names is replaced, so that it reaches no other one. */
export function injectProjectIdIfCredentialAction(
  name: string,
  args: Record<string, unknown>,
  projectId: string | undefined,
): Record<string, unknown> {
  return isCredentialAction(name) ? { ...args, projectId } : args;
}

const labels = new Map(browserActionTools.map(({ name, label }) => [name, label]));

/** What the user reads while an action runs. */
export const formatActionName = (name: string): string => labels.get(name) ?? name.replaceAll('_', ' ');

export const extractFirstUrl = (text: string): string | undefined => extractHttpUrls(text)[0];

export function extractUrlFromMemory(items: readonly { text: string }[]): string | undefined {
  for (const { text } of items) {
    const url = extractFirstUrl(text);
    if (url) return url;
  }
  return undefined;
}
