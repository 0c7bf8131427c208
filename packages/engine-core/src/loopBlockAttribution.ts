import type { ClickTarget } from './contracts/browserService.ts';

export const INTERACTIVE_TAGS: readonly string[] = [
  'button',
  'a',
  'input',
  'select',
  'textarea',
  'option',
  'summary',
];
export const INTERACTIVE_ROLES: readonly string[] = [
  'button',
  'link',
  'menuitem',
  'menuitemcheckbox',
  'menuitemradio',
  'checkbox',
  'radio',
  'switch',
  'tab',
  'combobox',
  'option',
  'textbox',
  'searchbox',
  'slider',
  'spinbutton',
];

/** Whether the element is one that people expect to react to a click, whatever its page attached to it. */
export function isInteractiveClickTarget(
  target: Partial<Pick<ClickTarget, 'tag' | 'role'>> | null | undefined,
): boolean {
  return (
    INTERACTIVE_TAGS.includes((target?.tag ?? '').toLowerCase()) ||
    INTERACTIVE_ROLES.includes((target?.role ?? '').toLowerCase())
  );
}
