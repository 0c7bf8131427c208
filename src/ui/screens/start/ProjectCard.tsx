/*
 * Draws one project of the list, with its last use, its open chats and whether it is shared. The
 * card is a link into the project, unless the project needs the desktop application and this is an
 * ordinary browser: then it is a plain box that gives the reason. Deleting goes through a dialog
 * that is loaded on demand.
 */
import {
  chatTabsOfProjectAtom,
  getDesktopApi,
  isProjectSharedWithUser,
  lastUseOfProjectAtom,
} from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { useAtomValue } from 'jotai';
import { ChevronRight, Trash2 } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { CARD_SURFACE, CardLink } from '../../kit/Card.tsx';
import { classNames } from '../../kit/classNames.ts';
import { TIME } from '../../kit/times.ts';
import { ChatsMark } from '../../parts/project/ChatMark.tsx';
import { shownAddress } from '../../parts/project/siteAddress.ts';
import { routePaths } from '../../routePaths.ts';
import styles from './ProjectList.module.css';

/**
 * `lazy` wants a module with a default export, so the named one is passed on as such. The import
 * starts when a dialog is first rendered.
 */
const DeleteProjectDialog = lazy(() =>
  import('../../parts/project/DeleteProjectDialog.tsx').then(module => ({
    default: module.DeleteProjectDialog,
  })),
);

export function ProjectCard({ project }: { project: ProjectRecord }) {
  // This atom and the next one hold functions, which are called here with the project or its id.
  const lastUseOf = useAtomValue(lastUseOfProjectAtom);
  const { openSessionIds } = useAtomValue(chatTabsOfProjectAtom)(project.id);
  const [isDeleting, setDeleting] = useState(false);
  const isShared = isProjectSharedWithUser(project);
  const obstacle = getDesktopApi() ? undefined : whyOnlyOnDesktop(project);
  // Built once, for the link as well as for the plain box.
  const content = (
    <>
      <span className={styles.head}>
        <span className={styles.name} title={project.name}>
          {project.name}
        </span>
        <ChatsMark sessionIds={openSessionIds} />
      </span>
      {project.defaultUrl && <span className={styles.address}>{shownAddress(project.defaultUrl)}</span>}
      <span className={styles.detail}>Last used {TIME.format(lastUseOf(project))}</span>
      {isShared && (
        <span className={styles.detail} data-testid={`project-shared-badge-${project.id}`}>
          Shared with you
        </span>
      )}
      {obstacle && <span className={styles.detail}>{obstacle}</span>}
    </>
  );
  // The delete button stands beside the link and not in it, so pressing it does not open the
  // project. It is also there for a project that cannot be opened here, but not for a shared one.
  return (
    <li className={styles.item} data-testid={`project-card-${project.id}`}>
      {obstacle ? (
        <div className={classNames(CARD_SURFACE, styles.card, styles.unavailable)}>{content}</div>
      ) : (
        <CardLink to={routePaths.project(project.id)} className={styles.card}>
          {content}
          <ChevronRight size={18} className={styles.chevron} />
        </CardLink>
      )}
      {!isShared && (
        <IconButton
          label={`Delete ${project.name}`}
          size="sm"
          className={styles.delete}
          onClick={() => setDeleting(true)}
        >
          <Trash2 size={16} />
        </IconButton>
      )}
      {isDeleting && (
        <Suspense>
          <DeleteProjectDialog project={project} onClose={() => setDeleting(false)} />
        </Suspense>
      )}
    </li>
  );
}

/** Phones and extensions are driven by the desktop application; an ordinary browser reaches neither. */
function whyOnlyOnDesktop({ targetType, extensionPath }: ProjectRecord): string | undefined {
  // The target type is asked first, so a mobile project that also has an extension path gets the
  // mobile text.
  if (targetType === 'mobile') return 'Mobile projects are available only in Zorvanta Desktop for now';
  if (extensionPath) return 'Extension projects are available only in Zorvanta Desktop for now';
  return undefined;
}
