/** Names one of the project's files in a message or a plan step: `{{photo.png}}`. */
export const FILE_TAG = /\{\{([^{}]+)\}\}/g;

/** Values that are new in every run stand in braces as well. */
const NO_FILES = new Set(['', 'timestamp', 'unique', 'unique-email']);

export function extractFileTags(text: string | undefined): string[] {
  return [...(text ?? '').matchAll(FILE_TAG)].map(tag => tag[1]!.trim()).filter(name => !NO_FILES.has(name));
}
