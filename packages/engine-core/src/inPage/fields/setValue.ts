import { collapse } from '../elements/names.ts';
import { optionText } from './fieldState.ts';

const FORMS: Record<string, string> = {
  date: 'YYYY-MM-DD',
  time: 'HH:MM (24 hours)',
  'datetime-local': 'a date with its time, YYYY-MM-DDTHH:MM',
  month: 'YYYY-MM',
  week: 'YYYY-Www',
  color: '#rrggbb',
  range: 'a number',
};

/** Frameworks put a setter of their own on the element and miss what goes through it, so this one goes around. */
const writeValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!;

/** Why a field does not take a value, or what it holds if nothing else changes it again. */
export type Setting = { refused: string; expected?: undefined } | { expected: string; refused?: undefined };

export function setValue(input: HTMLInputElement, value: string): Setting {
  const wanted = withTime(input, value.trim());
  // The browser empties a field that gets a wrong form, so a copy tries it first.
  const copy = input.cloneNode() as HTMLInputElement;
  writeValue.call(copy, wanted);
  if (wanted !== '' && !understood(copy, wanted)) {
    return {
      refused: `A ${input.type} field takes ${FORMS[input.type]}, and not "${wanted.slice(0, LONGEST_QUOTED)}".`,
    };
  }
  if (copy.value !== input.value) {
    writeValue.call(input, wanted);
    tellInput(input);
    tellChange(input);
  }
  // A range moves a value that lies outside its limits, which is not what was asked for.
  return { expected: input.type === 'range' && wanted !== '' ? String(Number(wanted)) : copy.value };
}

const LONGEST_QUOTED = 40;

/** Who names only another day means the same time. */
function withTime({ type, value }: HTMLInputElement, wanted: string): string {
  const isDay = type === 'datetime-local' && /^\d{4}-\d\d-\d\d$/.test(wanted);
  return isDay && value ? wanted + value.slice(wanted.length) : wanted;
}

/** Colours and ranges fall back to a value of their own instead of none. */
function understood({ type, value }: HTMLInputElement, wanted: string): boolean {
  if (type === 'color') return value === wanted.toLowerCase();
  if (type === 'range') return Number.isFinite(Number(wanted));
  return value !== '';
}

/** In a list of several choices, lines or commas separate them. */
export function chooseOptions(select: HTMLSelectElement, value: string): Setting {
  const whole = findOption(select, value);
  const texts = whole || !select.multiple ? [value] : value.split(/[\n,]/).filter(text => text.trim());
  const options = whole ? [whole] : texts.map(text => findOption(select, text));
  const missing = texts.find((_, index) => !options[index]);
  if (missing !== undefined) return { refused: `There is no option "${missing.trim()}".` };
  const disabled = options.find(option => option!.matches(':disabled'));
  if (disabled) return { refused: `The option "${optionText(disabled)}" is disabled.` };

  const chosen = [...select.options].filter(option => options.includes(option));
  const isNew = chosen.some(option => !option.selected) || select.selectedOptions.length > chosen.length;
  if (isNew) {
    for (const option of select.options) option.selected = chosen.includes(option);
    tellInput(select);
    tellChange(select);
  }
  return { expected: chosen.map(optionText).join(', ') };
}

function findOption(select: HTMLSelectElement, text: string): HTMLOptionElement | undefined {
  const options = [...select.options];
  const plain = (each: string) => collapse(each).toLowerCase();
  return (
    options.find(option => optionText(option) === text) ??
    options.find(option => plain(optionText(option)) === plain(text))
  );
}

function tellInput(element: Element): void {
  element.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
}

export function tellChange(element: Element): void {
  element.dispatchEvent(new Event('change', { bubbles: true }));
}
