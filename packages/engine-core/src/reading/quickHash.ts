/** Tells texts apart at a glance, in logs and as keys; nothing may rely on two texts never sharing one. */
export function quickHash(text: string): string {
  return checksum(text).toString(36);
}

/** A signed 32-bit number. */
export function checksum(text: string): number {
  let sum = 0;
  for (let index = 0; index < text.length; index++) sum = (sum * 31 + text.charCodeAt(index)) | 0;
  return sum;
}
