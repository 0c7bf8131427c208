import type { ReactNode } from 'react';
import { useLocation, useNavigate, useParams } from 'react-router';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { FIXED_ROUTES } from '../../routePaths.ts';
import styles from './SettingsFrame.module.css';

/** A page of settings. It is left to wherever it was opened; a window that opened with it has no such place. */
export function SettingsFrame({ title, children }: { title: string; children: ReactNode }) {
  const navigate = useNavigate();
  const { key } = useLocation();
  const isInProject = useParams().projectId !== undefined;
  return (
    <PageColumn className={isInProject ? undefined : styles.belowLogo}>
      <PageHeader
        title={title}
        onBack={() => (key === 'default' ? navigate(FIXED_ROUTES.HOME) : navigate(-1))}
      />
      <div className={styles.sections}>{children}</div>
    </PageColumn>
  );
}
