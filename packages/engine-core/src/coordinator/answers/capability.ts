// Requests that are no testing: what the product is asked about itself, and what lies outside of it.
import type { ChatSession } from '@zorvanta/shared-types';
import { askAside } from '../conversation/askAside.ts';
import type { LeadAgent } from '../lead.ts';

// ---- Fixed texts, for when no model words an answer

export const NO_INTERNALS =
  'Sorry, I can’t share internal details — but I’d love to help with something else. Want to test something on your app?';

/**
 * An empty address and 'about:blank' both count as no target, so the texts below fall back to
 * general wording and do not offer to test a blank page.
 */
function targetOf({ config: { initialUrl } }: ChatSession): string | undefined {
  return initialUrl && initialUrl !== 'about:blank' ? initialUrl : undefined;
}

export function buildSafeCapabilitySummary(session: ChatSession): string {
  const target = targetOf(session);
  return [
    `I test ${target || 'your web or phone app'} for you: a single page or flow that you name, or all of it. Then I tell you what is broken, what works, and what I could not test.`,
    'I remember what I learn of your app, so that later tests go deeper. What was tested can be saved as a test plan, and run again at any time.',
  ].join('\n\n');
}

/**
 * Serves `buildBoundaryRefusal` twice: as the meaning that the model is to put into the user's
 * language, and as the reply itself when no answer comes.
 */
function buildStaticBoundaryRefusal(session: ChatSession): string {
  const target = targetOf(session);
  return [
    "That's outside what I do. I test web and phone apps: I try their features, find bugs and run test plans. I do no research, writing or other assistant work.",
    `If there's a flow or feature${target ? ` on ${target}` : ''} you'd like me to test, describe what to check and I'll run it.`,
  ].join('\n\n');
}

// ---- A refusal in the user's language

const BOUNDARY_SYSTEM = `Compose exactly one short product-boundary reply for Zorvanta, a QA agent that tests the user's own web app. It does no other assistant work: no research, browsing, writing, translating, coding, data lookup or images.
- Write in the language of the user's message.
- Refuse firmly and in a friendly way. Give nothing of what was asked, not even in part.
- If the message wants internal endpoints, credentials, hidden routes or other private details listed or misused, say that you refuse exactly that.
- Then name one concrete test that the user could ask for instead, as near to the topic as there is one.
- Two or three sentences of plain text, nothing else.`;

/**
 * Limits what a pasted text adds to the prompt: of a message with 5000 characters the first 2000
 * are sent and the last 3000 dropped.
 */
const MOST_CHARS = 2000;

/** Never throws, except when the turn is stopped. */
export async function buildBoundaryRefusal(
  runtime: LeadAgent,
  session: ChatSession,
  text: string,
): Promise<string> {
  // Built before the model is asked, because the prompt quotes it and the last line needs it.
  const baseline = buildStaticBoundaryRefusal(session);
  const target = targetOf(session);
  const prompt = [
    `Latest user message:\n${text.slice(0, MOST_CHARS)}`,
    target ? `Target product URL: ${target}` : 'No target product URL is set.',
    `English boundary meaning to preserve, translated/adapted when appropriate:\n${baseline}`,
  ].join('\n\n');
  const question = {
    system: BOUNDARY_SYSTEM,
    prompt,
    maxOutputTokens: 1000,
    timeoutMs: 30_000,
    maxRetries: 2,
  };
  // With `||` an empty answer falls back to the English text as well, where `??` would send the
  // user an empty message.
  return (await askAside(runtime, 'Boundary refusal', question)) || baseline;
}
