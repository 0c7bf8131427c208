/*
 * Shows one reported issue either as a full card with its choices or, once judged, as a single
 * line with a way back. The parent owns the verdict: the two flags come in as props, and each
 * click only reports the message and issue ids through a handler. What is kept here is whether the
 * user has clicked on this card, which decides if a newly drawn button takes the focus. That state
 * sits in the outer component because the pending card is unmounted when the verdict changes.
 */
import type { IssueEvidence } from '@zorvanta/shared-types';
import { Bug, Image, TriangleAlert, Undo2 } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { Panel } from '../../kit/Panel.tsx';
import { ScreenshotGallery } from '../media/ScreenshotGallery.tsx';
import styles from './IssueCard.module.css';
import { summarizeEvidence } from './issueEvidence.ts';

type IssueHandler = (messageId: string, issueId: string) => void;

/**
 * While `isConfirmed` and `isDismissed` are both false the issue is pending. Should both be true,
 * the confirmed look and its undo win.
 */
export interface IssueCardProps {
  title: string;
  description: string;
  severity: string;
  /** 0 to 1. Absent where the agent has told none. */
  confidence?: number;
  issueId: string;
  messageId: string;
  isConfirmed: boolean;
  isDismissed: boolean;
  /** Address of the image. */
  screenshot?: string;
  evidence?: IssueEvidence;
  /** The one to decide on next. */
  isNext: boolean;
  onConfirm: IssueHandler;
  onDismiss: IssueHandler;
  /** Absent when the issue was resolved since or confirmed elsewhere: then it is not the card's. */
  onUndoConfirm?: IssueHandler;
  onUndoDismiss: IssueHandler;
}

/** One issue that an agent reported, for the user to judge. */
export function IssueCard(props: IssueCardProps) {
  const { title, severity, isConfirmed, isDismissed } = props;
  // The button that judges goes away with its click, so the one that takes it back gets the focus, and vice versa.
  const [isInUse, setIsInUse] = useState(false);
  // Builds a click handler for whichever verdict is passed in. The flag is set along with the
  // call, so the button that replaces the clicked one already mounts with `autoFocus`. Until a
  // first click it stays false, and a card that merely appears in the transcript does not pull the
  // focus out of the message box.
  const judge = (handler: IssueHandler) => () => {
    setIsInUse(true);
    handler(props.messageId, props.issueId);
  };
  if (!isConfirmed && !isDismissed) return <PendingIssue {...props} isInUse={isInUse} judge={judge} />;

  // A confirmed issue without `onUndoConfirm` leaves this undefined, and the line is drawn without
  // an Undo button. A dismissed one can be taken back in every case, as its handler is required.
  const undo = isConfirmed ? props.onUndoConfirm : props.onUndoDismiss;
  return (
    <Panel className={classNames(styles.judged, isConfirmed && styles.kept)}>
      {isConfirmed ? (
        <Bug size={16} className={styles.confirmed} role="img" aria-label="Confirmed" />
      ) : (
        <TriangleAlert size={16} className={styles.dismissed} role="img" aria-label="Dismissed" />
      )}
      <span className={styles.judgedTitle}>{isConfirmed ? title : <s>{title}</s>}</span>
      {isConfirmed && <span className={styles.severity}>{severity}</span>}
      {undo && (
        <Button
          size="sm"
          variant="ghost"
          icon={<Undo2 size={14} />}
          autoFocus={isInUse}
          onClick={judge(undo)}
        >
          Undo
        </Button>
      )}
    </Panel>
  );
}

interface PendingIssueProps extends IssueCardProps {
  isInUse: boolean;
  judge: (handler: IssueHandler) => () => void;
}

/**
 * The card before a verdict. Confidence is turned into a whole percentage, so 0.856 reads 86%; the
 * test is against undefined, not truthiness, so a confidence of 0 still shows as 0%.
 */
function PendingIssue(props: PendingIssueProps) {
  const { title, severity, confidence, screenshot, judge } = props;
  // Belongs to the pending card alone: a verdict unmounts it, and after an undo the gallery starts
  // closed.
  const [isImageOpen, setIsImageOpen] = useState(false);
  const evidence = summarizeEvidence(props.evidence);
  return (
    <Panel className={styles.card}>
      <div className={styles.caption}>
        <TriangleAlert size={16} />
        Potential Issue Detected
      </div>
      <h3 className={styles.title}>{title}</h3>
      {props.description && <p className={styles.description}>{props.description}</p>}
      <div className={styles.facts}>
        <span>
          Severity: <span className={styles.severity}>{severity}</span>
        </span>
        {confidence !== undefined && <span>Confidence: {Math.round(confidence * 100)}%</span>}
        {evidence && (
          <span title="Raw evidence captured by the runtime. Full details in the issue page.">
            Evidence: {evidence}
          </span>
        )}
      </div>
      <div className={styles.buttons}>
        {screenshot && (
          <Button size="sm" icon={<Image size={14} />} onClick={() => setIsImageOpen(true)}>
            Image
          </Button>
        )}
        <Button size="sm" className={styles.dismiss} onClick={judge(props.onDismiss)}>
          Dismiss
        </Button>
        <Button
          size="sm"
          variant={props.isNext ? 'primary' : 'default'}
          autoFocus={props.isInUse}
          onClick={judge(props.onConfirm)}
        >
          Confirm
        </Button>
      </div>
      {isImageOpen && (
        <ScreenshotGallery
          screenshots={[{ objectUrl: screenshot, actionName: 'issue_screenshot' }]}
          title={title}
          onClose={() => setIsImageOpen(false)}
        />
      )}
    </Panel>
  );
}
