/*
 * Tells an agent which address to use where an app asks for e-mail, as one prompt section, or as
 * an empty string when there is nothing to say. One builder works from a policy, the other from an
 * address that the user has named. They share a heading but give opposite rules, so they do not
 * belong in the same prompt. Whether the inbox can be checked, and which agent reads, then decides
 * what is said about mail that is needed or does not come.
 */
import type { TestingEmailPolicy } from '@zorvanta/shared-types';
import { credentialGuardEnabled } from '../ground/featureFlags.ts';
import { section } from './section.ts';

export interface EmailPromptOptions {
  /** The agent that reads the section. */
  reader?: 'explorer' | 'runner';
  isMobile?: boolean;
}

export function buildTestingEmailPromptSection(
  policy: TestingEmailPolicy | null | undefined,
  { reader = 'explorer', isMobile = false }: EmailPromptOptions = {},
): string {
  // A missing policy and one whose `enabled` is not exactly true both give no section.
  if (policy?.enabled !== true) return '';
  // The inbox rules come together or not at all: without access, only `NO_INBOX` is given, so that
  // the agent is not sent to `check_email`.
  return section(
    'TEST ADDRESS',
    `To register, use ${policy.canonicalEmail} or type "{{unique-email}}", which stands for it. A plan always has "{{unique-email}}": every run gets a fresh address. Make up no others.`,
    '- Use no outside or temporary mail service, even if the user asks for one. Tell the user in a line that this address took its place.',
    credentialGuardEnabled() && NEW_ACCOUNTS_ONLY,
    ...(policy.canCheckInbox ? [inboxRule(isMobile), NO_MESSAGE[reader], READ_MAIL_ONLY] : [NO_INBOX]),
  );
}

export function buildUserProvidedEmailPromptSection(
  email: string | null | undefined,
  { reader = 'explorer' }: Pick<EmailPromptOptions, 'reader'> = {},
): string {
  if (!email) return '';
  return section(
    'TEST ADDRESS',
    `The user wants ${email} in every e-mail field, and no other address. Only the user can read its mail: for a code or link from there, call \`${reader === 'explorer' ? 'ask_user' : 'exploration_blocked'}\`.`,
  );
}

const NEW_ACCOUNTS_ONLY =
  '- Sign in with it only to an account that you have created with it in this session. Any other login comes from PROJECT MEMORY or the request; if there is none, say with `exploration_blocked` which one is missing. That a guessed login fails is no defect.';

/** Phones have no tool that waits. */
const inboxRule = (isMobile: boolean): string =>
  `- An account that has to be confirmed by mail is finished only then: get the link or code with \`check_email\`. If no mail is there, ${isMobile ? 'let time pass with `mobile_screenshot`' : '`wait` 15 seconds'} and look again, three times at most, and tell in \`intent\` which time it is.`;

/**
 * Looked up by `reader`, so its keys have to match the values allowed there.
 */
const NO_MESSAGE = {
  explorer:
    '- Still no mail: report what you did, with a plan that ends where the app says that it has sent one. The user is asked whether to wait on. Never send the sign-up again.',
  runner: '- Still no mail: do not pass the steps that depend on it, and never send the sign-up again.',
};

const READ_MAIL_ONLY = '- Tell of a mail only what `check_email` has shown you.';

const NO_INBOX =
  '- You cannot read its mail. When your task needs that, call `exploration_blocked`, and tell nothing of what the mail might say.';
