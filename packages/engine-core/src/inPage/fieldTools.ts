import { isTextField } from './elements/names.ts';
import { closest, elementsIn } from './elements/tree.ts';
import { type FieldState, focusedElement, stateOf } from './fields/fieldState.ts';
import { fileInputTools } from './fields/fileInputs.ts';
import { approachField, focus, isBesideFocus } from './fields/focusing.ts';
import { chooseOptions, type Setting, setValue, tellChange } from './fields/setValue.ts';

/** The field that receives an input. Except for bringing the focus, all of them mean the element that has it. */
export const fieldTools = {
  approachField,
  focusField: focus,
  isBesideFocus,

  /** Nothing when only the page as a whole has the focus. */
  focusedField(): FieldState | undefined {
    const element = focusedElement();
    return element ? stateOf(element) : undefined;
  },

  /** Selects what a field holds, so that the next key replaces it. False where only the keyboard can do that. */
  selectFieldText(): boolean {
    const element = focusedElement();
    if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return false;
    element.select();
    return true;
  },

  /** Hands the text over as if it were pasted. False when the page does not take it itself. */
  pasteText(text: string): boolean {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    const options = { clipboardData, bubbles: true, cancelable: true, composed: true };
    return focusedElement()?.dispatchEvent(new ClipboardEvent('paste', options)) === false;
  },

  /** What the field and those beside it hold together: codes are typed across several boxes. */
  textInGroup(): string {
    const isInput = (each: Element) => each instanceof HTMLInputElement && isTextField(each);
    const inputsIn = (group: Element) => [...elementsIn(group)].filter(isInput) as HTMLInputElement[];
    const field = focusedElement();
    const group = field && closest(field, each => inputsIn(each).length > 1);
    return group
      ? inputsIn(group)
          .map(input => input.value)
          .join('')
      : '';
  },

  /** Sets a field that nobody types into. */
  setFocusedField(value: string): Setting {
    const element = focusedElement();
    if (element instanceof HTMLSelectElement) return chooseOptions(element, value);
    if (element instanceof HTMLInputElement) return setValue(element, value);
    return { refused: 'The field has lost the focus.' };
  },

  tellFieldChanged(): void {
    const element = focusedElement();
    if (element) tellChange(element);
  },

  ...fileInputTools,
};
