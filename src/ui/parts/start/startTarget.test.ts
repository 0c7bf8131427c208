import { expect, test } from 'vitest';
import { projectNameFromUrl, uniqueProjectName } from './projectName.ts';
import { parseTargetUrl, readTargetUrl } from './targetUrl.ts';

test.each([
  ['example.com', 'public', 'https://example.com'],
  ['“shop.example.com”', 'public', 'https://shop.example.com'],
  [' HTTP://Example.com/login ', 'public', 'HTTP://Example.com/login'],
  ['shop.acme.co.uk', 'public', 'https://shop.acme.co.uk'],
  ['203.0.113.5', 'public', 'https://203.0.113.5'],
  ['172.32.0.5', 'public', 'https://172.32.0.5'],
  ['[2001:db8::1]', 'public', 'https://[2001:db8::1]'],
  ['пример.рф', 'public', 'https://пример.рф'],
  ['shop.berlin', 'public', 'https://shop.berlin'],
  ['erp.corp', 'localOrPrivate', 'http://erp.corp'],
  ['portal.intra:8443', 'localOrPrivate', 'http://portal.intra:8443'],
  ['shop.firma:8080', 'localOrPrivate', 'http://shop.firma:8080'],
  ['localhost:3000/cart', 'localOrPrivate', 'http://localhost:3000/cart'],
  ['https://localhost', 'localOrPrivate', 'https://localhost'],
  ['192.168.1.20', 'localOrPrivate', 'http://192.168.1.20'],
  ['172.20.0.5:8080', 'localOrPrivate', 'http://172.20.0.5:8080'],
  ['[::1]:5173', 'localOrPrivate', 'http://[::1]:5173'],
  ['[fd12:3456::1]', 'localOrPrivate', 'http://[fd12:3456::1]'],
  ['host.docker.internal', 'localOrPrivate', 'http://host.docker.internal'],
  ['printer.local', 'localOrPrivate', 'http://printer.local'],
  ['shop.test', 'localOrPrivate', 'http://shop.test'],
  ['intranet:8080', 'localOrPrivate', 'http://intranet:8080'],
])('"%s" is a %s address', (text, kind, url) => {
  expect(parseTargetUrl(text)).toMatchObject({ kind, url });
});

test.each([
  ['   ', 'Type the address'],
  ['my shop.com', 'no spaces'],
  ['http://', 'not a web address'],
  ['javascript:alert(1)', 'not a web address'],
  ['intranet', 'check the spelling'],
  ['example.con', 'check the spelling'],
  ['example.com.', 'check the spelling'],
  ['ftp://example.com', 'not a web address'],
  [`${'x'.repeat(64)}.com`, 'check the spelling'],
  ['ada@example.com', 'e-mail address'],
])('"%s" is refused with a reason', (text, reason) => {
  expect(parseTargetUrl(text)).toEqual({ refusal: expect.stringContaining(reason) });
});

test('whoever sets up a project in detail may name any host', () => {
  expect(readTargetUrl('erp.firma/login')).toMatchObject({ url: 'http://erp.firma/login' });
  expect(readTargetUrl('intranet')).toMatchObject({ url: 'http://intranet' });
});

test.each([
  ['https://app.acme.com', 'acme'],
  ['https://shop.acme.co.uk/x', 'acme'],
  ['https://co.uk', 'co'],
  ['https://müller.de', 'müller'],
  ['https://shop.xn--mller-kva.de', 'müller'],
  ['http://127.0.0.1:3000', 'localhost'],
  ['http://[::1]', 'localhost'],
  ['http://192.168.0.5:3000', '192.168.0.5'],
  ['http://intranet:8080', 'intranet'],
  ['no address', 'project'],
])('a project for %s is called %s', (url, name) => {
  expect(projectNameFromUrl(url)).toBe(name);
});

test.each([
  ['https://admin:s%40fe@shop.test/cart?for=a@b', 'https://shop.test/cart?for=a@b', 's@fe'],
  ['admin:100%@shop.test:8080', 'http://shop.test:8080', '100%'],
])('the sign-in of %s is no part of the address', (text, url, password) => {
  const { origin } = new URL(url);
  expect(parseTargetUrl(text)).toMatchObject({ url, signIn: { origin, username: 'admin', password } });
});

test('a taken name gets the first free number, whatever the capitals', () => {
  const projects = [{ name: 'Example' }, { name: 'EXAMPLE-2' }];
  expect(uniqueProjectName('example', projects)).toBe('example-3');
  expect(uniqueProjectName('Other', projects)).toBe('Other');
});
