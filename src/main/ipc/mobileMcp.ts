/*
 * Hands the page's requests about phones on to the `agents` of what `load` gives, along with the
 * signal where a call can be ended early. `load` runs with a request and not when the handlers are
 * made, so making them starts nothing. Setting up a session takes another way, through a module
 * that is imported on demand, and puts its failures into words of its own.
 */
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { Phones } from '../phones/phones.ts';

export function createMobileMcpHandlers(load: () => Promise<Phones>): MemberHandlers<'mobileMcp'> {
  const agents = async () => (await load()).agents;
  return {
    'mobile-mcp:connect': async () => (await agents()).connect(),
    'mobile-mcp:disconnect': async () => (await agents()).disconnect(),
    'mobile-mcp:set-device': async ({ sessionId, deviceId }) =>
      (await agents()).setDevice(sessionId, deviceId),
    'mobile-mcp:call-tool': async ({ sessionId, name, args }, signal) =>
      (await agents()).callTool(sessionId, name, args, signal),
    'mobile-mcp:get-screen-size': async ({ sessionId }, signal) =>
      (await agents()).getScreenSize(sessionId, signal),
    'mobile-mcp:take-screenshot': async ({ sessionId }, signal) =>
      (await agents()).takeScreenshot(sessionId, signal),
    'mobile-mcp:get-active-device': async ({ sessionId }) => (await agents()).getActiveDevice(sessionId),
    'mobile-mcp:clear-focused-input': async ({ sessionId }, signal) =>
      (await agents()).clearFocusedInput(sessionId, signal),
    'mobile-mcp:release': async ({ sessionId }) => (await agents()).release(sessionId),
    'mobile-session:initialize': async ({ sessionId, ...config }, signal) => {
      // The import and `load` stand inside, so their failures get the same words; without `await`
      // on the return, a rejection of the set-up would slip past the `catch`.
      try {
        const { initializeSession } = await import('../phones/mobileSession.ts');
        return await initializeSession(await load(), sessionId, config, signal);
      } catch (error) {
        // A call that was ended fails with the signal's own reason, not as a device that could not
        // be initialized.
        signal?.throwIfAborted();
        // Not every tool says that it speaks of a device, and the user is told what to do about that one.
        throw new Error(`Failed to initialize device: ${error instanceof Error ? error.message : error}`, {
          cause: error,
        });
      }
    },
  };
}
