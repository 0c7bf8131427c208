import { ChevronDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { classNames } from '../../kit/classNames.ts';
import styles from './CollapsibleUserMessage.module.css';

export interface CollapsibleUserMessageProps {
  text: string;
  isExpanded: boolean;
  onToggle: () => void;
  /** In pixels. */
  collapseHeight: number;
}

export function CollapsibleUserMessage({
  text,
  isExpanded,
  onToggle,
  collapseHeight,
}: CollapsibleUserMessageProps) {
  const content = useRef<HTMLDivElement>(null);
  const [isLong, setIsLong] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another height.
  useLayoutEffect(() => {
    setIsLong((content.current?.scrollHeight ?? 0) > collapseHeight);
  }, [text, collapseHeight]);
  const isClipped = isLong && !isExpanded;

  return (
    <>
      <div
        ref={content}
        className={classNames(styles.text, isClipped && styles.clipped)}
        style={isClipped ? { maxHeight: collapseHeight } : undefined}
      >
        {text}
      </div>
      {isLong && (
        <button
          type="button"
          className={styles.toggle}
          aria-expanded={isExpanded}
          onClick={event => {
            // The bubble around it would take the click for the wish to edit.
            event.stopPropagation();
            onToggle();
          }}
        >
          <ChevronDown size={14} className={styles.chevron} />
          {isExpanded ? 'Show less' : 'Show more'}
        </button>
      )}
    </>
  );
}
