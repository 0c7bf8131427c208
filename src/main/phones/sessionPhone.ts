import type { ScreenSize } from '@zorvanta/engine-core';

/** The phone that a session works with. */
export interface SessionPhone {
  deviceId: string;
  avdName: string | null;
  platform: 'android' | 'ios' | null;
  /** As it is held upright, or as the phone's maker sees it. */
  size?: ScreenSize;
  /** How the last picture lay. */
  isWide?: boolean;
}
