import { useEffect, useEffectEvent, useState } from 'react';

/**
 * Takes files that are dropped anywhere in the window, and tells whether some are being dragged over it. Without
 * this, Chromium would leave the application to show a file that missed its target.
 */
export function useFileDrop(onFiles: (files: File[]) => void, isEnabled: boolean): boolean {
  const [isDragging, setIsDragging] = useState(false);
  const take = useEffectEvent((files: File[]) => {
    if (isEnabled && files.length > 0) onFiles(files);
  });

  useEffect(() => {
    // Every element on the way announces itself, the next one before the last one is left.
    let depth = 0;
    const move = (event: DragEvent) => {
      if (!event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      if (event.type === 'dragenter') depth += 1;
      if (event.type === 'dragleave') depth -= 1;
      if (event.type === 'drop') {
        depth = 0;
        take([...event.dataTransfer.files]);
      }
      setIsDragging(depth > 0);
    };
    const events = ['dragenter', 'dragover', 'dragleave', 'drop'] as const;
    for (const name of events) window.addEventListener(name, move);
    return () => {
      for (const name of events) window.removeEventListener(name, move);
    };
  }, []);

  return isDragging && isEnabled;
}
