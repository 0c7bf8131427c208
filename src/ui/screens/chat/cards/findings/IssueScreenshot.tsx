/*
 * Shows an issue's screenshot as a thumbnail that opens a gallery. The work is split into three
 * steps: whether there is a picture, loading it, and showing it, so each hook runs only where it
 * is needed.
 */
import type { ReportedIssue } from '@zorvanta/engine-core';
import { useIssueImage } from '@zorvanta/platform';
import { useState } from 'react';
import { ScreenshotGallery } from '../../../../parts/media/ScreenshotGallery.tsx';
import styles from './IssueScreenshot.module.css';

interface IssueScreenshotProps {
  issue: ReportedIssue;
  projectId: string;
}

/** The picture that proves an issue, small, and large at a click. */
export function IssueScreenshot({ issue, projectId }: IssueScreenshotProps) {
  // The hook that loads the picture sits in the inner component, since hooks cannot be called
  // conditionally. An issue without a picture thus never asks for one.
  return (
    (issue.hasScreenshot || issue.screenshotUrl) && <StoredScreenshot issue={issue} projectId={projectId} />
  );
}

function StoredScreenshot({ issue, projectId }: IssueScreenshotProps) {
  const { imageUrl, isLoading } = useIssueImage(projectId, issue.id, issue.screenshotUrl);
  // Its place is kept, or the words beside it would move.
  if (isLoading) return <div className={styles.thumbnail} />;
  // Once loading has ended without a picture, nothing is drawn and the kept place is given up.
  return imageUrl && <Thumbnail url={imageUrl} title={issue.title} />;
}

function Thumbnail({ url, title }: { url: string; title: string }) {
  // Each thumbnail opens its own gallery, which is mounted only while open.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        title="View screenshot"
        className={styles.thumbnail}
        onClick={() => setIsOpen(true)}
      >
        <img src={url} alt="" decoding="async" />
      </button>
      {isOpen && (
        <ScreenshotGallery
          screenshots={[{ objectUrl: url, actionName: 'issue_screenshot' }]}
          title={title}
          onClose={() => setIsOpen(false)}
        />
      )}
    </>
  );
}
