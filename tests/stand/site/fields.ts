/*
 * Builds the form controls of the site as markup, each filled from what the visitor sent last
 * time. A handler passes one `Filled` object to all controls of a form, and every control looks
 * itself up by its field name. Most builders make only the bare control and hand it to `field`,
 * which adds label, hint and error around it. Without sent values the controls fall back to their
 * defaults, so the same code serves the first showing and the repeated one.
 */
import { attributes, type Content, html } from './html.ts';

/** What the visitor sent last time, and what was wrong with it, by field name. */
export interface Filled {
  values?: FormData;
  errors?: Record<string, string>;
}

interface Field {
  name: string;
  label: string;
  hint?: string;
}

export const NO_EMAIL = 'This does not look like an e-mail address.';
export const isEmail = (text: string): boolean => /^\S+@\S+\.\S+$/.test(text);

/**
 * Counts the keys, not the messages, so a handler must leave a key out when its field is fine; a
 * key holding an empty text would still count as an error.
 */
export function wrong({ errors }: Filled): boolean {
  return Object.keys(errors ?? {}).length > 0;
}

/** The label above, the hint and the error below whatever kind of control. */
export function field({ name, label, hint }: Field, { errors }: Filled, control: Content): Content {
  const error = errors?.[name];
  return html`<div class="field">
  <label for="${name}">${label}</label>
  ${control}
  ${hint && html`<small>${hint}</small>`}
  ${error && html`<small class="error" id="${name}-error">${error}</small>`}
</div>`;
}

export function inputField(
  given: Field & { type?: string } & Record<string, string | number | boolean | undefined>,
  filled: Filled,
): Content {
  const { name, label, hint, type = 'text', value, ...rest } = given;
  const sent = filled.values?.get(name);
  // A sent password is not written back into the page. For other types a sent text wins even when
  // it is empty, so a field the visitor cleared stays cleared instead of returning to its default.
  const known = type === 'password' || typeof sent !== 'string' ? value : sent;
  // Must match the id that `field` gives the error line, or screen readers lose the link between
  // the two.
  const describedBy = filled.errors?.[name] && `${name}-error`;
  // An undefined value or description is left out by `attributes`. `rest` comes last, so a
  // caller's own attribute replaces one set here, such as `id`.
  const all = { id: name, name, type, value: known, 'aria-describedby': describedBy, ...rest };
  return field({ name, label, hint }, filled, html`<input${attributes(all)}>`);
}

export function selectField(
  given: Field & { multiple?: boolean; choices: readonly (readonly [value: string, label: string])[] },
  filled: Filled,
): Content {
  const { name, choices, multiple } = given;
  // `getAll` keeps several choices of a multiple select; with nothing sent, no option is marked
  // and the browser decides what shows.
  const chosen = filled.values?.getAll(name) ?? [];
  const options = choices.map(
    ([value, label]) =>
      html`<option${attributes({ value, selected: chosen.includes(value) })}>${label}</option>`,
  );
  return field(given, filled, html`<select${attributes({ id: name, name, multiple })}>${options}</select>`);
}

export function areaField(given: Field & { rows?: number; required?: boolean }, filled: Filled): Content {
  const { name, rows = 4, required } = given;
  const sent = filled.values?.get(name);
  // The parser drops one line break after the opening tag, so the text's own first one needs a companion.
  return field(
    given,
    filled,
    html`<textarea${attributes({ id: name, name, rows, required })}>
${typeof sent === 'string' && sent}</textarea>`,
  );
}

export function tick(
  given: {
    name: string;
    label: Content;
    type?: 'checkbox' | 'radio';
    value?: string;
    checked?: boolean;
  } & Record<`data-${string}`, string | number>,
  { values }: Filled,
): Content {
  const { label, type = 'checkbox', value = 'yes', checked = false, name, ...rest } = given;
  // Browsers do not send unticked boxes. Once there are sent values, a missing name therefore
  // means "off", and the default `checked` counts only on the first showing.
  const on = values ? values.getAll(name).includes(value) : checked;
  return html`<label class="tick"><input${attributes({ type, name, value, checked: on, ...rest })}> <span>${label}</span></label>`;
}

/** A text field that offers matches while one types; `source` answers `?q=` with a list of texts. */
export function suggestField(given: Field & { source: string }, filled: Filled): Content {
  const { name, source } = given;
  const sent = filled.values?.get(name);
  return field(
    given,
    filled,
    html`<div class="suggest" data-suggest="${source}">
    <input id="${name}" name="${name}" value="${typeof sent === 'string' && sent}" autocomplete="off" role="combobox" aria-autocomplete="list" aria-expanded="false" aria-controls="${name}-list">
    <ul id="${name}-list" role="listbox" aria-label="${given.label}" hidden></ul>
  </div>`,
  );
}

/** A box that is edited like a document; its text travels in a hidden field. */
export function editableField(given: Field, filled: Filled): Content {
  const { name, label } = given;
  const sent = filled.values?.get(name);
  // Goes into both the visible box and the hidden field, so that they start out equal. Anything
  // but a text becomes false, which renders as nothing.
  const text = typeof sent === 'string' && sent;
  return html`<div class="field">
  <span class="label" id="${name}-label">${label}</span>
  <div class="editable" contenteditable="true" role="textbox" aria-multiline="true" aria-labelledby="${name}-label" data-editable="${name}">${text}</div>
  <input type="hidden" name="${name}" value="${text}">
  ${given.hint && html`<small>${given.hint}</small>`}
</div>`;
}
