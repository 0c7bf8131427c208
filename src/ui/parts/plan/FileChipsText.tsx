import { splitFileChips } from '@zorvanta/platform';
import type { FileAsset, ProjectFileRecord } from '@zorvanta/shared-types';
import { FileTagChip } from '../composer/FileTagChip.tsx';
import { formatProjectFileSize } from '../project/projectFiles.ts';

interface FileChipsTextProps {
  text: string;
  /** Those of the step. */
  fileAssets?: readonly FileAsset[];
  /** Those of the project. */
  files?: readonly ProjectFileRecord[];
}

/** The text of a step, with a chip for each file that it names. */
export function FileChipsText({ text, fileAssets, files }: FileChipsTextProps) {
  return splitFileChips(text, fileAssets, files).map((segment, index) => {
    if (segment.type === 'text') return segment.text;
    const { name, sizeBytes } = segment;
    const size = sizeBytes === undefined ? '' : ` · ${formatProjectFileSize(sizeBytes)}`;
    // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be named twice.
    return <FileTagChip key={index} variant="inline" label={name} title={`${name}${size}`} />;
  });
}
