import { ACTION_NARRATION } from '../actionNarration.ts';
import { section } from '../section.ts';

export interface PhoneView {
  platform: 'android' | 'ios';
  /** The agent works from screenshots alone, without a list of the elements on the screen. */
  visionOnly: boolean;
}

/** How an agent operates a phone, and what it is shown of it. */
export const buildPhoneActingSection = ({ platform, visionOnly }: PhoneView): string =>
  section(
    'ACTING ON THE PHONE',
    ACTION_NARRATION,
    '- Points count from 0 to 1000 across the screen and down. Scroll a control wholly into view, and aim at its middle.',
    !visionOnly &&
      '- The picture comes with a list of elements. Its points are more exact than your estimate, but only what the picture shows is there.',
    '- Points that PROJECT MEMORY has for this screen have worked before: take them.',
    '- Tap a field before you type into it, and fill in a form with one answer: tap, type, tap, type, the last with `submit`. Only that one brings a picture, so stay on one screen. Codes and PINs are typed in one go.',
    '- Lines under "[Between screenshots]" came and went before the picture.',
    `- ${WAY_BACK[platform]}`,
    '- You cannot turn the phone, double-tap, hold and drag, pinch or give a fingerprint: that stays untested.',
    "- Leave calls and alarms to the phone's owner, and look again later.",
    '- Move through the app by its own controls. `mobile_open_url` is for addresses that the user gave or the app shows.',
  );

/** An Android phone tells by itself when an app was only brought back to the front. */
const WAY_BACK = {
  android: 'BACK leads back, or first puts the keyboard away.',
  ios: 'There is no back button: swipe right with `from_x` 0. ENTER puts the keyboard away. HOME closes no app: `mobile_restart_app` does.',
};

/** How to tell a slow app, a missed tap and a broken control apart. */
export const PHONE_TROUBLE_PROMPT = section(
  'WHEN NOTHING SEEMS TO HAPPEN',
  'Something on the screen has to show that it worked. If nothing does, in this order:',
  '1. A dimmed control waits for something, such as a required field.',
  '2. The app may be slow: look again.',
  '3. You may have missed: tap at two other places of the control, at least 50 apart. If again nothing comes, it is broken.',
);
