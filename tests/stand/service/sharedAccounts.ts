// Test accounts that a team shares, and who uses them at the moment.
import { Refusal, type Routes } from './routes.ts';

interface SharedAccount {
  name: string;
  login: string;
  secret: string;
  /** The lease that holds it. */
  leaseId?: string;
}

export class SharedAccounts {
  readonly accounts: SharedAccount[] = [];

  /**
   * The logins now in use, in the order of the accounts.
   */
  get leased(): string[] {
    return this.accounts.filter(({ leaseId }) => leaseId).map(({ login }) => login);
  }

  readonly routes: Routes = {
    'GET /api/projects/:id/credential-pool': {
      // The slot is the position in the list, starting at 0. Secrets are left out here; only a
      // lease hands them over.
      answer: () => ({
        items: this.accounts.map(({ name, login, leaseId }, slot) => ({
          ...{ id: login, name, login, slot, busy: leaseId !== undefined },
        })),
        canAdminister: false,
      }),
    },
    'POST /api/projects/:id/credential-pool/lease': {
      fields: ['leaseId', 'names', 'optionalNames'],
      // Grants all the names or none. With A free and B held by another lease, asking for both
      // gives 409 with names [B], and A stays free. An account already held by the same lease
      // counts as available, so a repeated request succeeds.
      answer: ({ body: { leaseId, names } }) => {
        const found = (names as string[]).map(name => ({
          name,
          account: this.accounts.find(
            account => account.name === name && (!account.leaseId || account.leaseId === leaseId),
          ),
        }));
        const lacking = found.filter(({ account }) => !account).map(({ name }) => name);
        if (lacking.length > 0) {
          throw new Refusal(409, { code: 'CREDENTIAL_POOL_EXHAUSTED', names: lacking });
        }
        const granted = found.map(({ account }) => account!);
        // Only after the check for lacking names, so that a refusal leaves no account marked.
        for (const account of granted) account.leaseId = leaseId;
        return { granted: granted.map(({ name, login, secret }) => ({ name, login, secret })) };
      },
    },
    'DELETE /api/projects/:id/credential-pool/lease': {
      query: ['leaseId'],
      answer: ({ query: { leaseId } }) => {
        // A lease that holds nothing, or a missing leaseId, changes nothing and is still answered
        // with success.
        for (const account of this.accounts) if (account.leaseId === leaseId) account.leaseId = undefined;
        return {};
      },
    },
  };
}
