import type { FieldState } from '../../inPage/fields/fieldState.ts';

export interface FieldWrite {
  text: string;
  /** Replace what the field holds. */
  clear: boolean;
  /** Only the part of an editor that was aimed at. */
  isPart?: boolean;
  pressEnter?: boolean;
  /** Tell the page that the text is complete, which typing leaves to the moment the field is left. */
  isFinal?: boolean;
  /** Each key is only struck when it will arrive. */
  isSecret?: boolean;
}

/** How a write ended. */
export interface Written {
  error?: string;
  /** The field shows something else than what was written. */
  mismatch?: boolean;
  /** The field as it is now, or what has taken its place; absent when the page went elsewhere. */
  after?: FieldState;
  /** The text stands in a field that its first key has opened, and the page has not taken it yet. */
  isOpen?: boolean;
  /** Its list is open, and offers what fits the text. */
  offersChoice?: boolean;
  /** The page has made another text of it, such as the suggestion that it took. */
  turnedInto?: string;
}
