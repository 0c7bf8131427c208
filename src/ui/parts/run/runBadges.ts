// Short words beside a run or a plan: whose it is, where it comes from, and whom it signs in as.
import type { ChatMessage, TestPlanRecord, TestPlanV2Run } from '@zorvanta/shared-types';

export interface RunBadge {
  label: string;
  /** Shown under the pointer. */
  title?: string;
}

export const runOriginBadge = (origin: TestPlanV2Run['origin']): RunBadge | undefined =>
  origin === 'cli' ? { label: 'CLI', title: 'Started from the CLI' } : undefined;

/** To somebody who is not signed in, everybody is somebody else. */
export const ranByTeammateBadge = (ranBy: string | undefined, viewerUserId?: string): RunBadge | undefined =>
  ranBy && ranBy !== viewerUserId
    ? { label: 'Ran by a teammate', title: 'Started by another member of your organization' }
    : undefined;

export function lastEditedByBadge(
  { lastEditedBy, lastEditedByName }: Pick<TestPlanRecord, 'lastEditedBy' | 'lastEditedByName'>,
  viewerUserId?: string,
): RunBadge | undefined {
  if (!lastEditedBy || lastEditedBy === viewerUserId) return undefined;
  const name = lastEditedByName?.trim();
  return name
    ? { label: `Last edited by ${name}`, title: `Last saved by ${name}` }
    : { label: 'Last edited by a teammate', title: 'Last saved by another member of your organization' };
}

type RunMessage = Pick<ChatMessage, 'actionName' | 'actionArgs' | 'runId'>;

/** The account that was asked for in this run alone. */
export function runCredentialRoleLabel(messages: readonly RunMessage[], runId?: string): string | undefined {
  const roles = messages
    .filter(message => message.actionName === 'run_with_credential_role')
    .filter(message => !runId || message.runId === runId)
    .map(({ actionArgs }) => actionArgs?.credentialRole)
    .flatMap(role => (typeof role === 'string' && role.trim()) || []);
  return roles.length > 0 ? `This run: ${roles.at(-1)}` : undefined;
}
