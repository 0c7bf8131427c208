/*
 * Lays the window out around the router's outlet and decides how much of a project may be seen.
 * The project id in the path leads the way: useProjectAccess weighs it together with the answer of
 * the sign-in gate and returns a mode and two flags. AppShell picks sidebar or bars by these and
 * by the window's width, while ProjectPage picks the routed page or an explanation in its place.
 * Notices, toasts and closing questions stay mounted whatever page is shown.
 */
import {
  appStore,
  authDisabledAtom,
  getDesktopApi,
  hasUnsavedSteps,
  isProjectSharedWithUser,
  loadProjectsAction,
  planDraftsAtom,
  projectByIdAtom,
  projectsLoadedAtom,
  sidebarVisibleAtom,
  useIsNarrowScreen,
} from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Folder, Settings } from 'lucide-react';
import { lazy, Suspense, useEffect } from 'react';
import { Link, Outlet, useLocation } from 'react-router';
import { classNames } from '../kit/classNames.ts';
import { EmptyState } from '../kit/EmptyState.tsx';
import { type AuthGateState, useAuthGate } from '../parts/account/authGate.ts';
import { useAuth } from '../parts/account/useAuth.ts';
import { useOvertakenSteps } from '../parts/plan/useOvertakenSteps.ts';
import { FIXED_ROUTES, projectIdOfPath, routePaths } from '../routePaths.ts';
import styles from './AppShell.module.css';
import { ClosingChat } from './ClosingChat.tsx';
import { ClosingWindow } from './ClosingWindow.tsx';
import { ConnectionBanner } from './ConnectionBanner.tsx';
import { CornerLogo } from './CornerLogo.tsx';
import { HostQuestions } from './HostQuestions.tsx';
import { MobileBottomNav, MobileTopBar, SharedProjectNav } from './MobileBars.tsx';
import { NewVersionPrompt } from './NewVersionPrompt.tsx';
import { isNavTabActive, PROJECT_NAV_TABS } from './navTabs.ts';
import { isSharedByLink, type ProjectAccessMode, resolveProjectAccessMode } from './projectAccess.ts';
import { RightClicks } from './RightClicks.tsx';
import { TitleBar } from './TitleBar.tsx';
import { ToastRegion } from './ToastRegion.tsx';
import { UpdateInstallPrompt } from './UpdateInstallPrompt.tsx';
import { useProjectKeys } from './useProjectKeys.ts';
import { useScrollPlaces } from './useScrollPlaces.ts';

// The start page has none of these, and should not wait for them.
const Sidebar = lazy(() => import('./Sidebar.tsx').then(module => ({ default: module.Sidebar })));
const ChatControls = lazy(() =>
  import('./ChatControls.tsx').then(module => ({ default: module.ChatControls })),
);
const UserMenu = lazy(() => import('./UserMenu.tsx').then(module => ({ default: module.UserMenu })));
const ProjectSignInGate = lazy(() =>
  import('../parts/account/SignInGate.tsx').then(module => ({ default: module.ProjectSignInGate })),
);
/**
 * React loads this once and keeps the result, so the wait of 500 ms and then for an idle moment is
 * not repeated on later visits. The Suspense around it has no fallback: until the import is done,
 * the whole backdrop is absent.
 */
const ShaderBackground = lazy(async () => {
  // Without a graphics card its first picture holds up the whole page, so whatever the user came for goes first.
  await new Promise(resolve => setTimeout(() => requestIdleCallback(resolve), 500));
  return { default: (await import('../kit/ShaderBackground.tsx')).ShaderBackground };
});

