import type { Frame, Page } from 'playwright-core';
import type { FieldState } from '../../inPage/fields/fieldState.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';

export interface FocusedField extends FieldState {
  /** The document that the field is in. */
  frame: Frame;
  /** The approach that brought the focus here. Absent when the page has put it there by itself. */
  approach?: number;
}

/** What the next key goes to, or nothing when only the page as a whole has the focus. */
export async function findFocusedField(page: Page): Promise<FocusedField | undefined> {
  let frame: Frame | null | undefined = page.mainFrame();
  let approach: number | undefined;
  while (frame) {
    const state: (FieldState & { approach?: number }) | undefined = await askPage(frame, 'focusedField');
    // Whoever approaches a frame means what is in it.
    approach = Math.max(state?.approach ?? 0, approach ?? 0) || undefined;
    if (state?.type !== 'iframe') return state && { ...state, frame, approach };
    frame = await focusedFrame(frame);
  }
  return undefined;
}

async function focusedFrame(parent: Frame): Promise<Frame | null | undefined> {
  const find = () => {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  };
  const handle = await withLimit('focused frame', 2000, parent.evaluateHandle(find));
  return handle.asElement()?.contentFrame();
}
