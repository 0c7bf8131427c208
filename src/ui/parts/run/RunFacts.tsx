import type { ComponentProps } from 'react';
import { classNames } from '../../kit/classNames.ts';
import styles from './RunFacts.module.css';

/** When a run was, how long it took, and where there is more of it: small texts, links and buttons in one line. */
export const RunFacts = ({ className, ...props }: ComponentProps<'p'>) => (
  <p {...props} className={classNames(styles.facts, className)} />
);
