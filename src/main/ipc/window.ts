import type { MemberHandlers } from '@zorvanta/shared/channels';

/** The main window as its own buttons need it. Without a window each of these does nothing. */
export interface WindowControl {
  minimize(): Promise<void>;
  /** Restores the previous size when the window is maximised already. */
  toggleMaximize(): Promise<void>;
  close(): Promise<void>;
}

export function createWindowHandlers(window: WindowControl): MemberHandlers<'windowControls'> {
  return {
    'window:minimize': () => window.minimize(),
    'window:maximize': () => window.toggleMaximize(),
    'window:close': () => window.close(),
  };
}
