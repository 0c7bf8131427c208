import { section } from '../section.ts';

/** What an agent sees that gets page outlines in place of screenshots. */
export const SNAPSHOT_ONLY_PROMPT = section(
  'SNAPSHOT-ONLY MODE',
  '- The page snapshot is a text tree of the page, with a ref for every interactive element.',
  '- After each action you get an INCREMENTAL snapshot: only the elements that changed. Call `snapshot` for a fresh full one when refs stop working or you need an element that is not listed.',
  '- Canvas and WebGL apps (whiteboards, design tools, spreadsheets): the refs of what they draw are read-only accessibility ghosts that do nothing when clicked. Drive the app with its keyboard shortcuts (arrows, Tab, Enter, typing).',
);
