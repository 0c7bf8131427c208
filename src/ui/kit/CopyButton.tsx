import { Check, Copy } from 'lucide-react';
import { IconButton } from './Button.tsx';
import { useCopy } from './useCopy.ts';

/** For the corner of a text that people take elsewhere. */
export function CopyButton({ text, className }: { text: string; className?: string }) {
  const { isCopied, copy } = useCopy(text);
  return (
    <IconButton label={isCopied ? 'Copied' : 'Copy'} size="sm" className={className} onClick={copy}>
      {isCopied ? <Check size={14} /> : <Copy size={14} />}
    </IconButton>
  );
}
