/** The field that receives an input. */
export const fieldTools = {};
