/*
 * Draws the column beside a project's pages: logo, project card, lists of chats, test plans and
 * issues, and the links at the bottom. The access mode decides how much of it there is. In the
 * mode "shared" the card is a plain notice, and the lists and the user menu are left out;
 * "shared-editable" has everything and adds a badge to the card. The project itself is looked up
 * by id in the shared store, and each section reads its own data from the same id.
 */
import { chatTabsAtom, projectByIdAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Building2, ChartNoAxesColumn, Folder, History } from 'lucide-react';
import { Link, useNavigate } from 'react-router';
import { Logo } from '../kit/Logo.tsx';
import { ChatsMark } from '../parts/project/ChatMark.tsx';
import { shownAddress } from '../parts/project/siteAddress.ts';
import { FIXED_ROUTES, routePaths } from '../routePaths.ts';
import { hasActivity, type ProjectAccessMode } from './projectAccess.ts';
import styles from './Sidebar.module.css';
import { SidebarChatsSection } from './SidebarChatsSection.tsx';
import { SidebarIssuesSection } from './SidebarIssuesSection.tsx';
import { SidebarTestPlansSection } from './SidebarTestPlansSection.tsx';
import { UserMenu } from './UserMenu.tsx';
import { useChatKeys } from './useChatKeys.ts';
import { useNewChat } from './useNewChat.ts';

/**
 * The chats of other projects are gathered into one flat list of session ids for the mark at "All
 * projects". With chats a and b open here and c elsewhere, the mark gets only c.
 */
export function Sidebar({ projectId, mode }: { projectId: string; mode: ProjectAccessMode }) {
  // Agents go on working while the user looks at another project.
  const otherChats = Object.entries(useAtomValue(chatTabsAtom)).flatMap(([id, tabs]) =>
    tabs && id !== projectId ? tabs.openSessionIds : [],
  );
  // The atom holds a lookup function, which is then called with the id. The project can be
  // missing, so the card below has words to fall back on.
  const project = useAtomValue(projectByIdAtom)(projectId);
  return (
    <aside className={styles.sidebar} aria-label="Project">
      <SidebarLogo projectId={projectId} isShared={mode === 'shared'} />
      {mode === 'shared' ? (
        <SharedProjectCard />
      ) : (
        <>
          <ProjectCard projectId={projectId} isShared={mode === 'shared-editable'} />
          <div className={styles.lists}>
            <div className={styles.sections}>
              <SidebarChatsSection projectId={projectId} />
              {/* The plans of another project are not new ones. */}
              <SidebarTestPlansSection key={projectId} projectId={projectId} />
              <SidebarIssuesSection projectId={projectId} />
            </div>
          </div>
        </>
      )}
      <div className={styles.bottom}>
        {hasActivity(project) && (
          <Link
            to={routePaths.activity(projectId)}
            className={styles.link}
            data-testid="sidebar-project-activity"
          >
            <History size={16} />
            Activity
          </Link>
        )}
        <Link to={FIXED_ROUTES.HOME} className={styles.link} data-testid="sidebar-all-projects">
          <Folder size={16} />
          All projects
          <ChatsMark sessionIds={otherChats} />
        </Link>
        {mode !== 'shared' && <UserMenu projectId={projectId} isBesideLinks />}
      </div>
    </aside>
  );
}

/**
 * The logo is a button with two uses: it starts a new chat, or leads to all projects where the
 * project is merely shared, since no chats are offered there.
 */
function SidebarLogo({ projectId, isShared }: { projectId: string; isShared: boolean }) {
  const navigate = useNavigate();
  // Called in both cases, though a shared project does not use the result, because a hook must not
  // depend on a condition.
  const { newChat } = useNewChat(projectId);
  const withChatKeys = useChatKeys(projectId);
  return (
    <button
      type="button"
      className={styles.logo}
      title={isShared ? 'All projects' : withChatKeys('New chat', 'Mod+T')}
      data-testid="sidebar-logo"
      onClick={isShared ? () => navigate(FIXED_ROUTES.HOME) : newChat}
    >
      <Logo variant="simple" style={{ height: 16 }} />
    </button>
  );
}

/**
 * Leads to the dashboard. Until the project is known the name reads "Project" and the address is
 * left out.
 */
function ProjectCard({ projectId, isShared }: { projectId: string; isShared: boolean }) {
  const project = useAtomValue(projectByIdAtom)(projectId);
  // A missing or empty URL ends here and is not passed on to be shortened.
  const address = project?.defaultUrl && shownAddress(project.defaultUrl);
  return (
    <Link
      to={routePaths.dashboard(projectId)}
      title="Open dashboard"
      className={styles.project}
      data-testid="project-card-dashboard"
    >
      <ChartNoAxesColumn size={16} className={styles.projectIcon} />
      <div className={styles.projectName} title={project?.name}>
        {project?.name ?? 'Project'}
      </div>
      {isShared && <SharedOrgBadge />}
      {address && (
        <div className={styles.projectUrl} title={address}>
          {address}
        </div>
      )}
    </Link>
  );
}

/**
 * Only for the mode "shared-editable", where the user works in the project but does not own it.
 */
function SharedOrgBadge() {
  return (
    <div
      className={styles.sharedBadge}
      title="Shared with you by your organization. You can run and edit test plans; the owner keeps project settings."
      data-testid="shared-org-badge"
    >
      <Building2 size={12} />
      Shared · org
    </div>
  );
}

/**
 * Takes the place of the project card in the mode "shared". It is no link, as the dashboard is not
 * offered in this mode.
 */
function SharedProjectCard() {
  return (
    <div className={styles.project} data-testid="sidebar-shared-project">
      <div className={styles.shared}>
        <Building2 size={16} />
        Shared with you
      </div>
      <p className={styles.sharedWords}>This run belongs to a teammate’s project.</p>
    </div>
  );
}
