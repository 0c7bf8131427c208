/*
 * Each row carries the stored secret in another encoding, as markup entities or as Base64, and
 * withoutStored must name the credential in its place while the start of the text stays.
 */
import { expect, test } from 'vitest';
import { withoutStored } from './typedSecrets.ts';

const secret = `Rain&"Sun'77`;
const ENTITIES: Record<string, string> = { '&': '&amp;', '"': '&quot;', "'": '&#39;' };
const escaped = (special: RegExp) => secret.replace(special, character => ENTITIES[character]!);

// The two logins put 15 and 17 bytes before the secret, so its Base64 text starts at different
// places in a group of three bytes.
test.each([
  ['the source of a page', `<b>${escaped(/&/g)}</b>`],
  ['a field whose app repeats there what it holds', `<input value="${escaped(/[&"]/g)}">`],
  ['a page that a server has written', `<input value="${escaped(/[&"']/g)}">`],
  ['the header of a basic sign-in', `Authorization: Basic ${btoa(`dana@shop.test:${secret}`)}`],
  ['the same with a longer login', `Authorization: Basic ${btoa(`dana.b@shop.test:${secret}`)}`],
  ['what an app keeps of a sign-in', `session=${btoa(`dana|${secret}|1`)}`],
])('a stored secret stays hidden in %s', (_where, text) => {
  const told = withoutStored(text, [{ name: 'buyer', secret }]);
  expect(told).toContain('project credential buyer');
  expect(told.slice(0, 3)).toBe(text.slice(0, 3));
});
