/*
 * Checks whole file names built from awkward input: forbidden characters, parts that vanish
 * entirely, and letters outside A to Z.
 */
import { expect, test } from 'vitest';
import { buildRecordingFileName } from './recordingName.ts';

/**
 * Months count from zero here, so 2 is March and gives 0307.
 */
const timestamp = new Date(2025, 2, 7, 9, 5);

// In the last row only A to Z are lowered, so the Ä keeps its case.
test.each([
  ['My Shop', 'Checkout: guest/flow', 'my-shop-checkout-guest-flow-20250307-0905.webm'],
  ['', ' \\ ', 'zorvanta-run-20250307-0905.webm'],
  ['ÄRZTE', '../../etc', 'Ärzte-..-..-etc-20250307-0905.webm'],
])('%j and %j make a name that every system takes', (projectName, title, name) => {
  expect(buildRecordingFileName({ projectName, title, timestamp, extension: 'webm' })).toBe(name);
});
