import { closest, elementsIn } from '../elements/tree.ts';
import { focusedElement } from './fieldState.ts';

/** The file input that an upload is for. A click on one leaves the mark, too. */
export const FILE_TARGET = 'data-zorvanta-file-target';

/** Why an input is taken for the one that is meant, the best reason first. */
export type FileInputClaim = 'marked' | 'focused' | 'in a dialog' | 'only there';

export interface FileInputState {
  accept: string;
  multiple: boolean;
  disabled: boolean;
  fileCount: number;
}

export const fileInputTools = {
  unmarkFileInputs(): void {
    for (const element of elementsIn(document)) element.removeAttribute(FILE_TARGET);
  },

  /** The best reason that this document has for one of its inputs. */
  claimFileInput: (): FileInputClaim | undefined => chooseFileInput()?.claim,

  /** Marks the input, so that the host finds it. */
  markFileInput(): void {
    const chosen = chooseFileInput()?.input;
    fileInputTools.unmarkFileInputs();
    chosen?.setAttribute(FILE_TARGET, 'true');
  },

  describeFileInput(element: Element): FileInputState {
    const { accept, multiple, files } = element as HTMLInputElement;
    return { accept, multiple, disabled: element.matches(':disabled'), fileCount: files?.length ?? 0 };
  },
};

function chooseFileInput(): { input: Element; claim: FileInputClaim } | undefined {
  const inputs = [...elementsIn(document)].filter(isFileInput);
  const marked = inputs.find(input => input.hasAttribute(FILE_TARGET));
  if (marked) return { input: marked, claim: 'marked' };
  const focused = focusedElement();
  if (focused && isFileInput(focused)) return { input: focused, claim: 'focused' };
  const inDialog = inputs.findLast(input => closest(input, isOpenDialog));
  if (inDialog) return { input: inDialog, claim: 'in a dialog' };
  const last = inputs.at(-1);
  return last && { input: last, claim: 'only there' };
}

const isFileInput = (element: Element): boolean =>
  element instanceof HTMLInputElement && element.type === 'file';

const isOpenDialog = (element: Element): boolean =>
  element.matches('dialog[open], [role=dialog], [role=alertdialog], [aria-modal=true]') &&
  element.checkVisibility();
