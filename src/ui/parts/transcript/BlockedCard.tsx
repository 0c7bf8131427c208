import { textOf } from '@zorvanta/engine-core';
import { Notice } from '../../kit/Notice.tsx';
import styles from './BlockedCard.module.css';
import type { CardProps } from './transcriptContext.ts';

/** What keeps the agent from its work, and what the user can do about it. */
export function BlockedCard({ message: { actionArgs = {}, text = '' } }: CardProps) {
  const obstacle = textOf(actionArgs.obstacle);
  const attempted = textOf(actionArgs.attempted);
  const question = textOf(actionArgs.question) || text;
  return (
    // It is read out when it happens, not whenever it comes into view.
    <Notice role="note" tone="warning" title="Agent Blocked" className={styles.card}>
      {obstacle && obstacle !== question && <p className={styles.obstacle}>{obstacle}</p>}
      {attempted && <p className={styles.attempted}>Attempted: {attempted}</p>}
      <p className={styles.question}>{question}</p>
    </Notice>
  );
}
