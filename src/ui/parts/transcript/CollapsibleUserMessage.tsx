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
/** More than there is room for in that height. To draw a pasted log of a megabyte takes a while. */
const COLLAPSED_LETTERS = 2000;

export function CollapsibleUserMessage({ text, isExpanded, onToggle }: CollapsibleUserMessageProps) {
  const content = useRef<HTMLDivElement>(null);
  const [isLong, setIsLong] = useState(false);
  useLayoutEffect(() => {
    setIsLong(text.length > COLLAPSED_LETTERS || (content.current?.scrollHeight ?? 0) > COLLAPSED_HEIGHT);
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
        {isExpanded ? text : text.slice(0, COLLAPSED_LETTERS)}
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
