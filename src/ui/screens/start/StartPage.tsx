import {
  authReadyAtom,
  getDesktopApi,
  loadProjectsAction,
  projectsAtom,
  projectsErrorAtom,
  projectsLoadedAtom,
  takeStartAddress,
} from '@zorvanta/platform';
import { useAtomValue, useSetAtom } from 'jotai';
import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import { Notice } from '../../kit/Notice.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { useAuthGate } from '../../parts/account/authGate.ts';
import { useAuth } from '../../parts/account/useAuth.ts';
import { QuietLink } from '../../parts/start/QuietLink.tsx';
import { parseTargetUrl, type Target } from '../../parts/start/targetUrl.ts';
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
  const [proposed, forgetProposed] = useProposedTarget();

  if (authGate !== 'allow') {
    return (
      <Suspense>
        <SignInStep state={authGate} />
      </Suspense>
    );
  }
  if (hasProjects && !isCreating && !proposed) return <ProjectList />;
  if (isLoaded || isCreating) {
    return (
      <WelcomeForm proposed={proposed} onCreatingChange={setCreating}>
        {address => (
          <>
            <QuietLink
              to={FIXED_ROUTES.NEW_PROJECT}
              // A password in it would lie in the window's history.
              state={{ address: address.includes('@') ? '' : address }}
              data-testid="advanced-config-btn"
            >
              Advanced config
            </QuietLink>
            {hasProjects && (
              <QuietLink to={FIXED_ROUTES.HOME} onClick={forgetProposed}>
                All projects
              </QuietLink>
            )}
          </>
        )}
      </WelcomeForm>
    );
  }
  return failure && <LoadingFailed message={failure} />;
}

/** What the user has wanted to test before they signed in. A function forgets it. */
function useProposedTarget(): [Target | undefined, () => void] {
  const { isAuthenticated } = useAuth();
  const isReady = useAtomValue(authReadyAtom) && isAuthenticated;
  const [proposed, setProposed] = useState<Target>();
  const isAsked = useRef(false);
  useEffect(() => {
    if (!isReady || isAsked.current) return;
    isAsked.current = true;
    void takeStartAddress().then(address => {
      const target = parseTargetUrl(address ?? '');
      if ('refusal' in target) return;
      // An ordinary browser reaches no other addresses, and keeps no passwords.
      if (getDesktopApi() || (target.kind === 'public' && !target.signIn)) setProposed(target);
    });
  }, [isReady]);
  return [proposed, () => setProposed(undefined)];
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
