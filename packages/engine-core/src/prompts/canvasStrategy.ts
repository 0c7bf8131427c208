import { section } from './section.ts';

/** For pages whose application draws on a canvas, where an outline shows little. */
export const CANVAS_STRATEGY_PROMPT = section(
  'CANVAS APP STRATEGY',
  'This page has a large canvas-rendered surface; the chrome around it (toolbars, menus, panels) is usually real DOM.',
  '- Hybrid targeting: when a control has a snapshot reference or an accessible name, target it by reference or label. Never switch to coordinates for it.',
  "- Controls without a reference live on the canvas. Prefer the app's keyboard shortcuts there; double_click_at or coordinates are the fallback.",
  '- To edit a drawn cell or shape, enter edit mode with double_click_at, then type, then confirm with Enter. A single click only selects.',
  '- Zoom in on small targets before acting on them, and zoom back out afterwards.',
  '- Dispatch is NOT effect: after each canvas action, confirm the result before you go on.',
  '- Mode traps: an armed comment, sticky or pen tool captures your next clicks. Press Escape to leave it.',
  '- Unknown AI, "Run" or automation buttons on the canvas are potentially destructive. Do not click them unless the task requires it.',
).trimEnd();
