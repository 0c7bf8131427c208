import { callIt } from './clicking/describeClick.ts';
import { drawnListOf } from './clicking/drawnLists.ts';
import { collapse, isTextField } from './elements/names.ts';
import { closest, elementsIn, isWithin } from './elements/tree.ts';
import { type DateKeys, enterDatePart, planDate, writtenDate } from './fields/dateParts.ts';
import { contentOf, focusedElement, isDrawnList } from './fields/fieldState.ts';
import { areaForFiles, takesFiles } from './fields/fileDrop.ts';
import { fileInputTools } from './fields/fileInputs.ts';
import { approachField, focus, focusedField, isOneOfLines, selectPart } from './fields/focusing.ts';
import { endKeyGuard, guardKeys, holdsFocus, reportKeys, textLeft, writtenField } from './fields/keyGuard.ts';
import { lastKey } from './fields/lastKey.ts';
import { holdsSecret, keepSecret, sendFormHere } from './fields/secretField.ts';
import { chooseOptions, type Setting, setValue, tellChange } from './fields/setValue.ts';

/** The field that receives an input: the one that is being written, or else whatever has the focus. */
export const fieldTools = {
  approachField,
  focusField: focus,
  focusedField,
  selectPart,
  isOneOfLines,
  guardKeys,
  holdsFocus,
  reportKeys,
  textLeft,
  endKeyGuard,
  lastKey,
  sendFormHere,
  keepSecret,
  holdsSecret,

  /** Selects what a field holds, so that the next key replaces it. False where only the keyboard can do that. */
  selectFieldText(): boolean {
    const element = writtenField();
    if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return false;
    element.select();
    return true;
  },

  /** Hands the text over as if it were pasted. False when the page does not take it itself. */
  pasteText(text: string): boolean {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    const options = { clipboardData, bubbles: true, cancelable: true, composed: true };
    return writtenField()?.dispatchEvent(new ClipboardEvent('paste', options)) === false;
  },

  /** What the field and those beside it hold together: codes are typed across several boxes. */
  textInGroup(): string {
    const isInput = (each: Element) => each instanceof HTMLInputElement && isTextField(each);
    const inputsIn = (group: Element) => [...elementsIn(group)].filter(isInput) as HTMLInputElement[];
    const field = writtenField();
    const group = field && closest(field, each => inputsIn(each).length > 1);
    return group
      ? inputsIn(group)
          .map(input => input.value)
          .join('')
      : '';
  },

  /** Sets a field that nobody types into. */
  setFocusedField(value: string): Setting {
    const element = writtenField();
    const drawn = element && drawnListOf(element);
    if (drawn)
      return {
        refused: `People do not see this list but ${callIt(drawn)} in its place, so nothing was chosen. Click that, and choose from what opens.`,
      };
    if (element instanceof HTMLSelectElement) return chooseOptions(element, value);
    if (element instanceof HTMLInputElement) return setValue(element, value);
    return { refused: 'The field has lost the focus.' };
  },

  planDate(text: string): { keys: DateKeys } | { refused: string } {
    const part = writtenField();
    return part ? planDate(part, text) : { refused: 'The field has lost the focus.' };
  },
  enterDatePart,
  writtenDate,

  /** What a list offers by this name that has the focus since it was opened. */
  listedOption(text: string): Element | null {
    const focused = focusedElement();
    const list = focused && closest(focused, each => each.matches('[role=listbox]'));
    const isNamed = (each: Element) =>
      each.matches('[role=option]') &&
      collapse(each.textContent).toLowerCase() === collapse(text).toLowerCase();
    // What fills a slot stands elsewhere in the tree.
    const named = list ? [...elementsIn(document)].filter(each => isNamed(each) && isWithin(each, list)) : [];
    return named.length === 1 ? named[0]! : null;
  },

  /**
   * Where several can be chosen, the list stays open, but the text is gone. One that takes no text shows then what it did not
   * before.
   */
  offersChoice(before: string): boolean {
    const field = writtenField();
    const list = field && document.getElementById(field.getAttribute('aria-controls') ?? '');
    // Some fields tell which list is theirs, but not whether it is open.
    const showsList = list?.matches('[role=listbox]') && list.checkVisibility();
    const isOpen = field?.ariaExpanded ? field.ariaExpanded === 'true' : showsList;
    // Many searches close with what they were opened for, and never said that they are closed.
    if (!isOpen || !field?.checkVisibility()) return false;
    const value = contentOf(field);
    return isDrawnList(field) ? value === before : value.trim() !== '';
  },

  tellFieldChanged(): void {
    const element = writtenField();
    if (element) tellChange(element);
  },

  ...fileInputTools,
  areaForFiles,
  takesFiles,
};
