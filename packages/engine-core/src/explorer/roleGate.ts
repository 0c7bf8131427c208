import { credentialNameKey, typedCredentialRole } from '@zorvanta/shared-types';
import type { ToolResponse } from '../contracts/loop.ts';
import { answer } from '../runtime/toolAnswer.ts';
import { claimsCompletion, type ExplorerReport } from './reportArguments.ts';
import { mayLackPlan, type ReportGate } from './reportGates.ts';
import type { Explorer } from './types.ts';

/** For roles that were not selected, and then for those that the plan lacks. After that the work counts more. */
export const MAX_CREDENTIAL_ROLE_REJECTIONS = 3;

/** The roles that the agent worked as and those that its plan signs in as have to be the same. */
export const requireCredentialRoles: ReportGate = (runtime, report) => {
  const { turn } = runtime;
  const isUnavailable = turn.selectedUnavailableCredentialRoles().length > 0;
  const authored = rolesOfPlan(report);
  const unselected = findUnselectedRoles(runtime, report, authored);
  const fault =
    unselected.length > 0
      ? { status: 'credential_role_selection_required', roles: unselected, instruction: SELECT_ROLES }
      : findMissingRoles(runtime, report, authored);
  const mayRefuse = turn._credentialRoleRejections < MAX_CREDENTIAL_ROLE_REJECTIONS;
  turn._pendingCredentialRoleSelections = new Set(mayRefuse ? unselected : []);
  if (fault && mayRefuse) {
    turn._credentialRoleRejections += 1;
    return answer(fault);
  }
  if (fault) {
    const { status } = fault;
    runtime.log('warn', 'ExplorerRuntime', 'credential_role_fail_open', { status });
  }
  if (isUnavailable && claimsCompletion(report)) report.status = 'blocked';
  return undefined;
};

const SELECT_ROLES =
  'Call select_credential_role once for each typed login role before reporting the draft. Keep unavailable roles typed and do not substitute another account.';

const rolesOfPlan = ({ draft }: ExplorerReport): Set<string> =>
  new Set(
    (draft?.steps ?? []).flatMap(step => {
      const role = typedCredentialRole(step);
      return role === null ? [] : [credentialNameKey(role)];
    }),
  );

/** An agent that maps the app signs in as nobody, and has no tool to select a role. */
function findUnselectedRoles(
  { turn, baseDeps }: Explorer,
  { context }: ExplorerReport,
  authored: ReadonlySet<string>,
): string[] {
  if (baseDeps.isDiscoveryRun || !context.session.config.credentialRoleCatalog) return [];
  return [...authored].filter(role => !turn._credentialRoleSelections.has(role));
}

function findMissingRoles(
  { turn, baseDeps }: Explorer,
  report: ExplorerReport,
  authored: ReadonlySet<string>,
): ToolResponse | undefined {
  const isUnavailable = turn.selectedUnavailableCredentialRoles().length > 0;
  const selections = [...turn._credentialRoleSelections];
  const missingRoles = selections.filter(([key]) => !authored.has(key)).map(([, { role }]) => role);
  // Without a plan there is no step to name a role on. But of work that could not begin, the plan is all that remains.
  const needsRoles = Boolean(report.draft?.steps.length) || (isUnavailable && !mayLackPlan(baseDeps, report));
  if (missingRoles.length === 0 || !needsRoles) return undefined;
  return {
    status: 'credential_role_mismatch',
    missingRoles,
    instruction:
      'Add each selected role as credentialRole on its authRole: "login" step. Do not encode the role only in step text.',
  };
}
