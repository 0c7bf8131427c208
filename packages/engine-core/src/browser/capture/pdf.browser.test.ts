/*
 * Opens a PDF of two pages in a real browser and tells by one pixel which page is in the picture.
 * The first page is all red and the second all green, so the colour shows both that the viewer had
 * drawn and how far it was scrolled. The steps share one session and build on each other.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, expect, test } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { EnvState } from '../../contracts/browserService.ts';
import { readPng } from './png.ts';

const stand = openAgentBrowser();

const RED_PAGE = '1 0 0 rg 0 0 600 800 re f';
const GREEN_PAGE = '0 1 0 rg 0 0 600 800 re f';
/**
 * The drawing has to be the object with the next number: page(3) points to 4, page(5) to 6.
 */
const page = (number: number) =>
  `${number} 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents ${number + 1} 0 R>>endobj`;
const drawing = (number: number, content: string) =>
  `${number} 0 obj<</Length ${content.length}>>stream\n${content}\nendstream endobj`;
const PDF = [
  '%PDF-1.4',
  '1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj',
  '2 0 obj<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2>>endobj',
  ...[page(3), drawing(4, RED_PAGE), page(5), drawing(6, GREEN_PAGE)],
  'trailer<</Root 1 0 R>>',
].join('\n');

/**
 * Port 0 lets the system choose a free one, which the test reads from server.address().
 */
const server = createServer((_request, response) =>
  response.writeHead(200, { 'content-type': 'application/pdf' }).end(PDF),
).listen(0, '127.0.0.1');
afterAll(() => void server.close());

/** In the middle of the PDF's own part of the window. */
async function colourOf({ screenshot }: EnvState): Promise<string> {
  const { width, height, channels, pixels } = readPng(Buffer.from(screenshot, 'base64'));
  // In a picture of 1000 by 800 with 4 channels this is (400 * 1000 + 650) * 4 = 1602600, the
  // first byte of that pixel.
  const start = (Math.floor(height / 2) * width + Math.floor(width * 0.65)) * channels;
  return pixels.subarray(start, start + 3).join();
}

test('a PDF is read in its picture, which never passes for the whole', { timeout: 90_000 }, async () => {
  const { act } = stand.openSession();
  const { port } = server.address() as AddressInfo;
  const shown = await act('navigate', { url: `http://127.0.0.1:${port}/invoice.pdf` });
  expect(await colourOf(shown)).toBe('255,0,0');
  expect(shown).toMatchObject({ canvasDominant: true, metadata: { note: expect.stringContaining('a PDF') } });
  expect(shown.unread).toBeUndefined();
  expect(JSON.stringify(shown.metadata?.events ?? {})).not.toMatch(/chrome/);

  // Still red, because only the visible part is pictured, and the capture mode has to say so.
  const whole = await act('full_page_screenshot');
  expect([whole.captureMode, await colourOf(whole)]).toEqual(['viewport_degraded', '255,0,0']);
  const scrolled = await act('scroll_at', { x: 650, y: 500, direction: 'down', magnitude: 1800 });
  expect(scrolled.metadata?.note).not.toContain('Nothing scrolled');
  expect(await colourOf(scrolled)).toBe('0,255,0');
});
