import { getWebClient, isProjectSharedWithUser } from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import type { AuthGateState } from '../parts/account/authGate.ts';

/** Whether there is something to tell of who did what. Only a web service knows of organisations. */
export function hasActivity(project: ProjectRecord | null): boolean {
  const isByOrganisation = isProjectSharedWithUser(project) && project?.sharedVia === 'org';
  return getWebClient() !== undefined && (project?.orgShared || isByOrganisation);
}

/** Teammates send each other links to single runs and batches. */
export const isSharedByLink = (path: string): boolean => /\/(?:history|batch-runs)\/[^/]+$/.test(path);

interface ProjectAccessInputs {
  /** The project of the page, if it has one. */
  projectId: string | null;
  isGlobalSettingsPage: boolean;
  sidebarVisible: boolean;
  authGate: AuthGateState;
  ownsActiveProject: boolean;
  /** Before that, a project that is not in the list counts as the user's own. */
  projectsLoaded: boolean;
  orgSharedActiveProject: boolean;
}

/**
 * How much of a project the sidebar offers. "shared-editable": a project of the user's organisation, whose plans the
 * user may run and edit. "shared": a project that the user only looks at.
 */
export type ProjectAccessMode = 'full' | 'shared-editable' | 'shared' | 'hidden';

export function resolveProjectAccessMode(inputs: ProjectAccessInputs): {
  mode: ProjectAccessMode;
  isForeignProject: boolean;
} {
  const inProject = inputs.projectId !== null && !inputs.isGlobalSettingsPage;
  const isOrgShared = inProject && inputs.orgSharedActiveProject;
  const isForeignProject = inProject && (isOrgShared || (!inputs.ownsActiveProject && inputs.projectsLoaded));
  const showSidebar =
    (inputs.projectId !== null || inputs.isGlobalSettingsPage) &&
    inputs.sidebarVisible &&
    inputs.authGate === 'allow';

  let mode: ProjectAccessMode = 'full';
  if (!showSidebar) mode = 'hidden';
  else if (isOrgShared) mode = 'shared-editable';
  else if (isForeignProject) mode = 'shared';
  return { mode, isForeignProject };
}
