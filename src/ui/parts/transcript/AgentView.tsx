import type { AgentStatus } from '@zorvanta/platform';
import { Ban, Bug, Check, CircleX, type LucideIcon, TriangleAlert } from 'lucide-react';
import { classNames } from '../../kit/classNames.ts';
import { Spinner } from '../../kit/Spinner.tsx';
import styles from './AgentView.module.css';
import blockHeader from './blockHeader.module.css';
import { DiscoveryIntro } from './DiscoveryIntro.tsx';
import { StepList } from './StepRow.tsx';
import { StepsToggle } from './StepsToggle.tsx';
import type { Step } from './steps.ts';
import { type BlockProps, useTranscript } from './transcriptContext.ts';
import { VideoButton } from './VideoButton.tsx';

/** The words stand beside the name, unless everything is as it should be. */
const STATUSES: Record<AgentStatus, { Icon?: LucideIcon; words: string }> = {
  running: { words: 'Running' },
  completed: { Icon: Check, words: 'Completed' },
  flawed: { Icon: Bug, words: 'Issues found' },
  failed: { Icon: CircleX, words: 'Failed' },
  interrupted: { Icon: Ban, words: 'Stopped' },
  blocked: { Icon: TriangleAlert, words: 'Blocked' },
};

export function AgentView({ block, turn, place }: BlockProps<'agent'>) {
  const { opened } = useTranscript();
  const { label, status, steps, durationSec } = block;
  const { Icon, words } = STATUSES[status];
  const isRunning = status === 'running';
  const isQuiet = isRunning || status === 'completed';
  const shown = opened.has(place) ? steps : isRunning ? currentStep(steps) : [];
  return (
    <div>
      <div className={blockHeader.header}>
        <div className={styles.title}>
          <span className={classNames(styles.status, styles[status])}>
            {Icon ? (
              <Icon
                size={16}
                {...(isQuiet ? { role: 'img', 'aria-label': words } : { 'aria-hidden': true })}
              />
            ) : (
              <Spinner size={14} label={words} />
            )}
          </span>
          <span className={styles.label} dir="auto">
            {label}
          </span>
          {!isQuiet && <span className={classNames(styles.detail, styles[status])}>{words}</span>}
          {durationSec && <span className={styles.detail}>{durationSec} s</span>}
          <StepsToggle steps={steps} place={place} />
        </div>
        <VideoButton of={block.childId} />
      </div>
      <DiscoveryIntro label={label} isActive={isRunning} />
      {shown.length > 0 && (
        <div className={styles.content}>
          <StepList steps={shown} turn={turn} isLive={isRunning} />
        </div>
      )}
    </div>
  );
}

/** One line that changes in place. It keeps the last picture until there is a new one. */
function currentStep(steps: readonly Step[]): Step[] {
  const latest = steps.at(-1);
  return latest ? [{ ...latest, message: latest.message ?? steps.at(-2)?.message }] : [];
}
