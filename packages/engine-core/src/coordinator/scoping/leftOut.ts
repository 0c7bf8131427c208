// Why nobody is sent to an area of the scope, in words for the user.

export const NEEDS_CREDENTIALS = 'Requires credentials — add project credentials to test this area.';
export const NOT_MAPPED = 'Nobody has found out yet what else there is to test.';
/** Less risky than what was tested. */
export const DEFERRED = 'Deferred by prioritization — not run in this pass.';
export const ACCOUNT_EXISTS =
  'Agents sign in with the stored test account, so nobody registered a new one. Ask for this area to have it tested.';
export const SIGN_IN_UNWANTED = 'User skipped auth testing';

/**
 * Such a gap alone does not stand in the way of a release. What the lead agent has put off does: whoever asked for a test of
 * the whole application has not got it yet.
 */
export const isNoGap = (reason: string): boolean => reason === ACCOUNT_EXISTS || reason === SIGN_IN_UNWANTED;
