// The project's test accounts in a turn. People name them by role ("as support"), and no other may take its place. An
// Explorer has a catalogue of roles only on an engine elsewhere, where others may be using the team's accounts: the request
// for a session brings it. On the user's own machine all accounts are free, and agents find them in the project's memory.
import {
  type ChatSession,
  CREDENTIAL_POOL_EXHAUSTED_CODE,
  CREDENTIAL_ROLE_NOT_CONFIGURED_CODE,
  type CredentialRoleCatalog,
  credentialNameKey,
  normalizeCredentialRole,
  resolveCredentialRole,
} from '@zorvanta/shared-types';
import {
  applyLoginCredentialIdentities,
  listProjectCredentialsForLoginPolicy,
  seedSessionCredentials,
} from '../accounts/projectCredentials.ts';
import { listTestAccounts } from '../accounts/testAccounts.ts';
import type { ToolCall, ToolCallContext, ToolCallResult, ToolResponse } from '../contracts/loop.ts';
import type { CredentialSummary } from '../contracts/services.ts';
import { postModelMessage } from '../ground/postMessage.ts';
import { credentialToolName } from '../prompts/memorySection.ts';
import { section } from '../prompts/section.ts';
import { answer } from '../runtime/toolAnswer.ts';
import type { CredentialRoleSelection, Explorer } from './types.ts';

/** Empty for a session without roles. */
export function buildCredentialRolePromptSection(catalog: CredentialRoleCatalog | undefined): string {
  if (!catalog) return '';
  const names = catalog.roles.map(role => JSON.stringify(role)).join(', ') || 'none yet';
  return section(
    'ACCOUNT ROLES',
    `The project has accounts for these roles: ${names}. A role is no login name.`,
    '- To work as a role that the user names, call `select_credential_role` before you sign in. "configured": sign in with its credential. "busy" or "not_configured": do not sign in as anybody else, and say that this part was not tested.',
    '- Either way the "login" step of your plan has the role as its `credentialRole`.',
  );
}

// ---- Selecting a role

export const UNAVAILABLE_ROLE_CODES: Readonly<Partial<Record<CredentialRoleSelection['status'], string>>> = {
  busy: CREDENTIAL_POOL_EXHAUSTED_CODE,
  not_configured: CREDENTIAL_ROLE_NOT_CONFIGURED_CODE,
};

export async function handleSelectCredentialRole(
  runtime: Explorer,
  { args }: ToolCall,
  { session, isMobile }: ToolCallContext,
): Promise<ToolCallResult> {
  const pending = runtime.turn._pendingCredentialRoleSelections;
  const requested = normalizeCredentialRole(args.role);
  if (pending.size > 0 && !(requested && pending.has(credentialNameKey(requested)))) {
    return answer({
      status: 'credential_role_selection_required',
      roles: [...pending],
      instruction:
        'Select one of the remaining typed draft roles exactly as listed before reporting the blocked draft again.',
    });
  }
  const catalog = session.config.credentialRoleCatalog;
  if (!catalog || !requested) return answer(pointToStoredCredentials(requested, isMobile));

  const selection = selectFrom(catalog, requested);
  const { role, status } = selection;
  const code = UNAVAILABLE_ROLE_CODES[status];
  const actionArgs = { role, status, ...(code && { code }) };
  await postModelMessage(runtime, { text: '', actionName: 'select_credential_role', actionArgs });
  remember(runtime, selection);
  if (status === 'configured') return answer({ status, role });
  const other = runtime.turn.roleToGoOnAs();
  return answer({
    status,
    role,
    code,
    instruction: other
      ? `Do not sign in as anybody else for what is to be tested as "${role}", and say in your report that it was not tested. For the rest, select "${other}" again and go on. Your plan has a login step for each of these roles, with the role as its credentialRole.`
      : 'Do not attempt authentication or substitute another role. Call assistant_v2_report with status: "blocked" and include a draftTestCase whose login step preserves this role as credentialRole.',
  });
}

/** A known role without an account in this session's browser is in use by another run. */
function selectFrom({ roles, seeded }: CredentialRoleCatalog, requested: string): CredentialRoleSelection {
  const { canonical } = resolveCredentialRole(requested, roles);
  if (canonical === null) return { role: requested, status: 'not_configured' };
  const isSeeded = resolveCredentialRole(canonical, seeded).canonical !== null;
  return { role: canonical, status: isSeeded ? 'configured' : 'busy' };
}

function remember({ turn }: Explorer, selection: CredentialRoleSelection): void {
  const key = credentialNameKey(selection.role);
  turn._credentialRoleSelections.set(key, selection);
  turn._pendingCredentialRoleSelections.delete(key);
  turn._lastCredentialRoleSelection = selection;
}

/** Most projects have no roles but accounts all the same. Nothing is recorded, or the turn would end as blocked. */
function pointToStoredCredentials(role: string | null, isMobile: boolean): ToolResponse {
  return {
    status: 'not_configured',
    role: role ?? '',
    instruction: `No role was selected, and nothing is blocked by that. To sign in, use the stored credential of the project that fits the task (refresh_context lists them) with ${credentialToolName(isMobile)}. Never use an account that the task does not mean.`,
  };
}

// ---- The stored credentials

/**
 * Puts the project's secrets where the browser can type them, and answers with what a model may know of them.
 * Called again when the user has changed them.
 */
export async function hydrateProjectCredentialContext(
  { baseDeps, turn }: Explorer,
  session: ChatSession,
): Promise<CredentialSummary[]> {
  const { id, projectId } = session;
  const { secretsService } = baseDeps;
  const [credentials, withLogins] = await Promise.all([
    listTestAccounts(baseDeps, projectId),
    listProjectCredentialsForLoginPolicy(projectId, secretsService),
  ]);
  const isAccount = ({ name }: CredentialSummary) => credentials.some(account => account.name === name);
  // Noted first: secrets that arrived must be taken back even if the turn breaks off here.
  turn._lastSeededSessionId = id;
  await seedSessionCredentials(id, projectId, baseDeps);
  applyLoginCredentialIdentities(session, withLogins.filter(isAccount));
  turn.hasCredentials = credentials.length > 0;
  return credentials;
}
