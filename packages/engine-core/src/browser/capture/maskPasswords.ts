import type { Page } from 'playwright-core';
import { childrenOf, type OutlineElement, type OutlineNode } from './outline.ts';

/** What the screen shows in place of a password, whatever its length. */
const MASK = '••••••••';
/** Whoever tests "Show password" has to see that it does. */
export const READABLE_SECRET = '(the stored password, readable)';
const FIELD_ROLES = ['textbox', 'searchbox', 'combobox', 'spinbutton'];
/** On a slow machine an ordinary text must not pass for a password. */
const ANSWER_LIMIT_MS = 5000;

export interface KnownPasswords {
  passwords: string[];
  toldBy: 'all' | 'main document' | 'some frames';
}

/**
 * Takes the values of password fields out of an outline, and out of the names that the browser makes with them. In
 * documents that have not told theirs every field is asked for its kind.
 */
export async function maskPasswords(
  page: Page,
  nodes: OutlineNode[],
  { passwords, toldBy }: KnownPasswords,
): Promise<void> {
  if (passwords.length === 0 && toldBy === 'all') return;
  const secrets = new Set(passwords.map(withoutBlanks));
  const mayBeSecret = (text: string, ref = '') => {
    const isTold = toldBy === 'all' || (toldBy === 'main document' && !ref.startsWith('f'));
    return !isTold || secrets.has(withoutBlanks(text));
  };
  const found: { field: OutlineElement; around: OutlineElement[] }[] = [];
  const search = (node: OutlineNode, around: OutlineElement[]): void => {
    if (typeof node === 'string') return;
    const { role, text, ref } = node;
    if (text && FIELD_ROLES.includes(role) && mayBeSecret(text, ref)) found.push({ field: node, around });
    for (const child of childrenOf(node)) search(child, [...around, node]);
  };
  for (const node of nodes) search(node, []);

  await Promise.all(
    found.map(async ({ field, around }) => {
      // The user name may well be the same word.
      if (!(await isPasswordField(page, field.ref))) return;
      const password = field.text!;
      field.text = MASK;
      const beside = (around.at(-1)?.children ?? []).filter(each => typeof each !== 'string');
      for (const node of [...around, ...beside]) node.name = node.name?.replaceAll(password, MASK);
    }),
  );
}

/** The driver collapses them. */
const withoutBlanks = (text: string): string => text.replace(/[\s\u200b\u00ad]+/g, '');

async function isPasswordField(page: Page, ref: string | undefined): Promise<boolean> {
  if (!ref) return true;
  const type = page
    .locator(`aria-ref=${ref}`)
    .evaluate(field => (field as HTMLInputElement).type, undefined, { timeout: ANSWER_LIMIT_MS });
  return type.then(
    answer => answer === 'password',
    () => true,
  );
}

/** A credential stays secret when the page shows it as plain text, as "Show password" does. */
export function maskTypedSecrets(
  nodes: readonly OutlineNode[],
  isSecret: (text: string, field: string | undefined) => boolean,
): void {
  for (const node of nodes) {
    if (typeof node === 'string') continue;
    if (node.text && FIELD_ROLES.includes(node.role) && isSecret(node.text, node.name))
      node.text = READABLE_SECRET;
    maskTypedSecrets(childrenOf(node), isSecret);
  }
}
