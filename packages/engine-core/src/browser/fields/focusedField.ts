import type { Frame, Page } from 'playwright-core';
import type { FieldState } from '../../inPage/fields/fieldState.ts';
import { withLimit } from '../limits.ts';
import { askPage } from '../pageTools.ts';

export interface FocusedField extends FieldState {
  /** The document that the field is in. */
  frame: Frame;
}

/** What the next key goes to, or nothing when only the page as a whole has the focus. */
export async function findFocusedField(page: Page): Promise<FocusedField | undefined> {
  let frame: Frame | null | undefined = page.mainFrame();
  while (frame) {
    const state: FieldState | undefined = await askPage(frame, 'focusedField');
    if (state?.type !== 'iframe') return state && { ...state, frame };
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
