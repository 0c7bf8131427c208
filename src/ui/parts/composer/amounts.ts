/**
 * Whole kilobytes from 1024 bytes on, so 1536 gives 2KB.
 */
export function formatFileSize(bytes: number): string {
  return bytes < 1024 ? `${bytes}B` : `${Math.round(bytes / 1024)}KB`;
}
