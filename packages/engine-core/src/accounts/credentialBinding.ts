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
import { meansAccount } from './projectCredentials.ts';

const CREDENTIAL_FILL_TOOL = 'type_project_credential_at';
/** A refusal that comes so many actions after the password is an answer to it. */
const AUTH_FAILURE_ADJACENCY_WINDOW = 3;
const MAX_AUTH_FAILURE_DEFLECTIONS = 1;
const SECOND_FACTOR = /(?<![a-z])(?:t?otp|[m2]fa|pin|passcode|recovery|backup|authenticator)(?![a-z])/i;

/** The stored credential to type in place of the one that the agent asked for. */
export function computeCredentialBindingOverride(fill: {
  stepText: string | undefined;
  /** Of a sign-in step that names its account in a field of its own. */
  credentialRole: string | null | undefined;
  credentialNames: readonly string[];
  requestedName: string | undefined;
}): { boundName: string } | undefined {
  const { stepText, credentialRole, credentialNames } = fill;
  const requestedName = fill.requestedName?.trim() ?? '';
  const { requested: role, canonical } = resolveCredentialRole(credentialRole, credentialNames);
  // A sign-in may ask for more than the password.
  if (SECOND_FACTOR.test(requestedName)) return undefined;
  // Credentials are looked up letter by letter.
  if (role) return canonical && canonical !== requestedName ? { boundName: canonical } : undefined;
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
  /** In this run. */
  deflectionsIssued: number;
  adjacencyWindow?: number;
}): { credentialName: string } | undefined {
  const { evidenceActions, lastFilledCredentialName, triedCredentialNames, adjacencyWindow } = report;
  const credentialName = report.stepReferencedCredential?.trim();
  if (!credentialName || report.deflectionsIssued >= MAX_AUTH_FAILURE_DEFLECTIONS) return undefined;
  const tried = [...triedCredentialNames, lastFilledCredentialName ?? ''].map(credentialNameKey);
  if (tried.includes(credentialNameKey(credentialName))) return undefined;
  return evidenceShowsAdjacentAuthFailure(evidenceActions, adjacencyWindow) ? { credentialName } : undefined;
}

export function authFailureNudgeInstruction(credentialName: string): string {
  return `A login attempt failed, but the credential named by this step, "${credentialName}", has not been tried yet. Before reporting this as an issue or stopping, call type_project_credential_at with credentialName="${credentialName}" on the password field and re-attempt the login. Only report_issue or exploration_blocked if that credential also fails.`;
}
