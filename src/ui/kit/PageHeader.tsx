import { ArrowLeft, Pencil } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { IconButton } from './Button.tsx';
import { classNames } from './classNames.ts';
import styles from './PageHeader.module.css';

export interface PageHeaderProps {
  title: string;
  /** Stands behind the title's last word. A title with one shows whole, in as many lines as it takes. */
  badge?: ReactNode;
  subtitle?: ReactNode;
  /** Controls on the right. */
  children?: ReactNode;
  className?: string;
  /** Makes the title editable. The new one shows at once; when it rejects, and has told why, the old one comes back. */
  onTitleEdit?: (newTitle: string) => unknown;
  onBack?: () => void;
  /** A rule below the header. */
  divider?: boolean;
}

export function PageHeader({
  title,
  badge,
  subtitle,
  children,
  className,
  onTitleEdit,
  onBack,
  divider = true,
}: PageHeaderProps) {
  return (
    <header
      className={classNames(
        styles.header,
        divider && styles.divider,
        badge ? styles.tall : undefined,
        className,
      )}
    >
      {onBack && (
        <IconButton label="Back" className={styles.back} onClick={onBack}>
          <ArrowLeft size={18} />
        </IconButton>
      )}
      <div className={styles.words}>
        {onTitleEdit ? (
          <EditableTitle title={title} onEdit={onTitleEdit} />
        ) : (
          <h1
            className={classNames(styles.title, badge ? styles.whole : undefined)}
            title={badge ? undefined : title}
          >
            {title.trim()}
            {badge && (
              <>
                {'\u00a0'}
                {badge}
              </>
            )}
          </h1>
        )}
        {subtitle && <div className={styles.subtitle}>{subtitle}</div>}
      </div>
      {children && <div className={styles.controls}>{children}</div>}
    </header>
  );
}

/** A new title that the owner has not confirmed yet, and the one it replaces. */
interface PendingTitle {
  from: string;
  to: string;
}

function EditableTitle({ title, onEdit }: { title: string; onEdit: (newTitle: string) => unknown }) {
  const [pending, setPending] = useState<PendingTitle>();
  const [draft, setDraft] = useState<string>();
  const opener = useRef<HTMLButtonElement>(null);
  const focusOpener = useRef(false);

  // Any other title is newer than the pending one: the saved one, another plan's, or somebody else's.
  if (pending && pending.from !== title) setPending(undefined);
  const shown = pending?.from === title ? pending.to : title;

  useEffect(() => {
    if (draft === undefined && focusOpener.current) opener.current?.focus();
    focusOpener.current = false;
  }, [draft]);

  const commit = () => {
    const next = draft?.trim();
    setDraft(undefined);
    if (!next || next === shown) return;
    setPending({ from: title, to: next });
    Promise.resolve(onEdit(next)).catch(() =>
      setPending(current => (current?.to === next ? undefined : current)),
    );
  };

  if (draft === undefined) {
    return (
      <h1 className={styles.title}>
        <button
          ref={opener}
          type="button"
          title={shown}
          className={styles.opener}
          onClick={() => setDraft(shown)}
        >
          <span className={styles.text}>{shown}</span>
          <Pencil size={14} className={styles.pencil} />
        </button>
      </h1>
    );
  }
  return (
    <input
      // biome-ignore lint/a11y/noAutofocus: the user has just asked to type here.
      autoFocus
      aria-label="Title"
      className={classNames(styles.title, styles.field)}
      value={draft}
      onFocus={event => event.target.select()}
      onChange={event => setDraft(event.target.value)}
      onBlur={commit}
      onKeyDown={event => {
        // Enter also ends the choice of a character in some input methods.
        if (event.nativeEvent.isComposing) return;
        if (event.key !== 'Enter' && event.key !== 'Escape') return;
        // The same key press would go on to the title, which has the focus by then, and open it again.
        event.preventDefault();
        focusOpener.current = true;
        if (event.key === 'Enter') commit();
        else setDraft(undefined);
      }}
    />
  );
}
