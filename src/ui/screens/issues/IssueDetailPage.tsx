/*
 * Loads one issue by the ids in the address and shows it with its steps, picture and evidence, or
 * else says that it is loading, missing or unreadable. The outer component owns loading and
 * retrying; once there is a record it hands it to a view that takes it as a prop. Resolving,
 * re-opening and deleting start from the menu and end by going to the project's list, so the
 * record held here is not updated after a change. Re-testing leads to the project's chat instead.
 */
import { appStore, readIssueAction, trackEvent, useIssueImage } from '@zorvanta/platform';
import type { IssueRecord } from '@zorvanta/shared-types';
import { Bug, Check, Copy, EllipsisVertical, RotateCcw, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useNavigate, useParams } from 'react-router';
import { Button, IconButton } from '../../kit/Button.tsx';
import { bindShortWords } from '../../kit/bindShortWords.ts';
import { EmptyState } from '../../kit/EmptyState.tsx';
import { LoadingText } from '../../kit/LoadingText.tsx';
import { Menu, MenuItem } from '../../kit/Menu.tsx';
import { PageColumn } from '../../kit/PageColumn.tsx';
import { PageHeader } from '../../kit/PageHeader.tsx';
import { TIME } from '../../kit/times.ts';
import { useCopy } from '../../kit/useCopy.ts';
import { DeleteIssue } from '../../parts/issue/DeleteIssue.tsx';
import { ScreenshotGallery } from '../../parts/media/ScreenshotGallery.tsx';
import { RefusedChanges } from '../../parts/page/RefusedChanges.tsx';
import { useGoBack } from '../../parts/page/useGoBack.ts';
import { routePaths } from '../../routePaths.ts';
import { decideIssue } from './decideIssue.ts';
import { IssueCategoryChip } from './IssueCategoryChip.tsx';
import { IssueRawEvidencePanel } from './IssueRawEvidencePanel.tsx';
import styles from './issues.module.css';
import { issueAsText } from './issueWords.ts';
import { retestIssue } from './retestIssue.ts';
import { SeverityBadge } from './SeverityBadge.tsx';

/** Null when there is no such issue. */
type LoadedIssue = IssueRecord | null | 'failed' | undefined;

export function IssueDetailPage() {
  const { projectId = '', issueId = '' } = useParams();
  const navigate = useNavigate();
  const goBack = useGoBack(routePaths.issues(projectId));
  const [attempts, setAttempts] = useState(0);
  // Undefined means still loading, which keeps it apart from null, the settled answer.
  const [issue, setIssue] = useState<LoadedIssue>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads anew.
  useEffect(() => {
    // The cleanup turns this off, so an answer that comes after the ids have changed, after a
    // retry or after the page has closed neither overwrites newer state nor counts as a view.
    let isWanted = true;
    // Back to the loading text: a retry drops the failure at once, and a new id does not leave the
    // former issue on screen.
    setIssue(undefined);
    appStore.set(readIssueAction, issueId).then(
      found => {
        if (!isWanted) return;
        // An issue of another project counts as not found even though its id exists, so the
        // address must name both rightly.
        const issue = found?.projectId === projectId ? found : null;
        setIssue(issue);
        // Reported from the load and not from rendering, so drawing the page again adds no second
        // view.
        if (issue) reportView(issue);
      },
      (error: unknown) => {
        // Logged even when the answer is no longer wanted; only the state is guarded.
        console.error('[IssueDetailPage] Failed to load issue:', error);
        if (isWanted) setIssue('failed');
      },
    );
    return () => {
      isWanted = false;
    };
  }, [projectId, issueId, attempts]);

  // 'failed' has to be ruled out by name because a filled string is truthy too. Undefined and null
  // fall through to the states below.
  if (issue && issue !== 'failed') return <IssueView key={issue.id} issue={issue} />;
  return (
    <PageColumn>
      <PageHeader title="Issue" divider={false} onBack={goBack} />
      {issue === undefined && <LoadingText>Loading issue…</LoadingText>}
      {issue === 'failed' && (
        <EmptyState
          icon={<Bug size={28} />}
          title="The issue could not be loaded"
          action={<Button onClick={() => setAttempts(count => count + 1)}>Try again</Button>}
        />
      )}
      {issue === null && (
        <EmptyState
          icon={<Bug size={28} />}
          title="Issue not found"
          action={<Button onClick={() => navigate(routePaths.issues(projectId))}>Back to Issues</Button>}
        >
          This issue may have been deleted.
        </EmptyState>
      )}
    </PageColumn>
  );
}

/**
 * An empty category or severity is sent as 'unknown', since || replaces the empty string as well
 * as a missing value. The event is tied to the session that detected the issue.
 */
function reportView({ id, category, severity, detectedInSessionId }: IssueRecord): void {
  trackEvent('issue_viewed', detectedInSessionId, {
    issue_id: id,
    issue_category: category || 'unknown',
    severity: severity || 'unknown',
  });
}

