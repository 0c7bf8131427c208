/** Text has no zero byte; in a binary file, one comes soon. */
const SNIFFED_BYTES = 8192;

/** What a file says, and nothing for one that is no text. Spreadsheets and Windows' shells still write other texts than UTF-8. */
export function textIn(bytes: Uint8Array): string | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  if (bytes.subarray(0, SNIFFED_BYTES).includes(0)) return undefined;
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}
