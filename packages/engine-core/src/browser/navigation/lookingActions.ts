import { actionsOf } from '../../contracts/actionKinds.ts';
import type { BrowserActionRequest } from '../../contracts/browserService.ts';

const LOOKING = actionsOf('look', 'open', 'wait', 'check', 'ask', 'resize', 'scroll');

/** False for actions that only look: when the page is another one after them, it went there by itself. */
export function canMovePage({ action }: BrowserActionRequest): boolean {
  return !LOOKING.has(action);
}
