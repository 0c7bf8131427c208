import { appStore, canReadRecordsAtom, loadIssuesAction } from '@zorvanta/platform';
import { useAtomValue } from 'jotai';
import { type ReactNode, useEffect, useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { Notice } from '../../kit/Notice.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { useGoBack } from '../../parts/project/useGoBack.ts';
import styles from './issues.module.css';

interface IssuesFrameProps {
  projectId: string;
  title: string;
  subtitle?: string;
  loadingText: string;
  /** Where the page is left to by a window that opened with it. */
  parentPath: string;
  /** Takes the list's place when there is nothing in it. */
  empty: ReactNode;
  /** The list; nothing when it is empty. */
  children: ReactNode;
  end?: ReactNode;
}

/** A page with one of the project's lists of issues. What is known from the last time shows at once, and stays. */
export function IssuesFrame(props: IssuesFrameProps) {
  const { projectId, title, subtitle, loadingText, parentPath, empty, children, end } = props;
  const { load, reload } = useIssueLists(projectId);
  const goBack = useGoBack(parentPath);
  return (
    <PageColumn className={styles.page}>
      <PageHeader title={title} subtitle={subtitle} divider={false} onBack={goBack} />
      {load === 'failed' && (
        <Notice
          tone="danger"
          className={styles.failure}
          actions={
            <Button size="sm" onClick={reload}>
              Try again
            </Button>
          }
        >
          The issues could not be loaded.
        </Notice>
      )}
      {children || (load === 'loading' && <p className={styles.loading}>{loadingText}</p>)}
      {!children && load === 'loaded' && empty}
      {end}
    </PageColumn>
  );
}

function useIssueLists(projectId: string) {
  const canRead = useAtomValue(canReadRecordsAtom);
  const [load, setLoad] = useState<'loading' | 'loaded' | 'failed'>('loading');
  const [attempts, setAttempts] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads anew.
  useEffect(() => {
    if (!canRead) return;
    let isWanted = true;
    const show = (outcome: typeof load) => isWanted && setLoad(outcome);
    show('loading');
    appStore.set(loadIssuesAction, projectId).then(
      () => show('loaded'),
      () => show('failed'),
    );
    return () => {
      isWanted = false;
    };
  }, [canRead, projectId, attempts]);
  return { load, reload: () => setAttempts(count => count + 1) };
}
