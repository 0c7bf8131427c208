/*
 * Draws one reported issue in one of two forms: a full card with Dismiss and Confirm while it is
 * undecided, and a single line afterwards. The state comes from outside, and a click only reports
 * the decision upwards; the form changes when the new state comes back. The outer component stays
 * mounted through that change and so can remember that the user has clicked, and both forms share
 * the title's id to describe their buttons.
 */
import type { FindingsIssue } from '@zorvanta/engine-core';
import type { IssueDecision } from '@zorvanta/platform';
import { Bug, Check, CircleCheck, CircleX, Copy, RotateCcw, Undo2 } from 'lucide-react';
import { type CSSProperties, useId, useState } from 'react';
import { Button, IconButton } from '../../../../kit/Button.tsx';
import { bindShortWords } from '../../../../kit/bindShortWords.ts';
import { classNames } from '../../../../kit/classNames.ts';
import { useCopy } from '../../../../kit/useCopy.ts';
import { severityColors } from '../../../../parts/issue/severityColors.ts';
import type { IssueState } from '../../../../parts/issue/useIssueDecisions.ts';
import { useTranscript } from '../../../../parts/transcript/transcriptContext.ts';
import { CollapseToggle } from './CollapseToggle.tsx';
import { EvidenceChips } from './EvidenceChips.tsx';
import styles from './FindingsIssueCard.module.css';
import { IssueScreenshot } from './IssueScreenshot.tsx';
import { issueAsText } from './issueText.ts';

interface FindingsIssueCardProps {
  issue: FindingsIssue;
  /** Names it in the whole transcript. */
  place: string;
  /**
   * Falsy means undecided; every other value needs an entry in ICONS and WORDS.
   */
  state: IssueState;
  projectId: string;
  /** The one to decide on next. */
  isNext: boolean;
  /**
   * Called without a decision, it takes back the one made before.
   */
  onDecide: (decision?: IssueDecision) => void;
  onCopied: () => void;
  onRetest: () => void;
}

/** One issue that agents have reported. Once it is settled, a line is enough. */
export function FindingsIssueCard(props: FindingsIssueCardProps) {
  const { issue, state, onDecide, onRetest } = props;
  // The button that decides goes away with its click, so the one that takes it back gets the focus, and vice versa.
  const [isInUse, setIsInUse] = useState(false);
  const titleId = useId();
  // Both forms decide through this, so the flag is set before the state can change and the
  // incoming button mounts with autoFocus. It starts as false, so cards that are merely drawn
  // leave the focus alone. It could not live in UndecidedIssue, which unmounts on the change.
  const decide = (decision?: IssueDecision) => {
    setIsInUse(true);
    onDecide(decision);
  };
  // Placed after all the hooks, which must run in the same order in either form. The wrapped
  // `decide` has to come after the spread to replace the plain onDecide.
  if (!state) return <UndecidedIssue {...props} onDecide={decide} isInUse={isInUse} titleId={titleId} />;

  const { title, severity } = issue;
  const Icon = ICONS[state];
  // 'listed' looks like 'confirmed' and can be re-tested as well, but gets no Undo: that is
  // offered only for 'confirmed' and 'dismissed'.
  const isOpen = state === 'confirmed' || state === 'listed';
  return (
    <li
      className={classNames(styles.settled, styles[state === 'listed' ? 'confirmed' : state])}
      style={severityStyle(severity)}
    >
      <Icon size={16} className={styles.mark} />
      <h4 id={titleId} className={styles.line} title={title}>
        {state === 'dismissed' ? <s>{title}</s> : title}
      </h4>
      {/* It is still a defect, and as bad as before. */}
      {isOpen && <Severity severity={severity} />}
      <span className={styles.word}>{WORDS[state]}</span>
      {isOpen && <RetestButton titleId={titleId} onClick={onRetest} />}
      {(state === 'confirmed' || state === 'dismissed') && (
        <Button
          size="sm"
          variant="ghost"
          icon={<Undo2 size={14} />}
          autoFocus={isInUse}
          aria-describedby={titleId}
          onClick={() => decide()}
        >
          Undo
        </Button>
      )}
    </li>
  );
}

/**
 * Indexed by the state once it is known to be set, as is WORDS.
 */
