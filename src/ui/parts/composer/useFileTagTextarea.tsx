/*
 * Completes file names in a text area: a change with an open `{{` before the caret opens a list of
 * matching files, keys or the pointer move the highlight, and a choice replaces the open tag in
 * the caller's text. The text belongs to the caller; the picker and the caret position still to be
 * set are state here. The caller has to wire up the handlers and ask the key handler first, since
 * a key that it takes must not also send the message.
 */
import { File } from 'lucide-react';
import {
  type ChangeEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useId,
  useLayoutEffect,
  useState,
} from 'react';
import styles from './FileTags.module.css';
import { matchingFiles, type OpenTag, openTagBefore, type TaggableFile } from './fileTags.ts';

const GAP = 6;
const MAX_WIDTH = 360;

interface Picker extends OpenTag {
  highlighted: number;
  place: { left: number; bottom: number; width: number };
}

export interface FileTagTextareaOptions {
  value: string;
  onChange: (text: string) => void;
  /**
   * When undefined or empty, the picker does not open.
   */
  files: readonly TaggableFile[] | undefined;
  textAreaRef: RefObject<HTMLTextAreaElement | null>;
}

export interface FileTagTextarea {
  handleChange: (event: ChangeEvent<HTMLTextAreaElement>) => void;
  /** True when the key belonged to the picker. */
  handleKeyDown: (event: KeyboardEvent) => boolean;
  close: () => void;
  menu: ReactNode;
  /** Ties the text area to the picker for screen readers. */
  aria: { 'aria-controls'?: string; 'aria-activedescendant'?: string };
}

/** Gives a text area a picker of the project's files, which opens at two braces. */
export function useFileTagTextarea({
  value,
  onChange,
  files = [],
  textAreaRef,
}: FileTagTextareaOptions): FileTagTextarea {
  const id = useId();
  const [picker, setPicker] = useState<Picker | null>(null);
  const [wantedCaret, setWantedCaret] = useState<number | null>(null);
  // Worked out anew from the query and not stored; the highlight is an index into this list.
  const matches = picker ? matchingFiles(files, picker.query) : [];
  const close = () => setPicker(null);

  // The caret can only go behind the tag when the text area has the new text.
  useLayoutEffect(() => {
    if (wantedCaret === null) return;
    textAreaRef.current?.focus();
    textAreaRef.current?.setSelectionRange(wantedCaret, wantedCaret);
    // Cleared so that a later choice that ends at the same position runs this again.
    setWantedCaret(null);
  }, [wantedCaret, textAreaRef]);

  const handleChange = ({ target }: ChangeEvent<HTMLTextAreaElement>) => {
    onChange(target.value);
    const tag = files.length > 0 ? openTagBefore(target.value, target.selectionStart) : null;
    if (!tag) return close();
    const { left, top, width } = target.getBoundingClientRect();
    // `bottom` counts from the lower edge of the window: at a height of 800 and a text area that
    // begins at 700 it is 106, so the list ends just above the text area.
    const place = { left, bottom: window.innerHeight - top + GAP, width: Math.min(width, MAX_WIDTH) };
    setPicker({ ...tag, highlighted: 0, place });
  };

  const choose = (file: TaggableFile) => {
    if (!picker) return;
    const caret = textAreaRef.current?.selectionStart ?? value.length;
    // The user has gone on somewhere else in the text.
    if (openTagBefore(value, caret)?.start !== picker.start) return close();
    // For `Upload {{log` with the caret at 12, this is `Upload {{catalog.json}}`, and the caret
    // goes to 23, behind the braces. What follows the caret stays.
    const before = `${value.slice(0, picker.start)}{{${file.name}}}`;
    onChange(before + value.slice(caret));
    setWantedCaret(before.length);
    close();
  };

  const handleKeyDown = (event: KeyboardEvent): boolean => {
    // An open picker without matches takes no key, so Enter keeps its usual meaning.
    if (!picker || matches.length === 0) return false;
    // Adding the length first makes it wrap upwards too: from 0 of two matches, up gives (-1 + 2)
    // % 2 = 1.
    const highlight = (place: number) =>
      setPicker({ ...picker, highlighted: (place + matches.length) % matches.length });
    if (event.key === 'ArrowDown') highlight(picker.highlighted + 1);
    else if (event.key === 'ArrowUp') highlight(picker.highlighted - 1);
    else if (event.key === 'Enter' || event.key === 'Tab') choose(matches[picker.highlighted]!);
    else if (event.key === 'Escape') close();
    else return false;
    // Otherwise the arrows would also move the caret, and Enter would begin a line.
    event.preventDefault();
    event.stopPropagation();
    return true;
  };

  const isOpen = picker !== null && matches.length > 0;
  return {
    handleChange,
    handleKeyDown,
    close,
    aria: isOpen ? { 'aria-controls': id, 'aria-activedescendant': `${id}-${picker.highlighted}` } : {},
    menu: isOpen && (
      <div id={id} role="listbox" aria-label="Project files" className={styles.menu} style={picker.place}>
        {matches.map((file, place) => (
          // biome-ignore lint/a11y/useFocusableInteractive: the text area keeps the focus and names the option.
          // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are those of the text area.
          <div
            key={file.id}
            id={`${id}-${place}`}
            role="option"
            aria-selected={place === picker.highlighted}
            className={styles.option}
            onPointerMove={() => place !== picker.highlighted && setPicker({ ...picker, highlighted: place })}
            onMouseDown={event => event.preventDefault()}
            onClick={() => choose(file)}
          >
            <File size={14} aria-hidden />
            <span className={styles.name}>{file.name}</span>
          </div>
        ))}
      </div>
    ),
  };
}
