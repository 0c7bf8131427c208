import { loadProjectsAction, projectsAtom, projectsErrorAtom, projectsLoadedAtom } from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { ProjectList } from './ProjectList.tsx';
import styles from './StartPage.module.css';
import { WelcomeForm } from './WelcomeForm.tsx';

/** Everything begins here: with the first project, or with the choice of one. */
export function StartPage() {
  const hasProjects = useAtomValue(projectsAtom).length > 0;
  const isLoaded = useAtomValue(projectsLoadedAtom);
  const failure = useAtomValue(projectsErrorAtom);
  // The new project is in the list before its chat is ready to be shown.
  const [isCreating, setCreating] = useState(false);

  if (hasProjects && !isCreating) return <ProjectList />;
  if (isLoaded || isCreating) return <WelcomeForm onCreatingChange={setCreating} />;
  return failure && <LoadingFailed message={failure} />;
}

/** An empty start page would look as if all projects were lost. */
function LoadingFailed({ message }: { message: string }) {
  const loadProjects = useSetAtom(loadProjectsAction);
  return (
    <div className={styles.centre}>
      <Notice
        tone="danger"
        title="Your projects could not be read"
        actions={
          <Button size="sm" onClick={loadProjects}>
            Try again
          </Button>
        }
      >
        {message}
      </Notice>
    </div>
  );
}
