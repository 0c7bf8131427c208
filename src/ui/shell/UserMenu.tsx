import { projectByIdAtom, usePlatform } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import {
  Bolt,
  ChartNoAxesColumn,
  Folder,
  History,
  House,
  LogOut,
  Menu as MenuIcon,
  Settings,
} from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { useNavigate } from 'react-router';
import { IconButton } from '../kit/Button.tsx';
import { Menu, MenuItem } from '../kit/Menu.tsx';
import { useAuth } from '../parts/account/useAuth.ts';
import { FIXED_ROUTES, routePaths } from '../routePaths.ts';
import { hasActivity } from './projectAccess.ts';
import sidebar from './Sidebar.module.css';

// Where nobody signs in, nobody signs out.
const SignOutDialog = lazy(() =>
  import('../parts/account/SignOutDialog.tsx').then(module => ({ default: module.SignOutDialog })),
);

interface UserMenuProps {
  projectId: string;
  /** "icon" for narrow bars. */
  variant?: 'pill' | 'icon';
  /** The sidebar has its own links to all projects, and to what was done in this one. */
  isBesideLinks?: boolean;
}

/** The ways to what lies outside the chats. */
export function UserMenu({ projectId, variant = 'pill', isBesideLinks = false }: UserMenuProps) {
  const navigate = useNavigate();
  const { service } = usePlatform();
  const { user, webApiUrl } = useAuth();
  const project = useAtomValue(projectByIdAtom)(projectId);
  const [isSigningOut, setSigningOut] = useState(false);
  const trigger =
    variant === 'icon' ? (
      <IconButton label="Menu">
        <MenuIcon size={18} />
      </IconButton>
    ) : (
      <button type="button" className={sidebar.link} title={user?.email}>
        <Settings size={16} />
        {user?.email ?? 'Settings'}
      </button>
    );
  return (
    <>
      <Menu trigger={trigger} side={variant === 'icon' ? 'bottom' : 'top'}>
        {user && (
          <MenuItem
            icon={<House size={16} />}
            onClick={() => service.app.openExternal(`${webApiUrl}/en/auth/dashboard`)}
          >
            Account & Usage
          </MenuItem>
        )}
        {!isBesideLinks && (
          <MenuItem icon={<Folder size={16} />} onClick={() => navigate(FIXED_ROUTES.HOME)}>
            All projects
          </MenuItem>
        )}
        <MenuItem
          icon={<ChartNoAxesColumn size={16} />}
          onClick={() => navigate(routePaths.dashboard(projectId))}
        >
          Dashboard
        </MenuItem>
        {!isBesideLinks && hasActivity(project) && (
          <MenuItem icon={<History size={16} />} onClick={() => navigate(routePaths.activity(projectId))}>
            Activity
          </MenuItem>
        )}
        <MenuItem icon={<Bolt size={16} />} onClick={() => navigate(routePaths.projectSettings(projectId))}>
          Project settings
        </MenuItem>
        <MenuItem
          icon={<Settings size={16} />}
          onClick={() => navigate(routePaths.globalSettings(projectId))}
        >
          Global settings
        </MenuItem>
        {user && (
          <MenuItem icon={<LogOut size={16} />} onClick={() => setSigningOut(true)}>
            Sign out
          </MenuItem>
        )}
      </Menu>
      {isSigningOut && (
        <Suspense>
          <SignOutDialog onClose={() => setSigningOut(false)} />
        </Suspense>
      )}
    </>
  );
}
