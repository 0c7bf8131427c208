import type { IBrowserHostService } from '@zorvanta/engine-core';
import type { MemberHandlers } from '@zorvanta/shared/channels';
import type { Emit } from './register.ts';

/** How to stop passing a session's frames on, by session id. */
export type ScreencastUnregisterMap = Map<string, () => void>;

export function createScreencastHandlers(
  load: () => Promise<IBrowserHostService>,
  emit: Emit,
  screencastUnregisterMap: ScreencastUnregisterMap,
): MemberHandlers<'screencast'> {
  return {
    'screencast:start': async sessionId => {
      const browser = await load();
      // A second start must not send each frame twice.
      stopForwarding(screencastUnregisterMap, sessionId);
      const unregister = browser.onScreencastFrame(sessionId, frame =>
        emit('screencast:frame', { sessionId, ...frame }),
      );
      screencastUnregisterMap.set(sessionId, unregister);
      await browser.startScreencast(sessionId);
      emit('screencast:started', { sessionId });
    },
    'screencast:stop': async sessionId => {
      stopForwarding(screencastUnregisterMap, sessionId);
      await (await load()).stopScreencast(sessionId);
      emit('screencast:stopped', { sessionId });
    },
  };
}

export function stopForwarding(screencastUnregisterMap: ScreencastUnregisterMap, sessionId: string): void {
  screencastUnregisterMap.get(sessionId)?.();
  screencastUnregisterMap.delete(sessionId);
}
