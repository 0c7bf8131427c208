/** The longest wait after a click for a page change before the click counts as having no effect. */
export const CLICK_EFFECT_SETTLE_MS = 500;

export const CLICK_NO_EFFECT_ADVISORY = `The click was dispatched but no page change was observed within ${CLICK_EFFECT_SETTLE_MS}ms (no DOM, text or attribute change, no navigation, no dialog). The target may not have been interactive yet — for example a freshly navigated page that is still hydrating, where a control is already painted but its handler is not attached. Re-check the element state in the latest screenshot/snapshot and re-perform the action ONCE if it did not take effect; do not assume it succeeded just because it was dispatched.`;

export const PROPERTY_ONLY_TAGS: readonly string[] = ['input', 'select', 'textarea', 'option'];
export const PROPERTY_ONLY_ROLES: readonly string[] = [
  'checkbox',
  'radio',
  'switch',
  'textbox',
  'searchbox',
  'combobox',
  'listbox',
  'option',
  'spinbutton',
  'slider',
  'menuitemcheckbox',
  'menuitemradio',
];

/**
 * Whether a click on this control may change nothing but a property, which no observer of the document sees.
 * Advice to repeat such a click could toggle the control back.
 */
export function isPropertyOnlyEffectTarget(target?: { tag?: string; role?: string } | null): boolean {
  if (!target) return false;
  return (
    PROPERTY_ONLY_TAGS.includes((target.tag ?? '').toLowerCase()) ||
    PROPERTY_ONLY_ROLES.includes((target.role ?? '').toLowerCase())
  );
}
