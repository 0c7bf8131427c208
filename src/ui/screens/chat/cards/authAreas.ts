/** Names and reasons of areas in which somebody signs in or registers. */
export const AUTH_AREA_PATTERN =
  /\b(?:sign[ -]?(?:up|in)|log[ -]?in|register|registration|create[ -]?account|onboard)\b/i;
