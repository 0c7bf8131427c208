import { loadProjectsAction, projectsAtom, projectsErrorAtom, projectsLoadedAtom } from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { lazy, Suspense, useState } from 'react';
import { Notice } from '../../kit/Notice.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { useAuthGate } from '../../parts/account/authGate.ts';
import { QuietLink } from '../../parts/start/QuietLink.tsx';
import { WelcomeForm } from '../../parts/start/WelcomeForm.tsx';
import { FIXED_ROUTES } from '../../routePaths.ts';
import styles from './ProjectList.module.css';
import { ProjectList } from './ProjectList.tsx';

const SignInStep = lazy(() =>
  import('../../parts/start/SignInStep.tsx').then(module => ({ default: module.SignInStep })),
);

/** Everything begins here: with the first project, or with the choice of one. */
export function StartPage() {
  const hasProjects = useAtomValue(projectsAtom).length > 0;
  const isLoaded = useAtomValue(projectsLoadedAtom);
  const failure = useAtomValue(projectsErrorAtom);
  // The new project is in the list before its chat is ready to be shown.
  const [isCreating, setCreating] = useState(false);
  const authGate = useAuthGate(true);

  if (authGate !== 'allow') {
    return (
      <Suspense>
        <SignInStep state={authGate} />
      </Suspense>
    );
  }
  if (hasProjects && !isCreating) return <ProjectList />;
  if (isLoaded || isCreating) {
    return (
      <WelcomeForm onCreatingChange={setCreating}>
        {address => (
          <QuietLink
            to={FIXED_ROUTES.NEW_PROJECT}
            // A password in it would lie in the window's history.
            state={{ address: address.includes('@') ? '' : address }}
            data-testid="advanced-config-btn"
          >
            Advanced config
          </QuietLink>
        )}
      </WelcomeForm>
    );
  }
  return failure && <LoadingFailed message={failure} />;
}

/** An empty start page would look as if all projects were lost. */
function LoadingFailed({ message }: { message: string }) {
  const loadProjects = useSetAtom(loadProjectsAction);
  return (
    <PageColumn className={styles.page}>
      <Notice tone="danger" title="Your projects could not be read" onRetry={loadProjects}>
        {message}
      </Notice>
    </PageColumn>
  );
}
