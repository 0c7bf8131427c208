/**
 * Explains the red circle in screenshots, and why it may be absent.
 */
export const CLICK_INDICATOR_PROMPT = `Screenshot Click Indicator:
A red circle in a screenshot may mark where the previous click went. It does not appear when the page navigated or refreshed after the click.

`;
