/*
 * Shows the files that a text names in double braces as a row of chips. The text is parsed against
 * the project's files on every render, and a name that matches none gets a warning icon and a
 * title that says where to look.
 */
import { File, TriangleAlert } from 'lucide-react';
import { classNames } from '../../kit/classNames.ts';
import styles from './FileTags.module.css';
import { fileTagsOf, type TaggableFile } from './fileTags.ts';

export interface FileTagChipProps {
  label: string;
  tone?: 'resolved' | 'unresolved';
  /** "inline" runs inside a line of text. */
  variant?: 'block' | 'inline';
  title?: string;
}

export function FileTagChip({ label, tone = 'resolved', variant = 'block', title }: FileTagChipProps) {
  // The tone picks the icon here and, under the same name, the class below.
  const Icon = tone === 'resolved' ? File : TriangleAlert;
  return (
    <span title={title} className={classNames(styles.chip, styles[tone], styles[variant])}>
      <Icon size={12} aria-hidden />
      {label}
    </span>
  );
}

export interface FileTaggedTextProps {
  text: string;
  files: readonly TaggableFile[] | undefined;
}

/** The files that a text names. */
export function FileTaggedText({ text, files }: FileTaggedTextProps) {
  // Without project files no tag is shown, not even as unknown.
  if (!files?.length) return null;
  const tags = fileTagsOf(text, files);
  if (tags.length === 0) return null;
  return (
    <div className={styles.row}>
      {tags.map(({ name, isKnown }) => (
        <FileTagChip
          key={name}
          label={`{{${name}}}`}
          tone={isKnown ? 'resolved' : 'unresolved'}
          title={isKnown ? `Project file ${name}` : `Unknown file "${name}" — check Project Files`}
        />
      ))}
    </div>
  );
}
