// Nothing here calls it: for hosts that keep copies of the sample files.

/** What the set of sample files goes by. It was given to them, and is not computed from what they hold. */
export const SAMPLES_VERSION_HASH = 'b82e256d9e5e0c58';
