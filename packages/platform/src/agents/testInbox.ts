// The addresses that agents sign up with, and the mail that arrives there.
import {
  createTestingEmailPolicy,
  type EmailPolicyResolver,
  type IEmailService,
  type InboxEmail,
  within,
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

/** As the web service has last told. */
let knownInbox: string | undefined;

/** Every turn begins with this question. */
const PATIENCE_MS = 3000;

async function findInbox(): Promise<string | undefined> {
  if (!getWebClient()) return undefined;
  const asking = askWebService<{ available?: boolean; email?: string }>('/api/email/readiness').then(
    ({ available, email }) => {
      knownInbox = available && email ? email : undefined;
    },
    (error: unknown) => console.warn('[emailPolicyResolver] readiness probe failed', error),
  );
  await within(PATIENCE_MS, asking);
  return knownInbox;
}

/** Only where the policy says that there is an inbox. */
export const testInbox: IEmailService = {
  async fetchRecentEmails(address) {
    const path = `/api/email/fetch?targetEmail=${encodeURIComponent(address)}`;
    const { emails } = await askWebService<{ emails?: InboxEmail[] }>(path);
    return Array.isArray(emails) ? emails : [];
  },
};
