import { appStore, loadIssuesAction } from '@zorvanta/platform';
import type { ReactNode } from 'react';
import { LoadingText } from '../../kit/LoadingText.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { useReading } from '../../parts/page/useReading.ts';
import { RefreshFailure } from '../../parts/run/RefreshFailure.tsx';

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
  const { isLoading, failure, reload } = useReading(projectId, readIssues);
  const goBack = useGoBack(parentPath);
  return (
    <PageColumn>
      <PageHeader title={title} subtitle={subtitle} divider={false} onBack={goBack} />
      {failure && (
        <RefreshFailure failure={failure} hasData={Boolean(children)} what="issues" onRetry={reload} />
      )}
      {children || (isLoading && <LoadingText>{loadingText}</LoadingText>)}
      {!children && !isLoading && !failure && empty}
      {end}
    </PageColumn>
  );
}

const readIssues = (projectId: string) => appStore.set(loadIssuesAction, projectId);
