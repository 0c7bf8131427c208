/** Puts what a model's provider answers into words that help the owner of the key. */
export function friendlyLlmErrorText(text: string): string {
  const lowerCase = text.toLowerCase();
  // An answer can fit both this test and the next one, so the narrower one comes first. Matching
  // ignores case: "FREE_TIER" counts, too.
  if (lowerCase.includes('free_tier') && lowerCase.includes('quota')) {
    return 'It looks like you are using a free-tier API key. Unfortunately, free-tier rate limits are too low for agentic testing. Please upgrade to a paid Gemini API plan or add billing to your Google AI project.';
  }
  if (
    lowerCase.includes('exceeded your current quota') ||
    (lowerCase.includes('quota exceeded') && lowerCase.includes('generativelanguage'))
  ) {
    return 'You have exceeded your Gemini API quota. Please check your Google AI plan and billing details, or wait a moment and try again.';
  }
  return messageInJson(text) ?? text;
}

/**
 * Cuts from the first opening brace to the last closing one, so 429 {"message":"Slow down"} yields
 * "Slow down". Without braces the cut is empty, the parser throws, and the caller falls back to
 * the whole text.
 */
function messageInJson(text: string): string | undefined {
  try {
    const body = JSON.parse(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
    const message = body.error?.message || body.message;
    return typeof message === 'string' && message ? message : undefined;
  } catch {
    return undefined;
  }
}
