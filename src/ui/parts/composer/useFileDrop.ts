import { type RefObject, useEffect, useEffectEvent, useState } from 'react';

/**
 * Takes files that are dropped anywhere in the window, and tells whether some are being dragged over it. Without
 * this, Chromium would leave the application to show a file that missed its target. An area of its own keeps its
 * files from the window.
 */
export function useFileDrop(
  onFiles: (files: File[]) => void,
  isEnabled: boolean,
  area?: RefObject<HTMLElement | null>,
): boolean {
  const [isDragging, setIsDragging] = useState(false);
  const take = useEffectEvent((files: File[]) => {
    if (isEnabled && files.length > 0) onFiles(files);
  });

  useEffect(() => {
    const target = area ? area.current : window;
    if (!target) return;
    // Every element on the way announces itself, the next one before the last one is left.
    let depth = 0;
    const move = (event: Event) => {
      const { dataTransfer } = event as DragEvent;
      if (!dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      if (area) event.stopPropagation();
      if (event.type === 'dragenter') depth += 1;
      if (event.type === 'dragleave') depth -= 1;
      if (event.type === 'drop') {
        depth = 0;
        take([...dataTransfer.files]);
      }
      setIsDragging(depth > 0);
    };
    const events = ['dragenter', 'dragover', 'dragleave', 'drop'] as const;
    for (const name of events) target.addEventListener(name, move);
    return () => {
      for (const name of events) target.removeEventListener(name, move);
    };
  }, [area]);

  return isDragging && isEnabled;
}
