import { projectByIdAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { useParams } from 'react-router';
import { SettingsFrame } from '../../parts/account/SettingsFrame.tsx';
import { AgentSettings } from './AgentSettings.tsx';
import { CredentialsSection } from './CredentialsSection.tsx';
import { DangerZone } from './DangerZone.tsx';
import { LabelsSection } from './LabelsSection.tsx';
import { MemorySection } from './MemorySection.tsx';
import { ProjectSection } from './ProjectSection.tsx';

export function ProjectSettingsPage() {
  const { projectId = '' } = useParams();
  const project = useAtomValue(projectByIdAtom)(projectId);
  return (
    // What was typed for one project is not for the next.
    <SettingsFrame key={projectId} title="Project settings">
      {project && <ProjectSection project={project} />}
      <AgentSettings projectId={projectId} />
      <CredentialsSection projectId={projectId} />
      <MemorySection projectId={projectId} />
      <LabelsSection projectId={projectId} />
      {project && <DangerZone project={project} />}
    </SettingsFrame>
  );
}
