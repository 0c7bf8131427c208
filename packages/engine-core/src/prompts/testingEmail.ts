import type { TestingEmailPolicy } from '@zorvanta/shared-types';
import { credentialGuardEnabled } from '../featureFlags.ts';
import { section } from './section.ts';

interface EmailPromptOptions {
  /** The agent that reads the section. */
  reader?: 'explorer' | 'runner';
  isMobile?: boolean;
}

/** The names under which each agent ends its work, proposes a plan and reaches the user. */
const TOOL_NAMES = {
  explorer: { finish: 'assistant_v2_report', plan: 'draftTestCase', ask: 'ask_user' },
  runner: { finish: 'run_complete', plan: 'propose_update', ask: 'exploration_blocked' },
};

export function buildTestingEmailPromptSection(
  policy: TestingEmailPolicy | null | undefined,
  { reader = 'explorer', isMobile = false }: EmailPromptOptions = {},
): string {
  if (policy?.enabled !== true) return '';
  const { finish, plan } = TOOL_NAMES[reader];
  return section(
    'REGISTRATION EMAIL POLICY',
    'A testing email identity is available for autonomous signup testing.',
    `Canonical testing email: ${policy.canonicalEmail}`,
    '- Use it for account creation and email verification whenever the user gave no address of their own. Never invent placeholder inboxes.',
    "- When the user asks to register through an outside, disposable or temporary mailbox service, do not open or use that service. Use the canonical address, and tell the user once, in one short line, that Zorvanta's built-in testing inbox is used in place of the requested service so verification can complete automatically.",
    '- Type either "{{unique-email}}" or the canonical address into email fields. The runtime enforces the canonical value.',
    `- In a saved test plan that you propose (\`${plan}\`), write "{{unique-email}}" in every email step: never a concrete address, and never an address made up with "{{timestamp}}" or "{{unique}}". The runtime fills in a fresh, deliverable inbox on each replay.`,
    credentialGuardEnabled() && LOGIN_IDENTITY_RULES,
    ...(policy.canCheckInbox ? [inboxRules(finish, isMobile), NO_MESSAGE_RULES[reader]] : [NO_INBOX_RULE]),
  );
}

export function buildUserProvidedEmailPromptSection(
  email: string | null | undefined,
  { reader = 'explorer' }: Pick<EmailPromptOptions, 'reader'> = {},
): string {
  if (!email) return '';
  return section(
    'USER-PROVIDED REGISTRATION EMAIL',
    'The user supplied a specific email for this run at the planning checkpoint.',
    `- Email: ${email}`,
    '- Use this exact address at every email field. Never invent placeholder addresses or fall back to other identities.',
    `- The user owns this inbox. Never call \`check_email\`, which reads another one. For a verification code or link that only the user can see, call \`${TOOL_NAMES[reader].ask}\` instead of guessing or skipping the step.`,
  );
}

const LOGIN_IDENTITY_RULES = `- The canonical address is ONLY for creating a NEW account. Never use it, nor any invented, remembered or assumed address or user name, to sign in to an account that existed before this session. A failure such as "account not found" is then expected and NOT a bug.
- Exception: after you created an account with the canonical address in this session, you may sign back in with it. A login failure then IS a bug to report.
- When a login needs an identity that is not among the project credentials, was not created in this session and is not stated in the task, do not guess one. If your task cannot go on without it, call \`exploration_blocked\` and name the missing credential.`;

const NEVER_INVENT_MAIL =
  'Never invent, paraphrase or quote the contents of a verification email (sender, subject, body, links, or a confirmed or subscribed outcome)';

const NO_INBOX_RULE = `- The inbox is not reachable in this environment. When the task requires completing email verification, call \`exploration_blocked\`. ${NEVER_INVENT_MAIL}.`;

/** Phones have no tool that waits. */
const inboxRules = (finishTool: string, isMobile: boolean) =>
  `- After submitting the signup form, call \`check_email\`, which reads this same address. Open the verification link or enter the code, and confirm the verified state. Until then the account is not created and the task is not complete: do not call \`${finishTool}\` at a "Check your email" screen.
- ${isMobile ? 'Between `check_email` tries, let time pass with `mobile_screenshot`, and put' : 'Between `check_email` tries, wait with the `wait` tool, and always put the concrete duration and'} the attempt number into the intent, for example "${isMobile ? 'Re-checking' : 'Wait 15 seconds before re-checking'} the inbox (check 2 of 3)". Whenever you mention waiting for the email, state the measured time and the number of checks.
- ${NEVER_INVENT_MAIL} that you did not read from a \`check_email\` result. Asked for an email that you have not read, call \`check_email\` first, and say so plainly when nothing is found.`;

const NO_MESSAGE_RULES = {
  explorer: `- Still no message after a few tries about 15 seconds apart: stop waiting and do not claim verification. Now do finish with \`assistant_v2_report\`, including a \`draftTestCase\` of the signup steps done (open the registration page, enter "{{unique-email}}" and a password, submit, verify that the page confirms a verification email was sent) and a factual summary such as "Registration submitted; verification email not received yet." The runtime pauses and asks the user whether to keep waiting.
- When the user chooses to retry, call \`check_email\` again and finish verification if the email has arrived. Never submit the signup form again. When the user chooses to stop, end without claiming verification.`,
  runner:
    '- Still no message after a few tries about 15 seconds apart: stop waiting, do not claim verification, and give the steps that depend on it no passing result. Never submit the signup form again.',
};
