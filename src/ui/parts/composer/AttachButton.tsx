/*
 * Opens the browser's file dialog through a hidden file input, which the visible button clicks,
 * and hands the chosen files to the caller.
 */
import { Paperclip } from 'lucide-react';
import { useRef } from 'react';
import { IconButton } from '../../kit/Button.tsx';

export function AttachButton({ onFiles }: { onFiles: (files: File[]) => void }) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <input
        ref={input}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          // The array is made before the reset below empties the input's list.
          onFiles([...(target.files ?? [])]);
          // Or else the same file could not be chosen again.
          target.value = '';
        }}
      />
      <IconButton label="Attach files" onClick={() => input.current?.click()}>
        <Paperclip size={18} />
      </IconButton>
    </>
  );
}
