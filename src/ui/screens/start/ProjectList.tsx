/*
 * Lists the projects in the order of `projectsByRecencyAtom`, one card each, under a button that
 * leads to the page for a new one. On mount it has the list read again, while the cards already
 * known stay in view.
 */
import { appStore, loadProjectsAction, projectsByRecencyAtom, projectsLoadedAtom } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { Plus } from 'lucide-react';
import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { Button } from '../../kit/Button.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { FIXED_ROUTES } from '../../routePaths.ts';
import { ProjectCard } from './ProjectCard.tsx';
import styles from './ProjectList.module.css';

export function ProjectList() {
  const projects = useAtomValue(projectsByRecencyAtom);
  const navigate = useNavigate();
  // Some may have been made on another machine since the list was read.
  useEffect(() => {
    // Skipped as long as no list has been loaded. The atom is read straight from the store, so the
    // effect runs on mount and not again when the loading ends.
    if (appStore.get(projectsLoadedAtom)) void appStore.set(loadProjectsAction);
  }, []);
  return (
    <PageColumn className={styles.page}>
      <header className={styles.header}>
        <h1 className={styles.heading}>All projects</h1>
        <Button
          variant="primary"
          icon={<Plus size={16} />}
          data-testid="new-project-btn"
          onClick={() => navigate(FIXED_ROUTES.NEW_PROJECT)}
        >
          New project
        </Button>
      </header>
      <ul className={styles.list} data-testid="projects-grid">
        {projects.map(project => (
          <ProjectCard key={project.id} project={project} />
        ))}
      </ul>
    </PageColumn>
  );
}
