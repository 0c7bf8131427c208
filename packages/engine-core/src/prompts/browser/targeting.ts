/*
 * Supplies the policy on how an agent points at a control, in one of two versions. Both prefer the
 * visible name, then an element ref; only the version for agents with screenshots allows
 * coordinates as a last resort.
 */
import { ACTION_NARRATION_PROMPT } from '../actionNarration.ts';
import { section } from '../section.ts';

/** How the agent says which control it means, and what it does there. */
export function getBrowserTargetingPolicyPrompt({ snapshotOnly }: { snapshotOnly: boolean }): string {
  // Both texts are declared further down, which works because they are read only when the function
  // is called; a call while this module is still loading would throw.
  return section('BROWSER TARGETING POLICY', snapshotOnly ? BY_OUTLINE : BY_SIGHT) + ACTION_NARRATION_PROMPT;
}

/**
 * Coordinates are ruled out because an outline gives no picture to measure them on.
 */
const BY_OUTLINE = `You are using a page snapshot/accessibility tree, not visual screenshots.
- To click or type, name the control by its visible or accessibility name, e.g. \`click_at\` with label "Sign in". The name is looked up in the live page, so it stays right when reference numbers change.
- A control without a name: use its element ref from the page snapshot, e.g. ref "e5". Refs work for clicking, typing, hovering, scrolling and drag and drop.
- Do NOT use x/y coordinates in snapshot-only mode; request a fresh snapshot if refs are stale.`;

/**
 * The numbers are a ranking. Canvas content is the exception that goes straight to the third
 * entry, since its refs may exist and still not respond.
 */
const BY_SIGHT = `Target controls by what you SEE, before visual coordinates:
1. The control's visible name, for clicking and for typing: \`click_at\` with label "Sign in", \`type_text_at\` with label "Email". It acts on exactly that control of the live page, even after a re-render. On login pages this is how you click "Sign in" and not the "Forgot your password?" link beside it.
2. Element refs of the page snapshot, when a control has no clear visible name. After an action the snapshot lists only what was added, changed or "removed", and there is none when nothing was. Other refs of earlier snapshots stay valid until another page loads.
3. x/y coordinates, when no reliable label or ref exists, or when the refs are read-only accessibility ghosts that do not respond. That is the norm on canvas and WebGL apps (Figma, Miro, online spreadsheets): target what they draw by coordinates.
When using coordinates, provide both x and y as finite normalized numbers from 0 to 1000.`;
