/*
 * Builds the part of a prompt that tells an agent how to operate a phone: its tools, the rules for
 * tapping and typing, then scrolling, and last the shared narration text. The platform name picks
 * one of two word tables, and the lines that differ between platforms either read from that table
 * or compare it by identity. Whether the agent also gets an element list decides which text on
 * screenshots goes in. The tables and the scrolling part are constants declared below the
 * function, so it can be called only after the module has finished loading.
 */
import { ACTION_NARRATION_PROMPT } from '../actionNarration.ts';
import { section } from '../section.ts';

/** How to operate a phone. Only "ios" gets the words for an iPhone. */
export function getMobilePlatformPromptSection(visionOnly: boolean, devicePlatform = 'android'): string {
  // Anything but exactly 'ios' falls to Android, so 'iOS' does too. The comparisons with ANDROID
  // and IPHONE further down need these very objects: a copy of a table would lose the lines meant
  // for one platform. On the other platform they yield false, which `section` drops.
  const device = devicePlatform === 'ios' ? IPHONE : ANDROID;
  return (
    section(
      'MOBILE INTERACTION',
      'You see the device screen as a screenshot. Your tools:',
      '- mobile_tap(x, y) - tap at coordinates on the 0-1000 normalized scale',
      '- mobile_swipe(direction) - scroll or navigate (up, down, left, right)',
      '- mobile_type_text(text) - type into the currently focused input field',
      '- mobile_type_credential(credentialName) - type a stored project credential into the focused input',
      `- mobile_press_button(button) - press ${device.buttons}`,
      '- mobile_screenshot() - capture the current screen',
      '- mobile_launch_app(packageName) - launch or relaunch the app',
      '- mobile_open_url(url) - open a URL in the device browser',
      '- mobile_uninstall_app() - uninstall the app under test',
      `- mobile_install_app() - install the app from the configured ${device.appFile}`,
      '- mobile_stop_app() - force stop the app',
      '- mobile_restart_app() - force stop and relaunch the app',
      device === ANDROID && '- mobile_clear_app_data() - wipe app data and cache',
      '',
      visionOnly
        ? 'After each action you receive a new screenshot. Estimate tap targets visually from it.'
        : screenWithElements(device.staleElements),
      '',
      '- Coordinates: (0,0)=top-left, (1000,1000)=bottom-right. Tap the CENTER of elements.',
      `- When PROJECT MEMORY holds tap coordinates for an element of this screen (e.g. "On 'Login', ... succeeded at tap coordinates (500, 620)"), use exactly those: they were verified in earlier runs.`,
      '- Before `mobile_type_text` a field must be focused. A visible keyboard or a blinking cursor means that it is. Otherwise tap the field first.',
      device === IPHONE &&
        "- iOS has no hardware back button. Go back with a swipe from the left edge: mobile_swipe(direction='right', from_x=0).",
      `- App frozen? Try ${device.wayOut} or mobile_launch_app(packageName).`,
      "- When the on-screen keyboard covers a button, dismiss it with mobile_press_button('ENTER') before the tap.",
      '- Swipe up or down to scroll, left or right for carousels and page navigation.',
      '- To fill several fields of one screen, send all tap and type pairs in one response: tap day, type day, tap month, type month, tap year, type year with `submit` true, which dismisses the keyboard. Only the last action of a batch captures a screenshot, so batch only actions on the same visible screen.',
    ) +
    SCROLLING +
    ACTION_NARRATION_PROMPT
  );
}

/**
 * Its shape is also the type of the iPhone table, so a key added here must be added there before
 * it compiles. The values are fragments set into the middle of sentences: `staleElements` brings
 * its own comma and no full stop.
 */
const ANDROID = {
  buttons: '"BACK", "HOME", "ENTER", "VOLUME_UP", "VOLUME_DOWN"',
  appFile: 'APK',
  staleElements: ', which Android keeps in the view hierarchy',
  wayOut: "mobile_press_button('BACK')",
};

/**
 * `wayOut` is the same swipe that the iOS-only line on going back spells out, so the two change
 * together.
 */
const IPHONE: typeof ANDROID = {
  buttons: '"HOME", "ENTER", "VOLUME_UP", "VOLUME_DOWN"',
  appFile: 'app file',
  staleElements: '',
  wayOut: "mobile_swipe(direction='right', from_x=0)",
};

/**
 * The lines start at the left margin because indentation inside a template literal would end up in
 * the prompt.
 */
const screenWithElements = (
  staleElements: string,
) => `After each action you receive a new screenshot and a list of on-screen elements with their coordinates:
[Button] "Sign in" (500, 620)
Prefer a listed element's coordinates over your own estimate. Without a listing, estimate visually from the screenshot.
The list may hold stale elements of earlier screens${staleElements}. Check each element against the screenshot and ignore what is not visible there. Never report stale or ghost elements as bugs.`;

/**
 * The same for both platforms, so it is built once, when the module loads.
 */
const SCROLLING = section(
  'SCROLLING',
  '- Before you touch content near the bottom edge, check whether it is clipped. When content is cut off, or an expected button, option or field is missing, swipe up to reveal it.',
  '- Scroll an element that is only partly visible into full view before you tap it.',
);