function IssueView({ issue }: { issue: IssueRecord }) {
  const { projectId, title, description, reproSteps, url, category, severity, detectedAt } = issue;
  const navigate = useNavigate();
  const goBack = useGoBack(routePaths.issues(projectId));
  // Built from the whole record, so the title, description and address are copied along with the
  // steps, whatever the button's label says.
  const { isCopied, copy } = useCopy(issueAsText(issue));
  const retest = async () => {
    // Moves on to the assistant only once the request has been handed to a chat, as a message or
    // in its draft. On false the page stays as it is.
    if (await retestIssue(issue)) await navigate(routePaths.projectAssistant(projectId));
  };
  // Replaces this page in the history, so that going back does not lead to an issue just deleted
  // or decided.
  const goToList = () => navigate(routePaths.issues(projectId), { replace: true });
  return (
    <PageColumn>
      <PageHeader
        title={title}
        badge={<SeverityBadge severity={severity} />}
        onBack={goBack}
        subtitle={
          <>
            <IssueCategoryChip category={category} /> · Detected {TIME.format(detectedAt)}
            {issue.status === 'resolved' && ' · Resolved'}
            {issue.status === 'dismissed' && ' · Dismissed'}
          </>
        }
      >
        <IconButton label={isCopied ? 'Copied!' : 'Copy steps'} onClick={copy}>
          {isCopied ? <Check size={16} /> : <Copy size={16} />}
        </IconButton>
        {issue.status === 'confirmed' && (
          <Button size="sm" icon={<RotateCcw size={14} />} onClick={() => void retest()}>
            Re-test issue
          </Button>
        )}
        <IssueActionsMenu issue={issue} onDone={goToList} />
      </PageHeader>
      <div className={styles.body}>
        <RefusedChanges recordId={issue.id} />
        {description && <p className={styles.description}>{bindShortWords(description)}</p>}
        {url && (
          <p className={styles.address}>
            URL: <span>{url}</span>
          </p>
        )}
        {reproSteps.length > 0 && (
          <section>
            <h2 className={styles.heading}>Steps ({reproSteps.length})</h2>
            <ol className={styles.steps}>
              {reproSteps.map((step, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: the steps never change, and two may be alike.
                <li key={index}>{step}</li>
              ))}
            </ol>
          </section>
        )}
        <IssuePicture issue={issue} />
        <IssueRawEvidencePanel issue={issue} />
      </div>
    </PageColumn>
  );
}

interface IssueActionsMenuProps {
  issue: IssueRecord;
  /** The issue has left its list. */
  onDone: () => void;
}

/**
 * The first item is a switch: a resolved issue becomes confirmed, and one of another status
 * becomes resolved, so a dismissed issue can be marked resolved here too. Delete only opens the
 * dialog, and the dialog reports back through the same onDone.
 */
function IssueActionsMenu({ issue, onDone }: IssueActionsMenuProps) {
  // The dialog is mounted only while this is true, and beside the menu rather than in it, so it
  // does not depend on the menu staying open.
  const [isDeleting, setDeleting] = useState(false);
  const isResolved = issue.status === 'resolved';
  const decide = async () => {
    // On false decideIssue has already shown the reason, and the user stays on the issue to try
    // again.
    if (await decideIssue(issue, isResolved ? 'confirmed' : 'resolved')) onDone();
  };
  return (
    <>
      <Menu
        align="end"
        trigger={
          <IconButton label="Issue actions">
            <EllipsisVertical size={16} />
          </IconButton>
        }
      >
        <MenuItem icon={isResolved ? <RotateCcw size={16} /> : <Check size={16} />} onClick={decide}>
          {isResolved ? 'Re-open' : 'Mark resolved'}
        </MenuItem>
        <MenuItem danger icon={<Trash2 size={16} />} onClick={() => setDeleting(true)}>
          Delete
        </MenuItem>
      </Menu>
      {isDeleting && <DeleteIssue issue={issue} onClose={() => setDeleting(false)} onDeleted={onDone} />}
    </>
  );
}

/** The page as it was when the agent saw the fault. */
function IssuePicture({ issue: { id, projectId, title } }: { issue: IssueRecord }) {
  const { imageUrl } = useIssueImage(projectId, id);
  const [isOpen, setOpen] = useState(false);
  // Without an image there is no button either, so no empty frame is left between the steps and
  // the evidence.
  if (!imageUrl) return null;
  return (
    <>
      <button type="button" title="View screenshot" className={styles.picture} onClick={() => setOpen(true)}>
        <img src={imageUrl} alt="" />
      </button>
      {isOpen && (
        <ScreenshotGallery
          screenshots={[{ objectUrl: imageUrl, actionName: 'issue_screenshot' }]}
          title={title}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}
