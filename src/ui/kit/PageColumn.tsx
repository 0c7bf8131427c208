import type { CSSProperties, ReactNode } from 'react';
import { classNames } from './classNames.ts';

export interface PageColumnProps {
  children: ReactNode;
  className?: string;
  style?: CSSProperties;
}

/** Centres a page's content, as wide as the chat. */
export function PageColumn({ children, className, style }: PageColumnProps) {
  return (
    <div className={classNames('page-col', className)} style={style}>
      {children}
    </div>
  );
}
