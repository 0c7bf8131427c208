/** Signs that a page lets no test in. */
export const guardTools = {};
