// What a findings card offers to test next. The chat shows the words that the user has clicked; what they mean to an agent
// is told to the agent alone.

export const OFFERED_TESTS = {
  phoneView: 'Test same on mobile resolution',
  savedLogin: 'Re-run signed in with the saved login',
  /** The account's name follows behind a colon. */
  ownAccount: 'Test with your own test account',
} as const;

const SAME_SCOPE =
  'Send out a new Explorer for the scope of the latest test. This is a new test, and no summary of earlier findings.';
const MEANINGS: Record<keyof typeof OFFERED_TESTS, string> = {
  phoneView: `The view is that of a phone, 390×844. ${SAME_SCOPE}`,
  savedLogin: `It signs in with the stored account, and tests the sign-in and what lies behind it. ${SAME_SCOPE}`,
  ownAccount: `The account is stored in the project by now. It signs in with that one, and tests the sign-in and what lies behind it. ${SAME_SCOPE}`,
};

/** Nothing for any other message. */
export function meaningOfOffer(text: string): string | undefined {
  const names = Object.keys(MEANINGS) as (keyof typeof OFFERED_TESTS)[];
  const name = names.find(each => text.split(':')[0]!.trim() === OFFERED_TESTS[each]);
  return name && MEANINGS[name];
}
