/*
 * Runs readAddress over a table of written addresses, each with the URL that it opens, or
 * undefined where it is refused.
 */
import { expect, test } from 'vitest';
import { readAddress } from './address.ts';

/**
 * The path and the query show what a relative address replaces: "?page=3" keeps "/list/3", while
 * "/cart" drops both.
 */
const PAGE = 'https://shop.example/list/3?page=2';

test.each([
  ['shop.example', 'https://shop.example/'],
  ['shop.example:8443/a', 'https://shop.example:8443/a'],
  ['localhost:3000/a', 'http://localhost:3000/a'],
  ['192.168.0.7', 'http://192.168.0.7/'],
  ['[::1]:3000', 'http://[::1]:3000/'],
  [' "https://shop.example/a" ', 'https://shop.example/a'],
  ['/cart', 'https://shop.example/cart'],
  ['?page=3', 'https://shop.example/list/3?page=3'],
  ['//cdn.example/x', 'https://cdn.example/x'],
  ['file:///tmp/a.html', 'file:///tmp/a.html'],
  ['about:blank', 'about:blank'],
  ['JavaScript:alert(1)', undefined],
  ['tel:123', undefined],
  ['chrome://settings', undefined],
  ['the second page', undefined],
  ['', undefined],
  [undefined, undefined],
])('%o opens %s', (text, url) => {
  const address = readAddress(text, PAGE);
  expect(address.url).toBe(url);
  // A result has either a URL or a refusal.
  expect(address.refusal !== undefined).toBe(url === undefined);
});
