import { type DragEvent, type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { classNames } from './classNames.ts';
import styles from './SortableList.module.css';

export interface SortableListProps {
  /** Holds one `li` for each entry, with the entry's id as its key. */
  children: ReactNode;
  /** Places are counted from 0, as the list stands before the move. */
  onMove: (from: number, to: number) => void;
  /** While the order is not the user's own, nothing can be moved. */
  disabled?: boolean;
}

/** Lets the user move the entries of a list: with the pointer, or with Alt and an arrow key. */
export function SortableList({ children, onMove, disabled = false }: SortableListProps) {
  const root = useRef<HTMLDivElement>(null);
  const dragged = useRef<HTMLLIElement>(undefined);
  const target = useRef<HTMLLIElement>(undefined);
  const [news, setNews] = useState('');

  const entries = () => [...(root.current?.querySelectorAll('li') ?? [])];
  const entryOf = (event: { target: EventTarget }) => (event.target as Element).closest('li') ?? undefined;

  const move = (from: number, to: number) => {
    if (from === to || from < 0 || to < 0 || to >= entries().length) return;
    onMove(from, to);
    setNews(`Moved to place ${to + 1} of ${entries().length}`);
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    const entry = entryOf(event);
    if (!step || !entry || !event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    event.preventDefault();
    const place = entries().indexOf(entry);
    const focused = document.activeElement as HTMLElement | null;
    move(place, place + step);
    // An element that changes its place in the page loses the focus.
    requestAnimationFrame(() => focused?.focus());
  };

  /** Only marks the entry: drawing the list anew for each move of the pointer would be slow. */
  const aimAt = (entry: HTMLLIElement | undefined) => {
    if (target.current === entry) return;
    delete target.current?.dataset.drop;
    target.current = entry;
    if (!entry || !dragged.current || entry === dragged.current) return;
    const isBelow = dragged.current.compareDocumentPosition(entry) & Node.DOCUMENT_POSITION_FOLLOWING;
    entry.dataset.drop = isBelow ? 'after' : 'before';
  };
  const endDrag = () => {
    aimAt(undefined);
    delete dragged.current?.dataset.dragged;
    dragged.current = undefined;
  };
  const onDragStart = (event: DragEvent) => {
    const entry = entryOf(event);
    if (!entry) return;
    dragged.current = entry;
    event.dataTransfer.effectAllowed = 'move';
    // At once, the picture under the pointer would be faded as well.
    requestAnimationFrame(() => {
      if (dragged.current === entry) entry.dataset.dragged = '';
    });
  };
  const onDragOver = (event: DragEvent) => {
    if (!dragged.current) return;
    event.preventDefault();
    aimAt(entryOf(event) ?? target.current);
  };
  const onDrop = (event: DragEvent) => {
    const all = entries();
    const [from, to] = [dragged.current, target.current].map(entry => (entry ? all.indexOf(entry) : -1));
    if (!dragged.current) return;
    event.preventDefault();
    endDrag();
    move(from, to);
  };

  const sorting = disabled ? {} : { onKeyDown, onDragStart, onDragOver, onDrop, onDragEnd: endDrag };
  return (
    <div ref={root} className={classNames(styles.list, !disabled && styles.sortable)} {...sorting}>
      {children}
      <span role="status" className="visually-hidden">
        {news}
      </span>
    </div>
  );
}
