/*
 * Offers the deletion of a project behind a confirmation dialog. After the deletion it goes to the
 * home route and replaces the history entry, so that Back doesn't lead to the page of a project
 * that is gone.
 */
import type { ProjectRecord } from '@zorvanta/shared-types';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { CollapsibleSection } from '../../kit/CollapsibleSection.tsx';
import { SettingRow } from '../../kit/SettingRow.tsx';
import { DeleteProjectDialog } from '../../parts/project/DeleteProjectDialog.tsx';
import { FIXED_ROUTES } from '../../routePaths.ts';

export function DangerZone({ project }: { project: ProjectRecord }) {
  const navigate = useNavigate();
  // The dialog is mounted only while this is true, so each opening starts it afresh.
  const [isDeleting, setDeleting] = useState(false);
  return (
    <CollapsibleSection label="Danger zone">
      <SettingRow title="Permanently delete this project and all its data.">
        <Button variant="danger" onClick={() => setDeleting(true)}>
          Delete project
        </Button>
      </SettingRow>
      {isDeleting && (
        <DeleteProjectDialog
          project={project}
          onClose={() => setDeleting(false)}
          onDeleted={() => navigate(FIXED_ROUTES.HOME, { replace: true })}
        />
      )}
    </CollapsibleSection>
  );
}
