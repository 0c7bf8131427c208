import { ChevronDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { classNames } from '../../kit/classNames.ts';
import styles from './CollapsibleUserMessage.module.css';

export interface CollapsibleUserMessageProps {
  text: string;
  isExpanded: boolean;
  onToggle: () => void;
}

/** So much of a long message shows. In pixels. */
const COLLAPSED_HEIGHT = 50;

export function CollapsibleUserMessage({ text, isExpanded, onToggle }: CollapsibleUserMessageProps) {
  const content = useRef<HTMLDivElement>(null);
  const [isLong, setIsLong] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another height.
  useLayoutEffect(() => {
    setIsLong((content.current?.scrollHeight ?? 0) > COLLAPSED_HEIGHT);
  }, [text]);
  const isClipped = isLong && !isExpanded;

  return (
    <>
      <div
        ref={content}
        dir="auto"
        className={classNames(styles.text, isClipped && styles.clipped)}
        style={isClipped ? { maxHeight: COLLAPSED_HEIGHT } : undefined}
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
