import { ArrowLeft, ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { Navigate, useLocation } from 'react-router';
import { useAuthGate } from '../../parts/account/authGate.ts';
import { hasFormDraft } from '../../parts/page/useFormDraft.ts';
import { QuietLink } from '../../parts/start/QuietLink.tsx';
import { WelcomeForm } from '../../parts/start/WelcomeForm.tsx';
import { FIXED_ROUTES } from '../../routePaths.ts';
import { PROJECT_FORM, ProjectForm } from './ProjectForm.tsx';
import styles from './projectEditor.module.css';

/** For a further project: an address is enough, and everything else can be set as well. */
export function ProjectEditorPage() {
  // Comes from the start page, which was left for the sake of the form.
  const { address } = (useLocation().state ?? {}) as { address?: string };
  const [isOpen, setOpen] = useState(address !== undefined || hasFormDraft(PROJECT_FORM));
  const authGate = useAuthGate(true);
  // The start page asks for the sign-in. Without it, the project would be nobody's.
  if (authGate === 'login') return <Navigate to={FIXED_ROUTES.HOME} replace />;
  if (authGate === 'checking') return null;
  return (
    <WelcomeForm address={address}>
      {typed => (
        <>
          <div className={styles.ways}>
            <QuietLink to={FIXED_ROUTES.HOME}>
              <ArrowLeft size={14} />
              All projects
            </QuietLink>
            <button
              type="button"
              className={styles.toggle}
              aria-expanded={isOpen}
              onClick={() => setOpen(!isOpen)}
            >
              Advanced config
              <ChevronDown size={14} />
            </button>
          </div>
          {isOpen && <ProjectForm initialAddress={typed} />}
        </>
      )}
    </WelcomeForm>
  );
}
