/*
 * Sentences as people type them go through addressesIn and portsIn, and the whole returned array
 * is compared, so scheme, order and duplicates all count. Rows with an empty array matter as much
 * as the others: they hold file names, mail addresses, versions and times that look like
 * addresses.
 */
import { expect, test } from 'vitest';
import { addressesIn, portsIn } from './addressesInText.ts';

test.each([
  ['Test the shop on localhost:3000', ['http://localhost:3000']],
  ['Test staging.shop.test, please', ['https://staging.shop.test']],
  [
    'On staging.shop.test: the cart. On localhost:3000: the search',
    ['https://staging.shop.test', 'http://localhost:3000'],
  ],
  ['http://devbox:3000/', ['http://devbox:3000/']],
  ['Läuft devbox:3000/cart noch?', ['http://devbox:3000/cart']],
  ['Teste bitte shop.berlin, aber bestelle nichts.', ['https://shop.berlin']],
  ['http//127.0.0.1:4122 or htps:/shop.test/a?', ['http://127.0.0.1:4122', 'https://shop.test/a']],
  ['It says HTTP/1.1 500 there', []],
  ['192.168.1.20:8080/admin', ['http://192.168.1.20:8080/admin']],
  ['Prueba http://192.168.0.7:3000/tienda.', ['http://192.168.0.7:3000/tienda']],
  ['auf erp.corp:8443 (intern)', ['https://erp.corp:8443']],
  [
    'Compare localhost:3000 with https://staging.shop.test/a',
    ['https://staging.shop.test/a', 'http://localhost:3000'],
  ],
  ['在localhost:3000测试购物车', ['http://localhost:3000']],
  ['Проверь пример.рф', ['https://пример.рф']],
  ['Upload invoice.pdf and README.md to the Next.js app, version 2.3.1', []],
  ['The newsletter form accepts ada.l@firm.de', []],
  ['Look at the cart.Then pay, e.g. by card at 10:30: it costs 3:20', []],
])('"%s" names %j', (text, addresses) => {
  expect(addressesIn(text)).toEqual(addresses);
});

test.each([
  ['My app is on port 5173', ['http://localhost:5173']],
  ['Falscher Port! Es ist 4811', ['http://localhost:4811']],
  ['Test it on :3000', ['http://localhost:3000']],
  ['localhost 3000', ['http://localhost:3000']],
  ['It costs 3000, ratio 4:3000', []],
])('"%s" names the ports %j', (text, addresses) => {
  // Without a second argument there is no app host, so each port lands on localhost. "4:3000"
  // yields nothing because a bare colon must follow a space or the start of a line.
  expect(portsIn(text)).toEqual(addresses);
});
