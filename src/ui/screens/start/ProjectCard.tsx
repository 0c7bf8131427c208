import { getDesktopApi, isProjectSharedWithUser } from '@zorvanta/platform';
import type { ProjectRecord } from '@zorvanta/shared-types';
import { ChevronRight, Trash2 } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { IconButton } from '../../kit/Button.tsx';
import { CARD_SURFACE, CardLink } from '../../kit/Card.tsx';
import { classNames } from '../../kit/classNames.ts';
import { routePaths } from '../../routePaths.ts';
import styles from './ProjectList.module.css';

const DeleteProjectDialog = lazy(() =>
  import('./DeleteProjectDialog.tsx').then(module => ({ default: module.DeleteProjectDialog })),
);

export function ProjectCard({ project }: { project: ProjectRecord }) {
  const [isDeleting, setDeleting] = useState(false);
  const obstacle = getDesktopApi() ? undefined : whyOnlyOnDesktop(project);
  const content = (
    <>
      <span className={styles.name} title={project.name}>
        {project.name}
      </span>
      <span className={styles.updated}>Updated {new Date(project.updatedAt).toLocaleString()}</span>
      {obstacle && <span className={styles.updated}>{obstacle}</span>}
    </>
  );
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
      {!isProjectSharedWithUser(project) && (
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
  if (targetType === 'mobile') return 'Mobile projects are available only in Zorvanta Desktop for now';
  if (extensionPath) return 'Extension projects are available only in Zorvanta Desktop for now';
  return undefined;
}
