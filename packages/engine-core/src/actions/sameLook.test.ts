/*
 * Checks looksSame on small PNG pictures that differ from plain white in one colour value.
 */
import { base64Of } from '@zorvanta/shared-types';
import { encode } from 'fast-png';
import { expect, test } from 'vitest';
import { looksSame } from './sameLook.ts';

const SIDE = 50;
const white = new Uint8Array(SIDE * SIDE * 4).fill(255);
/**
 * Changes the red value in column 9 of the row; the defaults leave all white.
 */
const screen = (row = 0, shade = 255): string =>
  base64Of(encode({ width: SIDE, height: SIDE, channels: 4, data: white.with((row * SIDE + 9) * 4, shade) }));

// Of 50 rows the first two are skipped, so row 1 never counts.
test.each([
  ['an edge that was drawn a little darker', screen(30, 250), true],
  ['the clock', screen(1, 0), true],
  ['a heart that turned red', screen(30, 120), false],
  ['no picture at all', '', false],
  ['what nobody can read', 'iVBORw0KGgo=', false],
])('%s: looks the same %#', async (_, other, expected) => {
  expect(await looksSame(screen(), other)).toBe(expected);
});
