import type { ReactNode } from 'react';
import { classNames } from './classNames.ts';
import styles from './PageColumn.module.css';

interface PageColumnProps {
  children: ReactNode;
  className?: string;
}

/** Centres a page's content, as wide as the chat. */
export function PageColumn({ children, className }: PageColumnProps) {
  return <div className={classNames('page-col', styles.page, className)}>{children}</div>;
}
