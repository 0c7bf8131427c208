// What a page must not do with a stored secret that is about to be typed into it.
import { focusedElement } from './fieldState.ts';

/** The host watches the windows that are there. One that a form opens would be gone before. */
export function sendFormHere(): void {
  const { form } = (focusedElement() ?? {}) as HTMLInputElement;
  if (!form) return;
  const usual = document.querySelector('base')?.getAttribute('target') ?? '';
  if (!form.hasAttribute('target') && opensWindow(usual)) form.setAttribute('target', '_self');
  for (const element of [form, ...form.elements]) {
    for (const name of ['target', 'formtarget'])
      if (opensWindow(element.getAttribute(name) ?? '')) element.setAttribute(name, '_self');
  }
}

function opensWindow(target: string): boolean {
  if (/^(?:|_self|_parent|_top)$/i.test(target)) return false;
  return ![...document.querySelectorAll('iframe, frame')].some(
    frame => frame.getAttribute('name') === target,
  );
}

const COVER = { color: 'transparent', 'text-shadow': '0 0 8px gray' };
/** Whoever has changed some letters still reads the others. */
const SHORTEST_PART = 3;

/** Whether the fields that got secrets still hold any of them. */
const kept: (() => boolean)[] = [];
export const holdsSecret = (): boolean => kept.some(isHeld => isHeld());

/**
 * "Show password" would put it into pictures, and copying into whatever field comes next. Pictures show that there is a text,
 * and not which. Tells as what a form sends it.
 */
export function keepSecret(secret: string): string | undefined {
  const field = focusedElement();
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return undefined;
  const parts = Array.from({ length: Math.max(1, secret.length - SHORTEST_PART + 1) }, (_, index) =>
    secret.slice(index, index + SHORTEST_PART),
  );
  const isHeld = () => field.isConnected && parts.some(part => field.value.includes(part));
  kept.push(isHeld);
  const cover = () => {
    const isReadable = field.type !== 'password' && isHeld();
    for (const [name, value] of Object.entries(COVER))
      field.style.setProperty(name, isReadable ? value : '', 'important');
  };
  new MutationObserver(cover).observe(field, { attributeFilter: ['type'] });
  field.addEventListener('input', cover);
  for (const leaving of ['copy', 'cut', 'dragstart'])
    field.addEventListener(leaving, event => isHeld() && event.preventDefault());
  return field.name;
}
