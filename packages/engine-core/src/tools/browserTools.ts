// What the engine knows about browser actions by their name alone.
import { browserActionTools, browserActionToolsSnapshotOnly } from './browserToolDefs.ts';
import { toDeclarations, withIntentFields } from './defineTool.ts';

export const BASE_BROWSER_ACTIONS = toDeclarations(browserActionTools);
export const BROWSER_ACTIONS_WITH_INTENT = toDeclarations(browserActionTools.map(withIntentFields));
export const BASE_BROWSER_ACTIONS_SNAPSHOT_ONLY = toDeclarations(browserActionToolsSnapshotOnly);
export const BROWSER_ACTIONS_WITH_INTENT_SNAPSHOT_ONLY = toDeclarations(
  browserActionToolsSnapshotOnly.map(withIntentFields),
);
export {
  BASE_BROWSER_ACTIONS as BROWSER_ACTIONS,
  BASE_BROWSER_ACTIONS_SNAPSHOT_ONLY as BROWSER_ACTIONS_SNAPSHOT_ONLY,
};

export const BROWSER_ACTION_NAMES: ReadonlySet<string> = new Set(browserActionTools.map(({ name }) => name));

/** False for "snapshot", which is a way of looking and no step of a test. */
export const isBrowserAction = (name: string): boolean => BROWSER_ACTION_NAMES.has(name);

/** Waits for one text, which thereby becomes a check of the page. Old conversations know the second name. */
export const VERIFICATION_WAIT_TOOLS: ReadonlySet<string> = new Set(['wait_for_element', 'wait_for_text']);
export const WAIT_TOOLS: ReadonlySet<string> = new Set(['wait', ...VERIFICATION_WAIT_TOOLS]);

/** They leave the page as it is, but for one field. */
export const FIELD_WRITES: ReadonlySet<string> = new Set([
  'type_text_at',
  'type_project_credential_at',
  'set_focused_input_value',
]);

/** After these the agent sees another screen, so what it noticed on the last one has to be noted before. */
export const OBSERVATION_STATE_CHANGING_WEB_ACTIONS: ReadonlySet<string> = new Set([
  'click_at',
  'double_click_at',
  'navigate',
  'go_back',
  'go_forward',
  'switch_tab',
]);

const CREDENTIAL_ACTIONS: ReadonlySet<string> = new Set([
  'type_project_credential_at',
  'mobile_type_credential',
]);
export const isCredentialAction = (name: string): boolean => CREDENTIAL_ACTIONS.has(name);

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

const WEB_ADDRESS = /https?:\/\/[^\s<>"{}|\\^`[\]]+/i;
/** Of the sentence around an address, or of its mark-up. */
const CLOSING_MARKS = `.,;:!?)'’”*`;

export function extractFirstUrl(text: string): string | undefined {
  const address = WEB_ADDRESS.exec(text)?.[0];
  if (!address) return undefined;
  let end = address.length;
  while (CLOSING_MARKS.includes(address[end - 1]!) && !closesOwnBracket(address.slice(0, end))) end -= 1;
  return address.slice(0, end);
}

/** As in https://wiki.test/Mug_(cup) */
const closesOwnBracket = (address: string): boolean => /\([^()]*\)$/.test(address);

export function extractUrlFromMemory(items: readonly { text: string }[]): string | undefined {
  for (const { text } of items) {
    const url = extractFirstUrl(text);
    if (url) return url;
  }
  return undefined;
}
