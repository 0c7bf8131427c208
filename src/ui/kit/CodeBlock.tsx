/*
 * Shows code with a copy button and folds it when it is long. The caller draws the code as
 * `children`; the plain `code` serves for copying and for counting lines, so both must hold the
 * same text.
 */
import { type ReactNode, useState } from 'react';
import { Button } from './Button.tsx';
import styles from './CodeBlock.module.css';
import { CopyButton } from './CopyButton.tsx';
import { classNames } from './classNames.ts';

/** Longer code folds to this many lines. */
const LINES_IN_VIEW = 16;
/** Nobody wants to press a button for three more lines. */
const FOLDED_FROM = LINES_IN_VIEW + 8;

export function CodeBlock({ code, children }: { code: string; children: ReactNode }) {
  const [isOpen, setIsOpen] = useState(false);
  // Line breaks at the end do not count: "a\nb\n" has two lines.
  const lineCount = code.trimEnd().split('\n').length;
  // 24 lines still show in full; 25 fold to 16.
  const isLong = lineCount > FOLDED_FROM;
  const isFolded = isLong && !isOpen;
  return (
    <div dir="ltr" className={styles.block}>
      <pre
        className={classNames(isFolded && styles.folded)}
        style={isFolded ? { maxHeight: `${LINES_IN_VIEW}lh` } : undefined}
      >
        {children}
      </pre>
      <CopyButton text={code} className={styles.copy} />
      {isLong && (
        <Button size="sm" variant="ghost" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
          {isOpen ? 'Show less' : `Show all ${lineCount} lines`}
        </Button>
      )}
    </div>
  );
}
