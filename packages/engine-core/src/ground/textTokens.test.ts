import { expect, test } from 'vitest';
import { resolveTokens } from './textTokens.ts';

test.each([
  [0, 'a'],
  [25, 'z'],
  [26, 'ba'],
  [676, 'baa'],
  [-5, 'a'],
])('the timestamp %i in letters is %s', (timestamp, letters) => {
  expect(resolveTokens('{{unique}}', timestamp)).toBe(letters);
});

test('every exact token is replaced, anything else in braces stays', () => {
  const text = 'u{{unique}}.{{timestamp}}@x.io {{unique}} {{ unique }} {{Timestamp}}';
  const resolved = resolveTokens(text, 1_790_000_000);
  expect(resolved).toMatch(/^u([a-z]{7})\.1790000000@x\.io \1 \{\{ unique \}\} \{\{Timestamp\}\}$/);
});