/** The frame around every page. */
export function AppShell() {
  const { pathname } = useLocation();
  const projectId = projectIdOfPath(pathname);
  const isNarrow = useIsNarrowScreen();
  const authGate = useAuthGate(projectId !== null);
  // The gate's answer is an input here, so it has to be read first.
  const { mode, isMissing, isOthers } = useProjectAccess(projectId, pathname, isNarrow, authGate);
  const isOnlyShared = mode === 'shared';
  const scroller = useScrollPlaces();
  // A hook cannot be skipped, so null stands for every case in which the project's own page is not
  // shown: missing, somebody else's, or still behind the sign-in gate.
  useProjectKeys(isMissing || isOthers || authGate !== 'allow' ? null : projectId);

  // Sidebar and bottom bar exclude each other by width, and mode "hidden" removes both. With mode
  // "shared" a narrow window gets SharedProjectNav in place of MobileBottomNav, and its top bar is
  // given no project; a wide one hands the mode on to the sidebar. A missing project has no
  // navigation of its own in either width.
  return (
    <div className={styles.window}>
      <header className={isNarrow || projectId ? undefined : styles.corners}>
        <TitleBar hasSidebar={projectId !== null && !isMissing} />
        {isNarrow && <NarrowTopBar projectId={isMissing || isOnlyShared ? null : projectId} />}
        {!isNarrow && !projectId && <CornerLogo />}
      </header>
      {!isNarrow && !projectId && (
        <Suspense>
          <div className={styles.backdrop}>
            <ShaderBackground />
          </div>
        </Suspense>
      )}
      <div className={styles.columns}>
        {!isNarrow && projectId && !isMissing && mode !== 'hidden' && (
          <Suspense fallback={<div className={styles.sidebarPlace} />}>
            <Sidebar projectId={projectId} mode={mode} />
          </Suspense>
        )}
        <main ref={scroller} className={classNames(styles.main, !projectId && styles.outside)}>
          {authGate !== 'allow' && (
            <Suspense>
              <ProjectSignInGate state={authGate} />
            </Suspense>
          )}
          {authGate === 'allow' && <ProjectPage isMissing={isMissing} isOthers={isOthers} />}
        </main>
      </div>
      {!isNarrow && !projectId && pathname !== FIXED_ROUTES.SETTINGS && (
        <SettingsLink className={styles.corner} />
      )}
      {isNarrow && projectId && !isMissing && mode !== 'hidden' && !isOnlyShared && (
        <MobileBottomNav projectId={projectId} />
      )}
      {isNarrow && isOnlyShared && !isMissing && <SharedProjectNav />}
      <ServiceNotices />
      <ToastRegion />
      <HostQuestions />
      <RightClicks />
      <ClosingChat />
      <ClosingWindow />
    </div>
  );
}

/** What the web service and the update server have to say, where there are any. */
function ServiceNotices() {
  const { signInService, webApiUrl } = useAuth();
  // Called for its effect alone; it stands here so that it runs on every page.
  useOvertakenSteps();
  // The banner needs a sign-in service. The prompt for a new version needs a web service and a
  // browser, so the desktop app does not show it even when it has a web address.
  return (
    <>
      <UpdateInstallPrompt />
      {signInService && <ConnectionBanner service={signInService} />}
      {webApiUrl && !getDesktopApi() && <NewVersionPrompt />}
    </>
  );
}

/**
 * The two flags are not exclusive: a missing project is also marked as somebody else's, so whoever
 * reads both has to test isMissing first.
 */
interface ProjectAccess {
  mode: ProjectAccessMode;
  /** Somebody else's, who shares no more of it than single runs. */
  isOthers: boolean;
  /** The address names a project that is nowhere. */
  isMissing: boolean;
}

/**
 * Brings the address, the project list and the sign-in state together. It runs on pages outside a
 * project as well, where projectId is null.
 */
function useProjectAccess(
  projectId: string | null,
  pathname: string,
  isNarrow: boolean,
  authGate: AuthGateState,
): ProjectAccess {
  const project = useAtomValue(projectByIdAtom)(projectId ?? '');
  const projectsLoaded = useAtomValue(projectsLoadedAtom);
  const hasNoWebService = useAtomValue(authDisabledAtom);
  const sidebarVisible = useAtomValue(sidebarVisibleAtom);
  const isShared = isProjectSharedWithUser(project);
  const { mode, isForeignProject } = resolveProjectAccessMode({
    projectId,
    isGlobalSettingsPage: pathname === FIXED_ROUTES.SETTINGS,
    // A narrow window has bars in its place, whatever the user chose in a wide one.
    sidebarVisible: isNarrow || sidebarVisible,
    authGate,
    ownsActiveProject: project !== null && !isShared,
    projectsLoaded,
    orgSharedActiveProject: isShared && project?.sharedVia === 'org',
  });
  // Elsewhere an unknown project may be a teammate's; where all data lie on this machine, it was deleted.
  const isMissing = hasNoWebService && isForeignProject && !project;
  // A project shared through the organisation can be foreign and still open in full, hence the
  // exception. A foreign project that is not in the list has no sharedVia, so it counts as
  // somebody else's.
  return { mode, isMissing, isOthers: isForeignProject && project?.sharedVia !== 'org' };
}

