// What an Explorer is there for: to test a part of an app, or to map the app before anything is tested.
import { section } from '../section.ts';
import type { ExplorerSession } from './session.ts';

/**
 * Ends with two line breaks of its own because it is plain text and does not pass through
 * `section`. The next part of the prompt can follow directly.
 */
export const buildIntroduction = ({ platform }: Pick<ExplorerSession, 'platform'>): string =>
  `You test ${platform === 'web' ? 'a web app for Zorvanta, in a browser' : 'an app for Zorvanta, on a phone'} of your own. People decide by your findings whether to release it.\n\n`;

/**
 * Does not look at `isDiscoveryRun`: these rules tell the agent to send forms and to register,
 * which DISCOVERY_TASK forbids. Both carry the heading YOUR TASK, so a prompt should hold one of
 * them, never both.
 */
export function buildTaskSection(session: ExplorerSession): string {
  const { platform, snapshotOnly, hasTestEmail } = session;
  // The registration line speaks of the test address "below", so the section with that address has
  // to come later in the prompt. The line on looking needs screenshots: a web run that has them
  // gets it with the sentence on view sizes, a phone run without that sentence, and a
  // snapshot-only run gets `false`.
  return section(
    'YOUR TASK',
    '- Do what the request asks, and stay within the part of the app that it names. Given steps: carry them out. One thing to check: just that. A quick check: the main path. All else is a thorough test, deepest where a fault costs most, as with payments and accounts. A question is answered in your summary.',
    '- Send a form with wrong values, one at a time among right ones: a required field left empty, half an address, an end before its beginning. The app has to name that fault, keep the rest, and fall silent once it is mended. Then send it with right values only, and see that what you sent has arrived.',
    hasTestEmail
      ? '- Register for real, to the end, with the test address below, unless the user forbids it.'
      : '- You have no address to register with: try what a sign-up form refuses, and leave it at that.',
    '- In a flow of several pages, go back once and see whether it has kept what you entered.',
    !snapshotOnly &&
      `- Look as well as read: texts cut off, things on top of each other, missing images.${platform === 'web' ? ' Try other sizes of the view only if the user asks for them.' : ''}`,
    '- What the user reads, from `intent` to your report, is in the language of the request, or of its goals if they are in another one.',
    KEEP_FACTS,
    FINISH,
  );
}

/**
 * Asks for the note in the same answer as the action that leaves the screen, because once that
 * action has run, the facts may no longer be in view.
 */
const KEEP_FACTS =
  '- Earlier screens leave your view. Before you leave one, keep with `log_observation` what your plan or a later comparison needs, in the same answer as the action that leaves it.';

/**
 * Gives a thorough test a measurable end: a new defect at the ninth idea starts the count of ten
 * again. The warning about `ask_user` and `exploration_blocked` matters because work left open
 * when either is called is not done in that turn.
 */
const FINISH =
  '- A thorough test is over when ten ideas in a row have brought no new defect, not when everything was used once. Finish with `assistant_v2_report`, not with a text. `ask_user` and `exploration_blocked` end your turn too, so do first what you can do without an answer.';

/** A submitted form would use up the one address with which another agent is to register later. */
export const DISCOVERY_TASK = section(
  'YOUR TASK',
  'Map the app: open each of its pages once, and see what it offers. Other agents test it afterwards.',
  '- Change nothing that lasts. Never send a form that registers, signs in, buys, subscribes or writes to somebody, even if you could. Note its fields and go on.',
  '- One exception: some pages open only when there is something for them. With an empty cart, a shop hides its checkout: put one thing in, go there, and take it out again.',
  '- A page that asks for a login belongs to the map like any other. When nothing else is left, you are done.',
  '- Before you leave a page, keep with `log_observation` what it offers ("context_only"): earlier pages leave your view.',
  '- Finish with `assistant_v2_report`, not with a text.',
);
