import { usePlatform } from '@zorvanta/platform';
import { DashboardLink } from '../kit/DashboardLink.tsx';
import { Logo } from '../kit/Logo.tsx';
import { useAuth } from '../parts/account/useAuth.ts';
import styles from './CornerLogo.module.css';

/** On pages outside a project. It leads to the web service, where there is one. */
export function CornerLogo() {
  const { service } = usePlatform();
  const { webApiUrl, isAuthenticated } = useAuth();
  if (!webApiUrl) return <Logo className={styles.logo} style={{ height: 30 }} />;
  return (
    <DashboardLink
      destination={isAuthenticated ? `${webApiUrl}/en/auth/dashboard` : webApiUrl}
      onOpen={service.app.openExternal}
    />
  );
}
