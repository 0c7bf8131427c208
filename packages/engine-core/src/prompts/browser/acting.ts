/*
 * Builds two prompt sections for an agent that operates a web page: how to act on it, and what to
 * go through when an action seems to have no effect. Both switch on the single flag
 * `snapshotOnly`: with it the text speaks of outlines and keyboard shortcuts, without it also of
 * pictures and x/y coordinates. Tool and field names in backticks are plain text that no type
 * checks, so a renamed tool or result field has to be changed here by hand.
 */
import { ACTION_NARRATION } from '../actionNarration.ts';
import { section } from '../section.ts';

/**
 * Both builders take this view. Pass them the same value, or one section tells the agent to click
 * by coordinates while the other assumes that it has no picture to take them from.
 */
export interface BrowserView {
  /** The agent works from page outlines and gets no screenshots. */
  snapshotOnly: boolean;
}

/** How an agent operates a page, and what it is shown of it. */
export function buildBrowserActingSection({ snapshotOnly }: BrowserView): string {
  // The flag decides two lines: what to do about things drawn on a canvas, and what it means that
  // no outline came back. Coordinates are shares of the view and not pixels: x 500, y 500 is its
  // middle at any window size.
  return section(
    'ACTING ON THE PAGE',
    ACTION_NARRATION,
    '- Name a control by its `label`, the name that the page shows or gives it: it is looked up in the live page. Where several have it, add the `ref` of the row or box around the one that you mean. Without a clear name, take its `ref` from an outline; a ref lasts until the app draws that control anew.',
    snapshotOnly
      ? '- You get outlines and no pictures. What an app draws on a canvas has refs that do not react: use its keyboard shortcuts there.'
      : '- What neither reaches, such as things drawn on a canvas, takes `x` and `y`, from 0 to 1000 across the view and down. A red ring in the next picture marks your click.',
    `- After an action the outline lists what changed, and now and then the whole page; without one, ${snapshotOnly ? 'nothing changed. `snapshot` shows the whole page again.' : 'nothing changed but what is drawn: look at the picture.'} The page has settled by then, so a \`wait\` behind an action shows nothing new. Lines under "[Between screenshots]" came and went in the meantime, and \`events\` has the requests and errors that your action caused.`,
    '- Earlier outlines get shorter, down to what stands nowhere else in this conversation.',
    '- Send together what belongs together, such as all the fields of a form: the actions of one answer are carried out in turn, until one fails.',
    '- Move through the app by its links and menus, as its users do. `navigate` is for getting there.',
    '- Only where a dropdown does not keep the option that you clicked, type it there and press Enter. Elsewhere Enter sends the form.',
  );
}

/** How to tell a slow page, a missed click and a broken control apart. */
export const buildBrowserTroubleSection = ({ snapshotOnly }: BrowserView): string =>
  section(
    'WHEN NOTHING SEEMS TO HAPPEN',
    'That no error came does not mean that it worked: something on the page has to show it. If nothing does, go through this in order.',
    '1. The app may still be at work: something turns, or `pendingRequests` has a request that your action caused. Wait for what should come with `wait_for_element`, and click nothing twice meanwhile. A text that does not come may be there in other words: look at the page.',
    '2. `clickTarget` may say why: the control is disabled, or `isHeldBack`, which means that the browser asks for the `unmetRequiredFields` in a bubble. That is no defect.',
    `3. ${snapshotOnly ? 'Otherwise' : 'A click by `x` and `y` may have missed: aim at the middle of the control. Otherwise'} use the control once more, and \`hover_at\` menu entries: some open only so. If again nothing comes, it is broken.`,
  );
