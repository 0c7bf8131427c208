import { latestPress } from '../clicking/pressGuard.ts';
import { fieldNameOf } from '../elements/names.ts';
import { closest, elementsIn, isWithin } from '../elements/tree.ts';
import { focusedElement } from './fieldState.ts';
import { FILE_TARGET } from './fileTarget.ts';

/** Why an input is taken for the one that is meant, the best reason first. Of several without any, nobody knows. */
export type FileInputClaim =
  'asked for files' | 'focused' | 'in a dialog' | 'around the click' | 'only there' | 'one of several';

export interface FileInputState {
  name: string;
  accept: string;
  multiple: boolean;
  disabled: boolean;
  fileCount: number;
}

/** The press after which an input asked for files. The next press may be for another one. */
let askedAfter: ReturnType<typeof latestPress>;

export const fileInputTools = {
  unmarkFileInputs(): void {
    for (const element of elementsIn(document)) element.removeAttribute(FILE_TARGET);
  },

  /** A click asked for files, so the next upload is for this input. */
  chooseFileInput(element: Element): void {
    element.setAttribute(FILE_TARGET, 'true');
    askedAfter = latestPress();
  },

  /** The best reason that this document has for one of its inputs. */
  claimFileInput: (): FileInputClaim | undefined => findFileInput()?.claim,

  /** Marks the input, so that the host finds it. */
  markFileInput(): void {
    const found = findFileInput()?.input;
    fileInputTools.unmarkFileInputs();
    found?.setAttribute(FILE_TARGET, 'true');
  },

  describeFileInput(element: Element): FileInputState {
    const { accept, multiple, files } = element as HTMLInputElement;
    const disabled = element.matches(':disabled');
    return { name: fieldNameOf(element), accept, multiple, disabled, fileCount: files?.length ?? 0 };
  },
};

function findFileInput(): { input: Element; claim: FileInputClaim } | undefined {
  const inputs = [...elementsIn(document)].filter(isFileInput);
  const asking = inputs.find(input => input.hasAttribute(FILE_TARGET));
  if (asking && askedAfter === latestPress()) return { input: asking, claim: 'asked for files' };
  const focused = focusedElement();
  if (focused && isFileInput(focused)) return { input: focused, claim: 'focused' };

  const press = latestPress();
  const inDialog = inputs.filter(input => closest(input, isOpenDialog));
  const opened = inputs.filter(input => press && !press.fileInputs.includes(input));
  const shown = [inDialog, opened].find(({ length }) => length > 0) ?? inputs;
  // Areas for files stand around their input or beside it.
  const area = press && closest(press.control, around => shown.some(input => isWithin(input, around)));
  const inArea = shown.filter(input => area && isWithin(input, area));
  const [input, ...others] = inArea.length > 0 ? inArea : shown;
  if (!input) return undefined;
  if (others.length > 0) return { input, claim: 'one of several' };
  return { input, claim: inDialog.length > 0 ? 'in a dialog' : area ? 'around the click' : 'only there' };
}

const isFileInput = (element: Element): boolean =>
  element instanceof HTMLInputElement && element.type === 'file';

const isOpenDialog = (element: Element): boolean =>
  element.matches('dialog[open], [role=dialog], [role=alertdialog], [aria-modal=true]') &&
  element.checkVisibility();
