// Why nobody is sent to an area of the scope, in words for the user.

export const NEEDS_CREDENTIALS = 'Requires credentials — add project credentials to test this area.';
/** Less risky than what was tested. */
export const DEFERRED = 'Deferred by prioritization — not run in this pass.';
export const ACCOUNT_EXISTS =
  'Agents sign in with the stored test account, so nobody registered a new one. Ask for this area to have it tested.';

/** Not by an obstacle: such a gap alone does not stand in the way of a release. */
export const isLeftOutByChoice = (reason: string): boolean =>
  reason === DEFERRED || reason === ACCOUNT_EXISTS;
