import { type ReactNode, useLayoutEffect, useRef } from 'react';
import styles from './TestPlanPage.module.css';

interface KeptRoomProps {
  /** What stood in it is gone for now. */
  isEmpty: boolean;
  children: ReactNode;
}

/** Stays as high as its last content while it has none, so that nothing below it jumps. */
export function KeptRoom({ isEmpty, children }: KeptRoomProps) {
  const room = useRef<HTMLDivElement>(null);
  const height = useRef(0);
  useLayoutEffect(() => {
    const { style } = room.current!;
    style.minHeight = isEmpty ? `${height.current}px` : '';
    if (!isEmpty) height.current = room.current!.getBoundingClientRect().height;
  });
  return (
    <div ref={room} className={styles.kept}>
      {children}
    </div>
  );
}
