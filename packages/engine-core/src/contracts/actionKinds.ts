// What each action on the app under test is, told once. Whoever treats some actions unlike others asks by kind, so that
// a new action is known everywhere. The browser's driver reads this as well, so it stays free of schemas.
import type { BrowserActionName } from './browserActions.ts';

export type ActionKind =
  /** Shows the app as it is. */
  | 'look'
  /** Shows it, too, since every session has an open browser; no agent looks that way on purpose. */
  | 'open'
  | 'wait'
  /** Waits for one text, which thereby becomes a check of the page. */
  | 'check'
  | 'scroll'
  /** Scrolls, turns pages or moves a slider. */
  | 'swipe'
  /** Another size of the view, to which the page adapts. */
  | 'resize'
  | 'navigate'
  | 'tab'
  /** Uses a control. */
  | 'click'
  /** Asks what can be done with a thing, and uses nothing yet. */
  | 'menu'
  | 'hover'
  /** A text of the agent's own. */
  | 'write'
  /** A stored secret, which the agent never sees. */
  | 'secret'
  | 'key'
  | 'drag'
  | 'upload'
  /** Asks the server or the device, past the screen. */
  | 'ask'
  /** May do anything, and mostly reads. */
  | 'script'
  /** Starts or stops the app, which stays what it is. */
  | 'launch'
  /** Brings the app, or takes it away with all that it knows. */
  | 'install';

/** What people do to an app by its own controls. */
export const INPUTS: readonly ActionKind[] = ['click', 'menu', 'drag', 'write', 'secret', 'key', 'upload'];

const BROWSER_ACTIONS: Record<BrowserActionName, ActionKind> = {
  open_web_browser: 'open',
  screenshot: 'look',
  full_page_screenshot: 'look',
  snapshot: 'look',
  switch_layout: 'resize',
  navigate: 'navigate',
  go_back: 'navigate',
  go_forward: 'navigate',
  switch_tab: 'tab',
  close_tab: 'tab',
  click_at: 'click',
  double_click_at: 'click',
  right_click_at: 'menu',
  hover_at: 'hover',
  drag_and_drop: 'drag',
  type_text_at: 'write',
  set_focused_input_value: 'write',
  type_project_credential_at: 'secret',
  key_combination: 'key',
  upload_file: 'upload',
  scroll_document: 'scroll',
  scroll_to_bottom: 'scroll',
  scroll_at: 'scroll',
  wait: 'wait',
  wait_for_element: 'check',
  http_request: 'ask',
  run_js: 'script',
};

const MOBILE_ACTIONS = {
  mobile_screenshot: 'look',
  mobile_tap: 'click',
  mobile_long_press: 'menu',
  mobile_swipe: 'swipe',
  mobile_type_text: 'write',
  mobile_type_credential: 'secret',
  mobile_press_button: 'key',
  mobile_open_url: 'navigate',
  mobile_launch_app: 'launch',
  mobile_stop_app: 'launch',
  mobile_restart_app: 'launch',
  mobile_install_app: 'install',
  mobile_uninstall_app: 'install',
  mobile_clear_app_data: 'install',
  mobile_list_installed_apps: 'ask',
} satisfies Record<string, ActionKind>;

export type MobileActionName = keyof typeof MOBILE_ACTIONS;

const kinds = new Map<string, ActionKind>(Object.entries({ ...BROWSER_ACTIONS, ...MOBILE_ACTIONS }));

/** Nothing for tools that do not act on the app. */
export const kindOf = (name: string): ActionKind | undefined => kinds.get(name);

const listed =
  (actions: Record<string, ActionKind>) =>
  (...wanted: ActionKind[]): ReadonlySet<string> =>
    new Set(Object.keys(actions).filter(name => wanted.includes(actions[name]!)));

/** The names of all actions of these kinds, in a browser and on a phone. */
export const actionsOf = listed({ ...BROWSER_ACTIONS, ...MOBILE_ACTIONS });
export const browserActionsOf = listed(BROWSER_ACTIONS);
export const mobileActionsOf = listed(MOBILE_ACTIONS);
