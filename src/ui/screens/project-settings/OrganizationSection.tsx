import { appStore, changeProject, loadProjectsAction } from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { useState } from 'react';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { Select } from '../../kit/Select.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import styles from './settings.module.css';
import { showOutcome } from './showOutcome.ts';

export function OrganizationSection({ project }: { project: ProjectRecord }) {
  const [isSaving, setSaving] = useState(false);
  const share = async (orgShared: boolean) => {
    setSaving(true);
    await showOutcome(
      async () => {
        // Nobody else sees it before the service has it.
        await changeProject(project.id, () => ({ orgShared }), { awaitCloud: true });
        await appStore.set(loadProjectsAction);
      },
      orgShared ? 'Shared with your organization' : 'Organization sharing turned off',
      'Failed to update sharing',
    );
    setSaving(false);
  };
  return (
    <CollapsibleSection label="Organization">
      <SettingRow
        title="Share with organization"
        description="Every member of your organization gets full run and edit access to this project’s test plans, runs, issues and labels, with their identity recorded on what they run and change. Project settings, files, service keys and deletion stay yours."
      >
        <Select
          className={styles.choice}
          ariaLabel="Share with organization"
          testId="org-share-select"
          options={[
            { value: 'off', label: 'Off (default)' },
            { value: 'on', label: 'On' },
          ]}
          value={project.orgShared ? 'on' : 'off'}
          onChange={choice => share(choice === 'on')}
          disabled={isSaving}
        />
      </SettingRow>
    </CollapsibleSection>
  );
}
