import { createContext, type ReactNode, useContext, useLayoutEffect, useRef } from 'react';
import { useLocation, useNavigate, useParams } from 'react-router';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { FIXED_ROUTES } from '../../routePaths.ts';
import styles from './SettingsFrame.module.css';

const Leaving = createContext(() => {});

/** Does what the page's "Back" does. */
export const useLeaveSettings = (): (() => void) => useContext(Leaving);

/** A page of settings. It is left to wherever it was opened; a window that opened with it has no such place. */
export function SettingsFrame({ title, children }: { title: string; children: ReactNode }) {
  const navigate = useNavigate();
  const { key } = useLocation();
  const isInProject = useParams().projectId !== undefined;
  // The page stands until the next one is drawn, and a key may be saved later still. Whoever leads back then would leave
  // that next page, too.
  const open = useRef<string>(undefined);
  useLayoutEffect(() => {
    open.current = key;
    return () => {
      open.current = undefined;
    };
  }, [key]);
  const leave = () => {
    if (open.current !== key) return;
    open.current = undefined;
    void (key === 'default' ? navigate(FIXED_ROUTES.HOME) : navigate(-1));
  };
  return (
    <PageColumn className={isInProject ? undefined : styles.belowLogo}>
      <PageHeader title={title} onBack={leave} />
      <div className={styles.sections}>
        <Leaving value={leave}>{children}</Leaving>
      </div>
    </PageColumn>
  );
}
