/** A browser's words for a part of the application that it could not fetch. */
const UNLOADED = /dynamically imported module/;

/** What a screen says about a failure. */
export function failureText(error: unknown, fallback: string): string {
  const text = (error instanceof Error && error.message) || fallback;
  return UNLOADED.test(text)
    ? 'A part of Zorvanta could not be loaded. Check your connection, then try again.'
    : text;
}
