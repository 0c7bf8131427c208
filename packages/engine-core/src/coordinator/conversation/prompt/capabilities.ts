// What child agents can do and what they cannot: for the lead agent, and for models that propose tests.
import { section } from '../../../prompts/section.ts';
import type { LeadSession } from './leadSession.ts';

/**
 * These are bare verbs because the text has to read on after "They" in the prompt of the lead
 * agent as well as after "can" in `howToPropose`.
 */
const BROWSER_SKILLS =
  'open pages, click, type, drag, send forms, upload files, notice downloads, change the size of the view (also to that of a phone), and see the requests and errors that their actions cause';
const PHONE_SKILLS =
  'tap, swipe, type, press hardware buttons, and launch, restart, install or uninstall the app';

/**
 * Fits behind "They cannot" and behind "one would have to", so it stays a list of bare verbs
 * joined by "or", without a negation of its own.
 */
const BROWSER_LIMITS =
  'pay with real money, write real mail, use native apps, measure performance, test on a schedule, or pretend to be in another place, time zone or network';
const PHONE_LIMITS =
  'pay with real money, write real messages, use other apps, read logs or network traffic, measure performance, or test on a schedule';

export function buildCapabilities({
  platform,
  hasInbox,
}: Pick<LeadSession, 'platform' | 'hasInbox'>): string {
  // Both platforms get this sentence. Without an inbox, a sign-up that needs a mailed code is
  // tested only up to the code, unless the user helps.
  const mail = hasInbox
    ? 'They can register with an address of their own and read its mail.'
    : "They read no mail: without the user's help, what a mail has to confirm is tested up to that point. Never offer to wait for a mail.";
  if (platform === 'web') {
    return section(
      'BROWSER CAPABILITIES',
      `Your agents work in a real Chromium browser. They ${BROWSER_SKILLS}. They cannot ${BROWSER_LIMITS}. ${mail}`,
    );
  }
  // Web has returned above, so what is left is 'ios' or 'android'. A further platform in
  // `LeadSession` would be called Android here.
  const system = platform === 'ios' ? 'iOS' : 'Android';
  return section(
    'DEVICE CAPABILITIES',
    `Your agents work on a real ${system} device. They ${PHONE_SKILLS}. They cannot ${PHONE_LIMITS}. ${mail}`,
  );
}

const howToPropose = (skills: string, limits: string): string =>
  `Whoever carries out a proposal can ${skills}. Propose nothing for which one would have to ${limits}. Write each proposal as the user would type it into the chat: short, as an order, naming the control or page.`;

/**
 * Built while the module loads, so `howToPropose` must be defined above. No session is known at
 * that point, which is why the briefs say nothing about mail.
 */
export const BROWSER_CAPABILITY_BRIEF = howToPropose(BROWSER_SKILLS, BROWSER_LIMITS);
export const MOBILE_CAPABILITY_BRIEF = howToPropose(PHONE_SKILLS, PHONE_LIMITS);
