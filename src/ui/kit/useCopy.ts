import { useBriefly } from './useBriefly.ts';

/** Copies a text, and tells for a moment that it did. */
export function useCopy(text: string): { isCopied: boolean; copy: () => void } {
  const [isCopied = false, setIsCopied] = useBriefly<boolean>();
  const copy = () => {
    navigator.clipboard.writeText(text).then(
      () => setIsCopied(true),
      // The text stands there to be marked by hand.
      () => {},
    );
  };
  return { isCopied, copy };
}
