// What a findings card offers to test next. The chat shows the words that the user has clicked; what they mean to an agent
// is told to the agent alone.
import { LAYOUT_SIZES, type LayoutPreset } from '@zorvanta/shared-types';

export const OFFERED_TESTS = {
  phoneView: 'Test same on mobile resolution',
  savedLogin: 'Re-run signed in with the saved login',
  /** The account's name follows behind a colon. */
  ownAccount: 'Test with your own test account',
} as const;

type Offer = keyof typeof OFFERED_TESTS;

const SAME_SCOPE =
  'Send out a new Explorer for the scope of the latest test. This is a new test, and no summary of earlier findings.';
const { width, height } = LAYOUT_SIZES.mobile;
const MEANINGS: Record<Offer, string> = {
  phoneView: `The new agent sees the app in the size of a phone, ${width}×${height}. ${SAME_SCOPE}`,
  savedLogin: `It signs in with the stored account, and tests the sign-in and what lies behind it. ${SAME_SCOPE}`,
  ownAccount: `The account is stored in the project by now. It signs in with that one, and tests the sign-in and what lies behind it. ${SAME_SCOPE}`,
};

/** Nothing for any other message. */
export function meaningOfOffer(text: string): string | undefined {
  const offer = offerIn(text);
  return offer && MEANINGS[offer];
}

/** Set for its agents, whatever the lead agent tells them. */
export const layoutOfOffer = (text: string): LayoutPreset | undefined =>
  offerIn(text) === 'phoneView' ? 'mobile' : undefined;

/** Also after a test as a guest. */
export const seenAsOfOffer = (text: string): 'member' | undefined =>
  ['savedLogin', 'ownAccount'].includes(offerIn(text) ?? '') ? 'member' : undefined;

function offerIn(text: string): Offer | undefined {
  const offers = Object.keys(OFFERED_TESTS) as Offer[];
  return offers.find(offer => text.split(':')[0]!.trim() === OFFERED_TESTS[offer]);
}
