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
    '- Points count from 0 to 1000 across the screen and down. Aim at the middle of a control, after you have scrolled it wholly into view.',
    !visionOnly &&
      '- With the picture after an action comes a list of elements and their points, which are more exact than your own estimate. It can hold elements of earlier screens: only what the picture shows is there.',
    '- Where PROJECT MEMORY has a point for a control of this screen, take that one: it has worked before.',
    '- A field has to be tapped before you type into it. Codes and PINs are typed like any other text.',
    '- Fill in a form with one answer: tap, type, tap, type, the last with `submit`. Only the last action brings a picture, so stay on one screen. If the keyboard covers a button, press ENTER.',
    `- ${WAY_BACK[platform]} An app that hangs is opened again with \`mobile_restart_app\`.`,
    '- Move through the app by its own menus, tabs and links. `mobile_open_url` is for addresses that the user gave or the app shows.',
  );

const WAY_BACK = {
  android: 'BACK leads back.',
  ios: 'There is no back button: swipe right with `from_x` 0.',
};

/** How to tell a slow app, a missed tap and a broken control apart. */
export const PHONE_TROUBLE_PROMPT = section(
  'WHEN NOTHING SEEMS TO HAPPEN',
  'That no error came does not mean that it worked: something on the screen has to show it. If nothing does, go through this in order.',
  '1. The control looks dimmed: something is still missing, such as a required field. That is no defect.',
  '2. The app may be slow: look again with `mobile_screenshot`.',
  '3. You may have missed: tap at two other places of the control, at least 50 apart. If again nothing comes, it is broken.',
);
