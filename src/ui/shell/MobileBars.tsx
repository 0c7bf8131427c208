import { Building2, ChevronLeft, Folder } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link, useLocation, useNavigate } from 'react-router';
import { IconButton } from '../kit/Button.tsx';
import { Logo } from '../kit/Logo.tsx';
import { FIXED_ROUTES } from '../routePaths.ts';
import styles from './MobileBars.module.css';
import { isNavTabActive, PROJECT_NAV_TABS } from './navTabs.ts';

interface MobileTopBarProps {
  /** The page above this one. Null for those that the bar below leads to. */
  parentPath: string | null;
  /** Stands at the end. */
  children?: ReactNode;
}

export function MobileTopBar({ parentPath, children }: MobileTopBarProps) {
  const navigate = useNavigate();
  const { key } = useLocation();
  return (
    <div className={styles.top}>
      {parentPath ? (
        // A window that opened with this page has nothing to go back to.
        <IconButton label="Back" onClick={() => (key === 'default' ? navigate(parentPath) : navigate(-1))}>
          <ChevronLeft size={20} />
        </IconButton>
      ) : (
        <Logo variant="simple" style={{ height: 16 }} />
      )}
      <div className={styles.end}>{children}</div>
    </div>
  );
}

export function MobileBottomNav({ projectId }: { projectId: string }) {
  const { pathname } = useLocation();
  return (
    <nav className={styles.bottom} aria-label="Project">
      {PROJECT_NAV_TABS.map(({ key, label, icon: Icon, path }) => (
        <Link
          key={key}
          to={path(projectId)}
          className={styles.tab}
          aria-current={isNavTabActive(pathname, projectId, key) ? 'page' : undefined}
        >
          <Icon size={20} />
          {label}
        </Link>
      ))}
    </nav>
  );
}

/** For a project of somebody else, where there is nothing to go to. */
export function SharedProjectNav() {
  return (
    <nav className={styles.bottom} aria-label="Project" data-testid="mobile-shared-nav">
      <span className={styles.shared} data-testid="sidebar-shared-project">
        <Building2 size={16} />
        <span>Shared with you</span>
      </span>
      <Link to={FIXED_ROUTES.HOME} className={styles.allProjects} data-testid="sidebar-all-projects">
        <Folder size={16} />
        All projects
      </Link>
    </nav>
  );
}
