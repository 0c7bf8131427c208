// Which tool of the device server carries out an agent's action, and with what.
import type { MobileConfig } from '@zorvanta/shared-types';
import type { MobileMcpToolResult } from '../contracts/mobileService.ts';

type Args = Record<string, unknown>;

export interface ServerCall {
  tool: string;
  args: Args;
}

const SERVER_CALLS: Record<string, (args: Args, app: MobileConfig) => ServerCall> = {
  mobile_screenshot: () => ({ tool: 'mobile_take_screenshot', args: {} }),
  mobile_tap: ({ x, y }) => ({ tool: 'mobile_click_on_screen_at_coordinates', args: { x, y } }),
  mobile_long_press: ({ x, y, duration_ms }) => ({
    tool: 'mobile_long_press_on_screen_at_coordinates',
    args: { x, y, duration: duration_ms ?? 1000 },
  }),
  mobile_swipe: ({ direction, from_x, from_y, distance }) => ({
    tool: 'mobile_swipe_on_screen',
    args: { direction, ...given({ x: from_x, y: from_y, distance }) },
  }),
  mobile_type_text: ({ text, submit = false }) => ({
    tool: 'mobile_type_keys',
    args: { text, submit, replace: true },
  }),
  mobile_type_credential: ({ projectId, credentialName, submit = false, hosts }, { appIdentifier }) => ({
    tool: 'mobile_type_credential',
    args: { projectId, credentialName, submit, ...given({ app: appIdentifier || undefined, hosts }) },
  }),
  mobile_press_button: ({ button }) => ({ tool: 'mobile_press_button', args: { button } }),
  mobile_open_url: ({ url }) => ({ tool: 'mobile_open_url', args: { url } }),
  mobile_launch_app: ({ packageName }) => ({ tool: 'mobile_launch_app', args: { packageName } }),
  mobile_install_app: (_, app) => ({ tool: 'mobile_install_app', args: { path: appFileOf(app) } }),
  mobile_uninstall_app: (_, app) => ({
    tool: 'mobile_uninstall_app',
    // Without a file from which it comes back, the app stays.
    args: { bundle_id: appIdentifierOf(app), ...given({ path: app.appPath || app.apkPath }) },
  }),
  mobile_stop_app: (_, app) => ({
    tool: 'mobile_terminate_app',
    args: { packageName: appIdentifierOf(app) },
  }),
  mobile_list_installed_apps: () => ({ tool: 'mobile_list_apps', args: {} }),
};

export function serverCallFor(actionName: string, args: Args, app: MobileConfig = {}): ServerCall {
  const serverCall = Object.hasOwn(SERVER_CALLS, actionName) && SERVER_CALLS[actionName];
  if (!serverCall) throw new Error(`Unknown mobile action: ${actionName}`);
  return serverCall(args, app);
}

/** The server takes an empty name without complaint and does nothing. */
export function appIdentifierOf(app: MobileConfig | undefined): string {
  if (!app?.appIdentifier) throw new Error('No app identifier configured');
  return app.appIdentifier;
}

function appFileOf({ appPath, apkPath }: MobileConfig): string {
  const path = appPath || apkPath;
  if (!path) throw new Error('No app file configured');
  return path;
}

function given(args: Args): Args {
  return Object.fromEntries(
    Object.entries(args).filter(([, value]) => value !== undefined && value !== null),
  );
}

// ---- Answers ----

export function textInAnswer({ content }: MobileMcpToolResult): string | undefined {
  return content.find(item => item.type === 'text')?.text;
}

/** What the server says about an action. Throws it when the action failed. */
export function answerOf(result: MobileMcpToolResult): string | undefined {
  const text = textInAnswer(result);
  if (result.isError) throw new Error(text || 'The device refused the action');
  return text;
}
