import { type KeyboardEvent, type ReactNode, type SyntheticEvent, useState } from 'react';
import styles from './ChartRow.module.css';
import { classNames } from './classNames.ts';
import { TooltipAt } from './Tooltip.tsx';

export interface ChartRowProps<Item> {
  /** Left to right. */
  items: readonly Item[];
  keyOf: (item: Item) => string | number;
  ariaLabel: string;
  /** A button or a link, named in words for those who do not see the chart. It takes `tabIndex`. */
  renderItem: (item: Item, tabIndex: number) => ReactNode;
  /** What it says under the pointer. */
  renderTip: (item: Item) => ReactNode;
  className?: string;
}

/** The bars of a chart. They are one stop of the Tab key, however many there are; arrow keys go from one to the next. */
export function ChartRow<Item>(props: ChartRowProps<Item>) {
  const { items, keyOf, ariaLabel, renderItem, renderTip, className } = props;
  // The newest is what most people look for.
  const [stop = items.length - 1, setStop] = useState<number>();
  const [pointed, setPointed] = useState<{ place: number; bar: Element }>();
  const place = Math.min(stop, items.length - 1);
  const shown = pointed && items[pointed.place];

  const point = ({ currentTarget, target }: SyntheticEvent) => {
    const bar = (target as Element).closest('li');
    const pointedPlace = bar ? [...currentTarget.children].indexOf(bar) : -1;
    setPointed(current => {
      if (!bar || pointedPlace < 0) return undefined;
      return current?.bar === bar ? current : { place: pointedPlace, bar };
    });
    return pointedPlace;
  };
  const move = (event: KeyboardEvent) => {
    const next = {
      ArrowLeft: place - 1,
      ArrowRight: place + 1,
      Home: 0,
      End: items.length - 1,
    }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    event.currentTarget.children[next]?.querySelector<HTMLElement>('a, button')?.focus();
  };
  return (
    <>
      <ul
        // biome-ignore lint/a11y/noRedundantRoles: without its dots, a list is none to some screen readers.
        role="list"
        aria-label={ariaLabel}
        className={classNames(styles.row, className)}
        onKeyDown={move}
        onFocus={event => setStop(Math.max(0, point(event)))}
        onBlur={() => setPointed(undefined)}
        onPointerOver={point}
        onPointerLeave={() => setPointed(undefined)}
      >
        {items.map((item, index) => (
          <li key={keyOf(item)}>{renderItem(item, index === place ? 0 : -1)}</li>
        ))}
      </ul>
      {shown && <TooltipAt anchor={pointed.bar}>{renderTip(shown)}</TooltipAt>}
    </>
  );
}
