// What a page shows without a trace in its document. It is compared here and never leaves the page.
import { shadowTrees } from '../domObserver.ts';

// biome-ignore lint/performance/useDomNodeTextContent: only this one leaves out what is hidden
export const readText = (): string => document.body?.innerText ?? '';

/** They count up everywhere. */
export const withoutNumbers = (text: string): string => text.replace(/\d+/g, '');

/** Texts that come and go by styles alone, like a menu under the pointer. */
export const shownText = (): string => withoutNumbers(readText());

/** What stands in the fields of the page. */
export class FieldValues {
  private readonly fields = [document, ...shadowTrees()].flatMap(root => [
    ...root.querySelectorAll<HTMLInputElement>('input, textarea, select'),
  ]);
  private values = this.fields.map(stateOf);

  /** Since the last question. */
  haveChanged(): boolean {
    const before = this.values;
    this.values = this.fields.map(stateOf);
    return this.values.some((value, index) => value !== before[index]);
  }
}

function stateOf({ value, checked, indeterminate }: HTMLInputElement): string {
  return `${checked} ${indeterminate} ${value}`;
}
