import type { ChatMessage } from '@zorvanta/shared-types';
import { Check, X } from 'lucide-react';
import { useContext } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { Spinner } from '../../kit/Spinner.tsx';
import styles from './ActionRow.module.css';
import { ScreenshotsContext, useTranscript } from './transcriptContext.ts';
import type { LiveAction } from './turnModel.ts';

export interface ActionRowProps {
  action: LiveAction;
  /** The message that holds the screenshot; the action that runs now has none yet. */
  message?: ChatMessage;
  onScreenshotClick?: (message: ChatMessage) => void;
}

export function ActionRow({ action, message, onScreenshotClick }: ActionRowProps) {
  const { planStepNumberOffset, suppressLiveSpinner } = useTranscript();
  const { urls, watch } = useContext(ScreenshotsContext);
  const url = message && urls[message.id];
  const isRunning = action.status !== 'completed' && action.status !== 'error';
  const content = (
    <>
      <span className={styles.text} title={action.error}>
        {action.planStepIndex !== undefined && (
          <span className={styles.step}>{stepLabel(action.planStepIndex - planStepNumberOffset)} </span>
        )}
        {action.actionDescription ?? action.intent}
        {action.status === 'error' && action.error && ` (${action.error})`}
      </span>
      {url && <img src={url} alt="" loading="lazy" decoding="async" className={styles.thumbnail} />}
      {message && !url && (
        <span
          ref={place => (place ? watch(place, message) : undefined)}
          className={classNames(styles.thumbnail, styles.awaited)}
        />
      )}
    </>
  );
  return (
    <li
      className={classNames(
        styles.row,
        isRunning && styles.running,
        action.status === 'error' && styles.error,
      )}
    >
      <span className={styles.mark}>
        {action.status === 'completed' && <Check size={14} aria-label="Done" />}
        {action.status === 'error' && <X size={14} aria-label="Failed" />}
        {isRunning && !suppressLiveSpinner && <Spinner size={14} label="Running" />}
      </span>
      {url && onScreenshotClick ? (
        <button
          type="button"
          title="Open the screenshot"
          className={styles.content}
          onClick={() => onScreenshotClick(message)}
        >
          {content}
        </button>
      ) : (
        <span className={styles.content}>{content}</span>
      )}
    </li>
  );
}

const stepLabel = (number: number) => (number >= 1 ? `Step ${number}:` : 'Setup:');
