/** The control that a click is for. */
export const clickTools = {};