/** Whatever the address says, it shows no more than the sidebar offers. */
function ProjectPage({ isMissing, isOthers }: Omit<ProjectAccess, 'mode'>) {
  const { pathname } = useLocation();
  // This must come before the next test, because isOthers is true for a missing project too and
  // would lead to the wrong explanation.
  if (isMissing) return <MissingProject />;
  if (!isOthers || isSharedByLink(pathname)) return <Outlet />;
  // The key mounts the component anew for each address. Its effect has no dependencies, so without
  // the key the project list would be read again only for the first of several such pages.
  return <ProjectOfOthers key={pathname} pathname={pathname} />;
}

/**
 * Index 4 is the fourth segment of the path, as the leading slash yields an empty first part:
 * "/a/b/c/d" gives "d". That segment is taken as the plan's id; on a shorter path the lookup
 * should find no draft, and the text about unsaved writing is left out.
 */
function ProjectOfOthers({ pathname }: { pathname: string }) {
  // Its owner may have taken it back while the user was writing in a plan.
  const draft = useAtomValue(planDraftsAtom)[pathname.split('/')[4] ?? ''];
  // It may have been made, or shared, since the list was read.
  useEffect(() => void appStore.set(loadProjectsAction), []);
  return (
    <EmptyState
      icon={<Folder size={28} />}
      title="This project is not among yours"
      action={<Link to={FIXED_ROUTES.HOME}>All projects</Link>}
    >
      It was deleted, or its owner does not share it with you.
      {hasUnsavedSteps(draft) && (
        <>
          {' '}
          What you have written in this plan is still here:
          <pre className={styles.kept}>{draft?.text}</pre>
        </>
      )}
    </EmptyState>
  );
}

function MissingProject() {
  return (
    <EmptyState
      icon={<Folder size={28} />}
      title="This project does not exist"
      action={<Link to={FIXED_ROUTES.HOME}>All projects</Link>}
    >
      It may have been deleted.
    </EmptyState>
  );
}

/** Offers what the sidebar has in a wide window. */
function NarrowTopBar({ projectId }: { projectId: string | null }) {
  // projectId is null here also when the address names a project that is missing or only shared.
  // The bar then offers the ways out, home and settings, each left out on the page it leads to.
  const { pathname } = useLocation();
  return (
    <MobileTopBar parentPath={parentPathOf(pathname)}>
      {projectId ? (
        <Suspense>
          <ChatControls projectId={projectId} />
          <UserMenu projectId={projectId} variant="icon" />
        </Suspense>
      ) : (
        <>
          {pathname !== FIXED_ROUTES.HOME && (
            <Link to={FIXED_ROUTES.HOME} title="All projects" className={styles.iconLink}>
              <Folder size={18} />
            </Link>
          )}
          {pathname !== FIXED_ROUTES.SETTINGS && <SettingsLink />}
        </>
      )}
    </MobileTopBar>
  );
}

function SettingsLink({ className }: { className?: string }) {
  return (
    <Link to={FIXED_ROUTES.SETTINGS} title="Settings" className={classNames(styles.iconLink, className)}>
      <Settings size={18} />
    </Link>
  );
}

/** Settings have their own way back, in wide windows as well. */
function parentPathOf(pathname: string): string | null {
  // Finds where the way back leads. From a page below a tab it is the tab's own path; where no tab
  // matches, it is the project's assistant. On the target itself the answer is null, so that a
  // page never links back to itself.
  const projectId = projectIdOfPath(pathname);
  if (!projectId || pathname.endsWith('settings')) return null;
  const tab = PROJECT_NAV_TABS.find(({ key }) => isNavTabActive(pathname, projectId, key));
  const path = tab?.path(projectId) ?? routePaths.projectAssistant(projectId);
  return path === pathname ? null : path;
}
