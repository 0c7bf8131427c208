import { getDesktopApi } from '@zorvanta/platform';
import { lazy, Suspense, useEffect, useState } from 'react';
import type { Copyable } from './CopyMenu.tsx';

const CopyMenu = lazy(() => import('./CopyMenu.tsx').then(module => ({ default: module.CopyMenu })));

/** Takes the place of Chromium's menu, which is that of a browser: "Cast", "View page source" and the like. */
export function RightClicks() {
  const [copyable, setCopyable] = useState<Copyable>();
  useEffect(() => {
    if (!getDesktopApi()) return;
    const handle = (event: MouseEvent) => {
      const target = event.target as Element;
      // Where people write, Chromium's menu has what they need: cut, paste, spelling.
      if (event.defaultPrevented || target.closest('input, textarea')) return;
      event.preventDefault();
      const text = getSelection()?.toString() ?? '';
      const link = target.closest<HTMLAnchorElement>('a[href^="http"]')?.href;
      setCopyable(text || link ? { x: event.clientX, y: event.clientY, text, link } : undefined);
    };
    window.addEventListener('contextmenu', handle);
    return () => window.removeEventListener('contextmenu', handle);
  }, []);

  if (!copyable) return null;
  return (
    <Suspense>
      <CopyMenu {...copyable} onClose={() => setCopyable(undefined)} />
    </Suspense>
  );
}
