import type { SeededCredential } from '../../contracts/browserService.ts';
import type { Complaint } from '../../inPage/guards/complaints.ts';
import type { SignIn } from '../../inPage/guards/signIn.ts';
import type { BlockSigns } from '../../inPage/guardTools.ts';
import type { PageEvent } from './recentEvents.ts';

interface Attempt {
  name: string;
  secret: string;
  /** When the page saw the last key of the secret. */
  editedAt?: number;
  isSent: boolean;
}

interface Refusals {
  secret: string;
  /** Another user name makes it another sign-in. */
  userName: string;
  count: number;
}

/** The second time cannot be a slip. */
const MOST_REFUSALS = 2;

/** Follows a stored credential from the field into which it was typed to the page's answer. */
export class SignInAttempts {
  private attempt: Attempt | undefined;
  private userName = '';
  private readonly refusals = new Map<string, Refusals>();

  /** A credential stands in a field, or its answer is still to come. */
  get isOpen(): boolean {
    return this.attempt !== undefined;
  }

  credentialTyped(name: string, secret: string): void {
    this.attempt = { name, secret, isSent: false };
  }

  textTyped(text: string): void {
    this.userName = text;
  }

  /** The page's own words, once it has refused a credential for good. */
  judge(signs: BlockSigns, events: ReadonlySet<PageEvent>, accounts: SeededCredential[]): string | undefined {
    const { attempt } = this;
    if (!attempt) return undefined;
    const { signIn } = signs;
    // Without a form the sign-in went through, or was given up.
    if (!signIn) this.refusals.delete(attempt.name);
    if (!signIn || isOverwritten(attempt, signIn, events)) {
      this.forget();
      return undefined;
    }
    attempt.editedAt = signIn.editedAt;
    attempt.isSent ||= events.has('submission');
    const refusal = attempt.isSent ? findRefusal(signs.complaints, events) : undefined;
    if (!refusal) return undefined;

    attempt.isSent = false;
    if (!signIn.isFilled) this.forget();
    // Somebody else's name with this secret: the agent wants to see it refused.
    const login = accounts.find(({ name }) => name === attempt.name)?.login;
    if (login && this.userName && !isSameName(login, this.userName)) return undefined;
    return this.countRefusal(attempt) >= MOST_REFUSALS ? refusal.text : undefined;
  }

  forget(): void {
    this.attempt = undefined;
  }

  private countRefusal({ name, secret }: Attempt): number {
    const { userName } = this;
    const before = this.refusals.get(name);
    const isSame = before?.secret === secret && before.userName === userName;
    const count = isSame ? before.count + 1 : 1;
    this.refusals.set(name, { secret, userName, count });
    // Whoever goes on after the error gets as many attempts again.
    if (count >= MOST_REFUSALS) this.refusals.delete(name);
    return count;
  }
}

const isSameName = (one: string, other: string): boolean =>
  one.trim().toLowerCase() === other.trim().toLowerCase();

function isOverwritten({ editedAt }: Attempt, signIn: SignIn, events: ReadonlySet<PageEvent>): boolean {
  // A new document does not know what stood in the old one.
  if (signIn.editedAt === undefined) return events.has('own text sent');
  return editedAt !== undefined && editedAt !== signIn.editedAt;
}

function findRefusal(complaints: Complaint[], events: ReadonlySet<PageEvent>): Complaint | undefined {
  // A login that breaks is a defect of the application, not of the credentials.
  if (events.has('fault')) return undefined;
  const refusals = complaints.filter(({ about }) => about === 'credentials');
  // Some pages leave the old message standing when they refuse again.
  return refusals.find(({ isNew }) => isNew) ?? (events.has('refusal') ? refusals[0] : undefined);
}
