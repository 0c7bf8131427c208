/*
 * Draws one question as a list item, with its text as Markdown above the controls that answer it.
 * The item reports through onEnter whenever focus lands on it or on anything inside, since focus
 * events bubble in React, so the parent learns of clicks and of the Tab key alike.
 */
import { usePlatform } from '@zorvanta/platform';
import { type RefObject, useId } from 'react';
import { classNames } from '../../../../kit/classNames.ts';
import { Markdown } from '../../../../kit/Markdown.tsx';
import { QuestionAnswers, type QuestionAnswersProps } from './QuestionAnswers.tsx';
import styles from './QuestionBlock.module.css';

export interface QuestionBlockProps extends Omit<QuestionAnswersProps, 'labelledBy'> {
  /** Absent for the only question. */
  number?: number;
  /**
   * Shows only when number is given: a lone question gets neither the current nor the other style,
   * and no aria-current.
   */
  isCurrent: boolean;
  onEnter: () => void;
  /** Only of the current one. */
  blockRef?: RefObject<HTMLLIElement | null>;
}

export function QuestionBlock({ number, isCurrent, onEnter, blockRef, ...answering }: QuestionBlockProps) {
  // Ties the answer controls to the question text, which is their accessible name.
  const id = useId();
  const { openExternal } = usePlatform().service.app;
  return (
    <li
      ref={blockRef}
      // A click anywhere in it puts the focus there.
      tabIndex={-1}
      aria-current={number && isCurrent ? 'step' : undefined}
      className={classNames(
        styles.block,
        number !== undefined && (isCurrent ? styles.current : styles.other),
      )}
      onFocus={onEnter}
    >
      <div id={id} className={styles.question}>
        {number && <span className={styles.number}>{number}</span>}
        <Markdown text={answering.question.text} onOpenLink={openExternal} />
      </div>
      <div className={styles.answer}>
        <QuestionAnswers {...answering} labelledBy={id} />
      </div>
    </li>
  );
}
