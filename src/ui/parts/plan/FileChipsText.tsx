import { splitFileChips } from '@zorvanta/platform';
import { type FileAsset, fileNamesOf, type ProjectFileRecord } from '@zorvanta/shared-types';
import { FileTagChip } from '../composer/FileTagChip.tsx';
import { formatProjectFileSize } from '../project/projectFiles.ts';

interface FileChipsTextProps {
  text: string;
  /** Those of the step. */
  fileAssets?: readonly FileAsset[];
  /** Those of the project. */
  files?: readonly ProjectFileRecord[];
}

/** The text of a step, with a chip for each file that it names, and behind it for those that it puts in besides. */
export function FileChipsText({ text, fileAssets, files }: FileChipsTextProps) {
  const segments = splitFileChips(text, fileAssets, files);
  const isNamed = (name: string) => segments.some(part => part.type === 'chip' && part.name === name);
  for (const name of fileNamesOf({ fileAssets })) {
    if (!isNamed(name)) segments.push({ type: 'text', text: ' ' }, { type: 'chip', name });
  }
  return segments.map((segment, index) => {
    if (segment.type === 'text') return segment.text;
    const { name, sizeBytes } = segment;
    const size = sizeBytes === undefined ? '' : ` · ${formatProjectFileSize(sizeBytes)}`;
    // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be named twice.
    return <FileTagChip key={index} variant="inline" label={name} title={`${name}${size}`} />;
  });
}
