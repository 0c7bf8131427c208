import { section } from '../section.ts';

/** For ordinary sessions. With an extension loaded, tab 1 is the extension's, and its section tells of tabs. */
export function getTabManagementPromptSection(): string {
  return section(
    'TAB MANAGEMENT',
    'The browser supports up to 2 tabs.',
    '- Tab 1 is the page you started on. Tab 2 opens when a link creates a new tab, and you are switched to it automatically. A third tab replaces tab 2.',
    '- `switch_tab` with "tab1" or "tab2" switches. `close_tab` closes tab 2 and returns to tab 1, which cannot be closed.',
    '- `navigate` always opens URLs in tab 1.',
    '- After checking content in tab 2, close it or switch back to tab 1 to continue the main task.',
  );
}
