// A focused task goes to its agent in the user's own words. One small model call tells how the agent has to be started.
import { type ChatSession, isRecord } from '@zorvanta/shared-types';
import { readJsonAnswer } from '../../llm/jsonAnswer.ts';
import { askAside } from '../conversation/askAside.ts';
import type { LeadAgent } from '../lead.ts';
import {
  readAreaAuthMode,
  readAreaAuthSurfaceKind,
  readAreaIdentityPosture,
  readCapabilities,
} from './areaIntent.ts';

/** The user's own words, with a name for it and how an agent has to approach it. */
export async function describeDirectTask(runtime: LeadAgent, session: ChatSession, text: string) {
  // Neither call needs the other's answer, so they run side by side and the user waits only for
  // the slower one.
  const [label, options] = await Promise.all([
    generateFocusedTaskTitle(runtime, text),
    resolveDirectTaskSpawnOptions(runtime, session, text),
  ]);
  // The turn may have ended while the calls were under way; throwing here keeps the caller from
  // getting a task for a turn that is over.
  runtime.turn.signal.throwIfAborted();
  return { ...options, label, prompt: text };
}

// ---- Its title

/** When no model has named it. */
export const UNNAMED = 'Focused Task';
/**
 * Counted by slice in UTF-16 units, so the cut can fall within a word.
 */
const MAX_TITLE_CHARS = 60;

/** Throws only when the turn is over. */
export async function generateFocusedTaskTitle(runtime: LeadAgent, text: string): Promise<string> {
  const title = await askAside(runtime, 'Naming a focused task', {
    prompt: `${TITLE_TASK}\n\n${text}`,
    // Room for models that cannot help thinking first.
    maxOutputTokens: 1000,
    timeoutMs: 8000,
  });
  // Removes one quote at either end, whether or not they form a pair. A name that is blank after
  // trimming is falsy and becomes UNNAMED below.
  const name = title.replace(/^["']|["']$/g, '').trim();
  return name.slice(0, MAX_TITLE_CHARS) || UNNAMED;
}

/**
 * The answer is used as the label directly, which is why a bare name is asked for. The examples
 * show the action being dropped and only the thing itself staying.
 */
const TITLE_TASK = `Name what is to be tested in the task below: the feature, page, flow or thing itself, in 2 to 4 words with capital letters, in the language of the task. Answer with the bare name, without quotes or punctuation, without what is done to it, and never with "test", "check", "verification", "validation", "QA", "guide", "scenario" or "coverage".
"Test the pricing page" → Pricing Page
"Make sure that the discount is right for three items" → Cart Discount
"Check the login flow with invalid credentials" → Login Flow
"Can people delete their account?" → Account Deletion`;

// ---- How to approach it

/** Without an answer the agent finds out by itself. */
async function resolveDirectTaskSpawnOptions(runtime: LeadAgent, { config }: ChatSession, taskText: string) {
  const { initialUrl } = config;
  // Only names that the capability schema knows reach the prompt; a missing or malformed setting
  // is shown as an empty list.
  const availableCapabilities = readCapabilities(config.availableCapabilities);
  // Runs beside the title call with the same limits on time and length. The answer is free text,
  // so it goes through the parser before anything relies on it.
  const answer = await askAside(runtime, 'Reading how to approach a direct task', {
    system: DIRECT_TASK_AREA_INTENT_SYSTEM,
    prompt: directTaskMessage(taskText, { initialUrl, availableCapabilities }),
    // Room for models that cannot help thinking first.
    maxOutputTokens: 1000,
    timeoutMs: 8000,
    maxRetries: 1,
  });
  return parseDirectTaskSpawnOptions(answer);
}

/**
 * The keys and the quoted values have to agree with what parseDirectTaskSpawnOptions reads and the
 * areaIntentFields schemas accept. A value that is offered here but unknown there would be dropped
 * without an error, and the agent would start without that control.
 */
const DIRECT_TASK_AREA_INTENT_SYSTEM = `Classify the user's direct QA task into typed controls for a browser run.
Return only JSON:
{"authMode":null,"authSurfaceKind":null,"identityPosture":null,"requiredCapabilities":[],"allowExternalNavigation":false,"allowAuthStateMutation":false}
Rules:
- authMode: "under_test" when login, sign-up, logout, password reset, a wrong password or authentication itself is what is tested; "precondition" when signing in is only needed to reach another area; null when it does not matter.
- authSurfaceKind: "login", "signup", "logout", "password_reset" or "authenticated_area", when the task is about such a surface or needs it first.
- identityPosture: "project_credential" (a stored test account), "canonical_test_identity" (the managed test inbox) or "user_provided_identity" (an account that the user gave).
- requiredCapabilities: only what the task truly needs from outside the app, also when it is not available. "email_verification": check_email, an inbox, or the link or code of a sign-up or password-reset e-mail. "oauth_redirect": completing a sign-in at an outside provider. "sms_verification": reading a code from a text message.
- allowExternalNavigation: true only when external links or external documentation are to be validated.
- allowAuthStateMutation: true only when the user explicitly asks to test authentication or roles by changing cookies, local storage or session storage; never to get around missing rights or to reach a protected page.
- Infer nothing from generic wording: when unsure use null, [] or false.`;

/**
 * An empty address reads "(none)" too, since the fallback also applies to an empty string.
 */
const directTaskMessage = (
  task: string,
  { initialUrl, availableCapabilities }: { initialUrl?: string; availableCapabilities: readonly string[] },
): string =>
  `Project target URL: ${initialUrl || '(none)'}\nAvailable capabilities: ${JSON.stringify(availableCapabilities)}\nUser task:\n${task.trim()}`;

/**
 * Reads every field on its own, so one invalid value does not cost the others. For example, a
 * valid authMode survives beside an unknown capability, which is left out.
 */
export function parseDirectTaskSpawnOptions(answer: string) {
  const value = readJsonAnswer(answer);
  // Prose, null or any other answer that is no record becomes an empty one, so all controls fall
  // back to undefined or false.
  const given = isRecord(value) ? value : {};
  const capabilities = readCapabilities(given.requiredCapabilities);
  // The capabilities are wrapped in a record, a shape that readCapabilities also accepts, and an
  // empty list becomes undefined. The two permissions need a real true: the string "true" grants
  // nothing, so an unclear answer cannot widen what the agent may do.
  return {
    authMode: readAreaAuthMode(given.authMode),
    authSurfaceKind: readAreaAuthSurfaceKind(given.authSurfaceKind),
    identityPosture: readAreaIdentityPosture(given.identityPosture),
    requiredCapabilities: capabilities.length > 0 ? { capabilities } : undefined,
    allowExternalNavigation: given.allowExternalNavigation === true,
    allowAuthStateMutation: given.allowAuthStateMutation === true,
  };
}
