// Agents pick the wrong stored account now and then. The plan's step says which one it means: that one is typed, and
// that one has to fail before anybody calls the sign-in broken.
import {
  credentialNameKey,
  isGenericCredentialName,
  resolveCredentialRole,
  resolveReferencedCredential,
} from '@zorvanta/shared-types';
import type { EvidenceAction } from '../contracts/loop.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import { textOf } from '../reading/words.ts';
import { meansAccount, otherPasswordsOf } from './projectCredentials.ts';
import { writtenText } from './testingEmailPolicy.ts';

const CREDENTIAL_FILL_TOOL = 'type_project_credential_at';
/** A refusal that comes so many actions after the password is an answer to it. */
const AUTH_FAILURE_ADJACENCY_WINDOW = 3;
const MAX_AUTH_FAILURE_DEFLECTIONS = 1;
const SECOND_FACTOR = /(?<![a-z])(?:t?otp|[m2]fa|pin|passcode|recovery|backup|authenticator)(?![a-z])/i;

/** Plans and chats name a password in its place, and some agents type that name as if it were a text. */
export function typingByName(
  actionName: string,
  args: Record<string, unknown>,
): { actionName: string; args: Record<string, unknown> } {
  const [, credentialName] = NAME_IN_STAND_IN.exec(textOf(writtenText(actionName, args)).trim()) ?? [];
  if (!credentialName) return { actionName, args };
  const { text: _text, value: _value, ...others } = args;
  const isOnPhone = actionName.startsWith('mobile_');
  const typing = isOnPhone ? 'mobile_type_credential' : CREDENTIAL_FILL_TOOL;
  return { actionName: typing, args: { ...others, credentialName } };
}
const NAME_IN_STAND_IN = /^\[project credential \\?"([^"\n]{1,200}?)\\?"\]$/;

/** The stored credential to type in place of the one that the agent asked for. */
export function computeCredentialBindingOverride(fill: {
  stepText: string | undefined;
  /** Of a sign-in step that names its account in a field of its own. */
  credentialRole: string | null | undefined;
  accounts: readonly CredentialSummary[];
  requestedName: string | undefined;
}): { boundName: string } | undefined {
  const { stepText, credentialRole, accounts } = fill;
  const credentialNames = accounts.map(({ name }) => name);
  const requestedName = fill.requestedName?.trim() ?? '';
  const { requested: role, canonical } = resolveCredentialRole(credentialRole, credentialNames);
  // A sign-in may ask for more than the password.
  if (SECOND_FACTOR.test(requestedName)) return undefined;
  // Credentials are looked up letter by letter.
  if (role)
    return canonical && ![canonical, ...otherPasswordsOf(canonical, accounts)].includes(requestedName)
      ? { boundName: canonical }
      : undefined;
  // Texts can mislead: they only say which account a mere "password" belongs to.
  if (!isGenericCredentialName(requestedName)) return undefined;
  const referenced = resolveReferencedCredential(stepText, credentialNames);
  return referenced ? { boundName: referenced } : undefined;
}

/** The login to type in place of another account's. Texts that belong to no account are left as they are. */
export function computeCredentialLoginBindingOverride(fill: {
  credentialRole: string | null | undefined;
  credentials: readonly CredentialSummary[];
  requestedText: string | undefined;
  /** What the agent says that the text is. */
  inputRole?: unknown;
}): { boundText: string; boundName: string; requestedName: string } | undefined {
  const { credentialRole, inputRole } = fill;
  if (typeof inputRole === 'string' && !['credential_identifier', 'other'].includes(inputRole))
    return undefined;
  const accounts = fill.credentials.filter(({ login }) => login?.trim());
  const names = accounts.map(({ name }) => name);
  const { canonical } = resolveCredentialRole(credentialRole, names);
  const requestedText = fill.requestedText?.trim();
  if (!canonical || !requestedText) return undefined;
  const account =
    accounts[names.findIndex(name => credentialNameKey(name) === credentialNameKey(canonical))]!;
  const boundText = account.login!.trim();
  const requested = accounts.find(each => meansAccount(requestedText, each));
  if (!requested || credentialNameKey(requestedText) === credentialNameKey(boundText)) return undefined;
  return { boundText, boundName: account.name, requestedName: requested.name };
}

/** Whether the server refused somebody right after the latest password. */
export function evidenceShowsAdjacentAuthFailure(
  actions: readonly Pick<EvidenceAction, 'toolName' | 'events'>[],
  window = AUTH_FAILURE_ADJACENCY_WINDOW,
): boolean {
  const fill = actions.findLastIndex(({ toolName }) => toolName === CREDENTIAL_FILL_TOOL);
  return (
    fill >= 0 &&
    actions
      .slice(fill, fill + window + 1)
      .some(({ events }) => events?.recentWrites?.some(({ status }) => status === 401 || status === 403))
  );
}

/** The credential to try before a failed sign-in may be reported, if there is one left. */
export function shouldDeflectAuthFailureReport(report: {
  evidenceActions: readonly Pick<EvidenceAction, 'toolName' | 'events'>[];
  stepReferencedCredential: string | null | undefined;
  lastFilledCredentialName: string | null | undefined;
  triedCredentialNames: Iterable<string>;
  /** Of the project. */
  accounts?: readonly CredentialSummary[];
  /** The latest one was typed in an earlier step as well, which signed in with it or set it. */
  isKnownToWork?: boolean;
  /** In this run. */
  deflectionsIssued: number;
  adjacencyWindow?: number;
}): { credentialName: string } | undefined {
  const {
    evidenceActions,
    lastFilledCredentialName,
    triedCredentialNames,
    accounts = [],
    isKnownToWork = false,
    adjacencyWindow,
  } = report;
  // Agents sign in before they say that they have come to that step.
  const account = report.stepReferencedCredential?.trim() || lastFilledCredentialName?.trim();
  if (!account || report.deflectionsIssued >= MAX_AUTH_FAILURE_DEFLECTIONS) return undefined;
  const latest = credentialNameKey(lastFilledCredentialName ?? '');
  const tried = [...triedCredentialNames].map(credentialNameKey).concat(latest);
  const own = [account, ...otherPasswordsOf(account, accounts)];
  // An app that has forgotten a new password is broken, though the old one still works.
  if (isKnownToWork && own.some(name => credentialNameKey(name) === latest)) return undefined;
  const credentialName = own.find(name => !tried.includes(credentialNameKey(name)));
  if (!credentialName) return undefined;
  return evidenceShowsAdjacentAuthFailure(evidenceActions, adjacencyWindow) ? { credentialName } : undefined;
}

export function authFailureNudgeInstruction(credentialName: string): string {
  return `A login attempt failed, but "${credentialName}", a credential of the account that this step names, has not been tried yet. If you were about to say that this account cannot sign in, first call type_project_credential_at with credentialName="${credentialName}" on the password field and re-attempt the login. If that works, go on, and say in the step's note which credential was refused and which one worked. If it fails as well, or if your report is about anything else (a password that was changed and is not accepted, an old one that still is, a wrong message, another request that was refused), make the same report again.`;
}
