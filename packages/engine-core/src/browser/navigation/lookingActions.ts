import type { BrowserActionRequest } from '../../contracts/browserService.ts';

const LOOKING: readonly string[] = [
  'open_web_browser',
  'screenshot',
  'full_page_screenshot',
  'snapshot',
  'switch_layout',
  'wait',
  'wait_for_element',
  'http_request',
];

/** False for actions that only look: when the page is another one after them, it went there by itself. */
export function canMovePage({ action }: BrowserActionRequest): boolean {
  return !LOOKING.includes(action);
}
