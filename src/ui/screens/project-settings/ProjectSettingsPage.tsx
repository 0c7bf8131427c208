import { getWebClient, isProjectSharedWithUser, projectByIdAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useParams } from 'react-router';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { SettingsFrame } from '../../parts/account/SettingsFrame.tsx';
import { canRunFromCli } from '../../parts/cli/cliCommand.ts';
import { RefusedChanges } from '../../parts/page/RefusedChanges.tsx';
import { AgentSettings } from './AgentSettings.tsx';
import { CredentialsSection } from './CredentialsSection.tsx';
import { DangerZone } from './DangerZone.tsx';
import { ExtensionSection } from './ExtensionSection.tsx';
import { FilesSection } from './FilesSection.tsx';
import { LabelsSection } from './LabelsSection.tsx';
import { MemorySection } from './MemorySection.tsx';
import { MobileSection } from './MobileSection.tsx';
import { OrganizationSection } from './OrganizationSection.tsx';
import { ProjectSection } from './ProjectSection.tsx';
import { ServiceKeysSection } from './ServiceKeysSection.tsx';

export function ProjectSettingsPage() {
  const { projectId = '' } = useParams();
  const project = useAtomValue(projectByIdAtom)(projectId);
  const isMobile = project?.targetType === 'mobile';
  // Organisations, shared files and keys exist only there.
  const hasWebService = getWebClient() !== undefined;
  if (isProjectSharedWithUser(project)) {
    return (
      <SettingsFrame key={projectId} title="Project settings">
        <RefusedChanges projectId={projectId} />
        <CollapsibleSection label="Shared with you">
          Your organization shares this project with you. You can run and edit its test plans, runs, issues
          and labels; its owner keeps the project’s name, agent settings, files, service keys and deletion.
        </CollapsibleSection>
        <CredentialsSection projectId={projectId} />
        <LabelsSection projectId={projectId} />
      </SettingsFrame>
    );
  }
  return (
    // What was typed for one project is not for the next.
    <SettingsFrame key={projectId} title="Project settings">
      <RefusedChanges projectId={projectId} />
      {project && <ProjectSection project={project} />}
      {project && hasWebService && <OrganizationSection project={project} />}
      <AgentSettings projectId={projectId} isMobile={isMobile} />
      {project && isMobile && <MobileSection project={project} />}
      {project && !isMobile && <ExtensionSection project={project} />}
      <CredentialsSection projectId={projectId} />
      <MemorySection projectId={projectId} />
      <LabelsSection projectId={projectId} />
      {hasWebService && <FilesSection projectId={projectId} />}
      {canRunFromCli() && <ServiceKeysSection projectId={projectId} />}
      {project && <DangerZone project={project} />}
    </SettingsFrame>
  );
}
