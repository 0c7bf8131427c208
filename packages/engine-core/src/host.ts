// What the host process adds to the engine: everything here may need Node.
export type { ActionCall, ActionOutcome } from './browser/actions/action.ts';
export * from './browser/basePlaywrightService.ts';
export { typeCredential } from './browser/fields/typeCredential.ts';
export { type ExtensionBrowser, startExtensionBrowser } from './browser/sessions/extensionBrowser.ts';
export type { SessionOfContext } from './browser/sessions/heldSession.ts';
export * from './index.ts';
