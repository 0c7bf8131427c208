/*
 * Shows the welcome form with a link back to the list of projects, for users who come here to add
 * another one.
 */
import { ArrowLeft } from 'lucide-react';
import { Link } from 'react-router';
import { FIXED_ROUTES } from '../../routePaths.ts';
import styles from './StartPage.module.css';
import { WelcomeForm } from './WelcomeForm.tsx';

/** For a further project. */
export function NewProjectPage() {
  return (
    <WelcomeForm>
      <Link to={FIXED_ROUTES.HOME} className={styles.quietLink}>
        <ArrowLeft size={14} />
        All projects
      </Link>
    </WelcomeForm>
  );
}
