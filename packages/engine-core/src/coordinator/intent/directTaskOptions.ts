// A focused task goes to its agent in the user's own words. One small model call tells how the agent has to be started.
import { readJsonAnswer } from '../../llm/jsonAnswer.ts';
import { type IntentProducerControls, normalizeControls } from './intentRepair.ts';

/**
 * The JSON line doubles as the answer for an unsure model: null, [] and false throughout. Its keys
 * are a contract with `parseDirectTaskSpawnOptions`, which reads `allowAuthStateMutation` by name
 * and passes the whole object to `normalizeControls`.
 */
export const DIRECT_TASK_AREA_INTENT_SYSTEM = `Classify the user's direct QA task into typed controls for a browser run.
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

interface DirectTaskOptions {
  controls: IntentProducerControls;
  /** Only ever from the model's explicit answer, never from wording. */
  allowAuthStateMutation?: true;
}

/**
 * The user's words come last and, apart from trimming, unchanged. A missing or empty address is
 * spelled out as "(none)", and an empty list of capabilities shows as "[]", so neither line ends
 * in a blank.
 */
export const directTaskMessage = (
  task: string,
  { initialUrl, availableCapabilities }: { initialUrl?: string; availableCapabilities: readonly string[] },
): string =>
  `Project target URL: ${initialUrl || '(none)'}\nAvailable capabilities: ${JSON.stringify(availableCapabilities)}\nUser task:\n${task.trim()}`;

export function parseDirectTaskSpawnOptions(answer: string): DirectTaskOptions {
  const value = readJsonAnswer(answer);
  // With no object to read, the task gets empty controls instead of an error.
  if (!value || typeof value !== 'object') return { controls: {} };
  const given = value as Record<string, unknown>;
  // Just the literal `true` grants the permission: the string "true" or the number 1 does not.
  // Spreading `false` adds no property, so the key is then absent, as the type demands, and not
  // set to false.
  return {
    controls: normalizeControls(given),
    ...(given.allowAuthStateMutation === true && { allowAuthStateMutation: true }),
  };
}
