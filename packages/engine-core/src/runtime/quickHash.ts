/** Tells texts apart at a glance, in logs and as keys; nothing may rely on two texts never sharing one. */
export function quickHash(text: string): string {
  let hash = 0;
  for (let index = 0; index < text.length; index++) hash = (hash * 31 + text.charCodeAt(index)) | 0;
  return hash.toString(36);
}
