import type { ChatMessage } from '@zorvanta/shared-types';
import { Check, X } from 'lucide-react';
import { useContext } from 'react';
import { classNames } from '../../kit/classNames.ts';
import { Spinner } from '../../kit/Spinner.tsx';
import type { ChatTurn } from './chatTurns.ts';
import styles from './StepRow.module.css';
import type { Step } from './steps.ts';
import { ScreenshotsContext, useTranscript } from './transcriptContext.ts';

interface StepListProps {
  steps: readonly Step[];
  turn: ChatTurn;
  /** The agent is at the last one, and its picture is there to watch. */
  isLive?: boolean;
}

export function StepList({ steps, turn, isLive = false }: StepListProps) {
  return (
    <ol className={styles.rows}>
      {steps.map((step, index) => {
        const isWatched = isLive && index === steps.length - 1;
        // Until an action has a picture, the page looks as the one before has left it.
        const message = step.message ?? (isWatched ? steps.at(-2)?.message : undefined);
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: so a running action's row becomes its recorded one.
          <StepRow key={index} step={{ ...step, message }} turn={turn} isWatched={isWatched} />
        );
      })}
    </ol>
  );
}

interface StepRowProps {
  step: Step;
  turn: ChatTurn;
  isWatched: boolean;
}

function StepRow({ step, turn, isWatched }: StepRowProps) {
  const { openPictures } = useTranscript();
  const { status, message, planStepIndex, error } = step;
  const { urls } = useContext(ScreenshotsContext);
  const url = message && urls[message.id];
  const isRunning = status !== 'completed' && status !== 'error';
  const content = (
    <>
      <span className={styles.text} dir="auto" title={error}>
        {planStepIndex !== undefined && <span className={styles.step}>Step {planStepIndex}: </span>}
        {step.text}
        {status === 'error' && error && ` (${error})`}
      </span>
      {message && <Thumbnail url={url} message={message} />}
    </>
  );
  return (
    <li
      className={classNames(
        styles.row,
        isRunning && styles.running,
        status === 'error' && styles.error,
        isWatched && styles.watched,
      )}
    >
      <span className={styles.mark}>
        {status === 'completed' && <Check size={14} aria-label="Done" />}
        {status === 'error' && <X size={14} aria-label="Failed" />}
        {isRunning && <Spinner size={14} label="Running" />}
      </span>
      {url ? (
        <button
          type="button"
          title="Open the screenshot"
          className={styles.content}
          onClick={() => openPictures(turn, message)}
        >
          {content}
        </button>
      ) : (
        <span className={styles.content}>{content}</span>
      )}
    </li>
  );
}

function Thumbnail({ url, message }: { url: string | undefined; message: ChatMessage }) {
  const { watch } = useContext(ScreenshotsContext);
  if (url) return <img src={url} alt="" loading="lazy" decoding="async" className={styles.thumbnail} />;
  return (
    <span
      ref={place => (place ? watch(place, message) : undefined)}
      className={classNames(styles.thumbnail, styles.awaited)}
    />
  );
}
