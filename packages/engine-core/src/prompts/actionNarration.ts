import { section } from './section.ts';

/**
 * Every action's schema asks for these three fields, and every call of a model pays for all the schemas: so they are
 * explained here, once.
 */
export const ACTION_NARRATION_PROMPT = section(
  'ACTION NARRATION',
  'Along with every action on the app you give:',
  '- `intent`: a brief explanation of what you are doing and why, e.g. "Opening the login page to reach the account" or "Scrolling down to see the rest of the products".',
  '- `screen`: the name of the screen you currently see, e.g. "Login Page", "Dashboard" or "Settings > Billing". Use consistent names across actions on the same screen.',
  '- `visible_navigation`: on the FIRST action of each new screen, the main navigation elements visible (links, buttons, tabs that lead to other screens), each with its text as `label` and its type as `element`, e.g. "nav-link", "button", "tab", "menu-item" or "sidebar-link". Omit it on subsequent actions on the same screen.',
);
