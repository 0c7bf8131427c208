import { Bolt, Folder, Menu as MenuIcon, Settings } from 'lucide-react';
import { useNavigate } from 'react-router';
import { IconButton } from '../kit/Button.tsx';
import { Menu, MenuItem } from '../kit/Menu.tsx';
import { useAuth } from '../parts/account/useAuth.ts';
import { FIXED_ROUTES, routePaths } from '../routePaths.ts';
import sidebar from './Sidebar.module.css';

interface UserMenuProps {
  projectId: string;
  /** "icon" for narrow bars. */
  variant?: 'pill' | 'icon';
  /** Where a link to them stands beside the menu. */
  hideAllProjects?: boolean;
}

/** The ways to what lies outside the chats. */
export function UserMenu({ projectId, variant = 'pill', hideAllProjects = false }: UserMenuProps) {
  const navigate = useNavigate();
  const { user } = useAuth();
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
    <Menu trigger={trigger} side={variant === 'icon' ? 'bottom' : 'top'}>
      {!hideAllProjects && (
        <MenuItem icon={<Folder size={16} />} onClick={() => navigate(FIXED_ROUTES.HOME)}>
          All projects
        </MenuItem>
      )}
      <MenuItem icon={<Bolt size={16} />} onClick={() => navigate(routePaths.projectSettings(projectId))}>
        Project settings
      </MenuItem>
      <MenuItem icon={<Settings size={16} />} onClick={() => navigate(routePaths.globalSettings(projectId))}>
        Global settings
      </MenuItem>
    </Menu>
  );
}
