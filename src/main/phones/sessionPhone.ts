import type { MobileSessionConfig, ScreenSize } from '@zorvanta/engine-core';
import type { Trail } from './trail.ts';

/** The phone that a session works with. */
export interface SessionPhone {
  deviceId: string;
  avdName: string | null;
  platform: 'android' | 'ios' | null;
  /** What the session is there for. */
  config?: MobileSessionConfig;
  /** How often apps may have ended for other reasons than their own: the phone was lost, or the system has ended them. */
  ends?: number;
  /** The app that was open when the session last looked; it aims at what it has seen there. */
  seenApp?: string;
  /** Through the app under test. */
  trail?: Trail;
  /** A stored secret was typed into an app, and not into a browser, whose address tells by itself whether it may have one. */
  hasSecret?: boolean;
  /** Whether the keyboard was there when the session last looked. */
  hasSeenKeyboard?: boolean;
  /** As it is held upright, or as the phone's maker sees it. */
  size?: ScreenSize;
  /** How the last picture lay. */
  isWide?: boolean;
  /** How the phone says that it lies by now, and how it did when the session last looked. */
  liesWide?: boolean;
  sawWide?: boolean;
}
