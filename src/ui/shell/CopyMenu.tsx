/*
 * Opens a menu at a given point that copies the marked text, the address of a link, or either of
 * the two. An entry is left out when its string is empty or missing. A failed write to the
 * clipboard is only logged.
 */
import { MenuItem } from '../kit/Menu.tsx';
import { PointMenu } from '../kit/PointMenu.tsx';

export interface Copyable {
  x: number;
  y: number;
  /** What is marked. */
  text: string;
  /** The address behind the pointer. */
  link?: string;
}

export function CopyMenu({ x, y, text, link, onClose }: Copyable & { onClose: () => void }) {
  const copy = (what: string) => {
    navigator.clipboard.writeText(what).catch(error => console.error('[CopyMenu]', error));
  };
  return (
    <PointMenu x={x} y={y} onClose={onClose}>
      {text && <MenuItem onClick={() => copy(text)}>Copy</MenuItem>}
      {link && <MenuItem onClick={() => copy(link)}>Copy address</MenuItem>}
    </PointMenu>
  );
}
