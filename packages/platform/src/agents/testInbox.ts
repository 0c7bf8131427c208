// The addresses that agents sign up with, and the mail that arrives there.
import {
  createTestingEmailPolicy,
  type EmailPolicyResolver,
  type IEmailService,
  type InboxEmail,
} from '@zorvanta/engine-core';
import { askWebService, getWebClient } from '../bridge/webClient.ts';

/** Its mail goes nowhere. Forms take it, so that agents get as far as the step that needs a code of the user. */
const ADDRESS_WITHOUT_INBOX = 'test@example.com';

export const resolveEmailPolicy: EmailPolicyResolver = async sessionId => {
  const inbox = await findInbox();
  return createTestingEmailPolicy(inbox ?? ADDRESS_WITHOUT_INBOX, sessionId, {
    canCheckInbox: inbox !== undefined,
  });
};

async function findInbox(): Promise<string | undefined> {
  if (!getWebClient()) return undefined;
  try {
    const { available, email } = await askWebService<{ available?: boolean; email?: string }>(
      '/api/email/readiness',
    );
    return available && email ? email : undefined;
  } catch (error) {
    console.warn('[emailPolicyResolver] readiness probe failed', error);
    return undefined;
  }
}

/** Only where the policy says that there is an inbox. */
export const testInbox: IEmailService = {
  async fetchRecentEmails(address) {
    const path = `/api/email/fetch?targetEmail=${encodeURIComponent(address)}`;
    const { emails } = await askWebService<{ emails?: InboxEmail[] }>(path);
    return Array.isArray(emails) ? emails : [];
  },
};
