/** What a picture of the page needs to know. */
export const captureTools = {};