const ICONS = { confirmed: Bug, listed: Bug, dismissed: CircleX, resolved: CircleCheck };
const WORDS = { confirmed: 'Saved', listed: 'Saved', dismissed: 'Dismissed', resolved: 'Resolved' };

/**
 * Hands the colour to the stylesheet as a custom property. The cast is needed because
 * CSSProperties does not know such names. If there are no colours for a severity, the property is
 * left unset.
 */
const severityStyle = (severity: string) =>
  ({ '--severity': severityColors(severity)?.finding }) as CSSProperties;

const Severity = ({ severity }: { severity: string }) => (
  <span className={classNames(styles.badge, styles[severity])}>{severity}</span>
);

/**
 * Shared by both forms. The label is the same on every card, so titleId tells a screen reader
 * which issue is meant.
 */
const RetestButton = ({ titleId, onClick }: { titleId: string; onClick: () => void }) => (
  <IconButton size="sm" label="Re-test issue" aria-describedby={titleId} onClick={onClick}>
    <RotateCcw size={14} />
  </IconButton>
);

/**
 * Completes the words "from prior run —" for an issue that was carried forward. Without a `since`,
 * the entry for 'found' is used, which gives "from prior run — not re-checked".
 */
const SINCE = {
  found: 'not re-checked',
  left_behind: 'found at another address',
  called_fixed: 'not shown to be fixed',
  not_met_again: 'not met again',
};

/** In characters: fits into the lines that show at first, also in a narrow window. */
const SHORT_DESCRIPTION = 90;

/**
 * Gets the same props as the outer component, except that onDecide is the wrapped one that also
 * notes the click.
 */
function UndecidedIssue(props: FindingsIssueCardProps & { isInUse: boolean; titleId: string }) {
  const { issue, place, projectId, isNext, isInUse, titleId, onDecide, onCopied, onRetest } = props;
  const { title, description, severity, repro_steps, carriedForward, since } = issue;
  // Read by the same place that the toggle below is given, so the two always agree. It also lifts
  // the clamp from the description.
  const isExpanded = useTranscript().opened.has(place);
  // Decides whether there is a toggle at all. Steps or evidence suffice; failing those, a
  // description of 91 characters gets one and one of 90 does not.
  const hasDetails =
    repro_steps.length > 0 || issue.evidence !== undefined || description.length > SHORT_DESCRIPTION;
  // The text is put together from the issue on each render, so a click copies what is shown at
  // that time.
  const { isCopied, copy } = useCopy(issueAsText(issue));
  return (
    <li className={styles.card} style={severityStyle(severity)}>
      <div className={styles.top}>
        <div className={styles.words}>
          <h4 id={titleId} className={styles.title}>
            {bindShortWords(title)} <Severity severity={severity} />
            {since === 'found' && <span className={styles.prior}>found before</span>}
            {carriedForward && (
              <span className={styles.prior}>from prior run — {SINCE[since ?? 'found']}</span>
            )}
          </h4>
          <p className={classNames(styles.description, !isExpanded && styles.clamped)}>
            {bindShortWords(description)}
          </p>
        </div>
        <IssueScreenshot issue={issue} projectId={projectId} />
      </div>
      {isExpanded && (
        <div className={styles.details}>
          <ol>
            {repro_steps.map((step, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the steps never change.
              <li key={index}>{bindShortWords(step)}</li>
            ))}
          </ol>
          <EvidenceChips evidence={issue.evidence} />
        </div>
      )}
      <div className={styles.actions}>
        {hasDetails && <CollapseToggle of="details" place={place} />}
        <IconButton
          size="sm"
          label={isCopied ? 'Copied' : 'Copy issue'}
          onClick={() => {
            copy();
            onCopied();
          }}
        >
          {isCopied ? <Check size={14} /> : <Copy size={14} />}
        </IconButton>
        <RetestButton titleId={titleId} onClick={onRetest} />
        <Button
          size="sm"
          variant="ghost"
          className={styles.dismiss}
          aria-describedby={titleId}
          onClick={() => onDecide('dismissed')}
        >
          Dismiss
        </Button>
        <Button
          size="sm"
          variant={isNext ? 'primary' : 'default'}
          autoFocus={isInUse}
          aria-describedby={titleId}
          onClick={() => onDecide('confirmed')}
        >
          Confirm
        </Button>
      </div>
    </li>
  );
}
