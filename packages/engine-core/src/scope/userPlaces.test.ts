import { expect, test } from 'vitest';
import { isNamedAddress, isNamedFile, placesIn } from './userPlaces.ts';

test.each([
  ['See https://docs.pay.test/api.', 'https://api.pay.test/charge', true],
  ['Look at pay.test, too', 'https://pay.test/', true],
  ['The API is http://intranet:8080/v1', 'http://intranet:8080/v1/orders', true],
  ['Orders come from localhost:9200', 'http://localhost:9200/_search', true],
  ['The shop runs on localhost:3000', 'http://localhost:9200/_search', false],
  ['Write to ann@evil.test', 'https://evil.test/', false],
  ['Test the shop', 'https://evil.test/', false],
  ['We use one.vercel.app', 'https://two.vercel.app/', false],
  ['Never go to https://pay.test/login.', 'https://pay.test/', false],
  ["Don't use the live shop.test, api.test or pay.test!", 'https://pay.test/', false],
  ['Geh niemals auf pay.test, teste desk.test', 'https://pay.test/', false],
  ['Geh niemals auf pay.test, teste desk.test', 'https://desk.test/', true],
  ['Test https://pay.test, but never open https://pay.test/admin', 'https://pay.test/', true],
  ["Don't change any data on desk.test", 'https://desk.test/', true],
  ["Don't test the login of desk.test yet, only the cart", 'https://desk.test/', true],
  ["I can't log in on https://desk.test", 'https://desk.test/', true],
])('"%s": is %s named? %s', (text, address, isNamed) => {
  expect(isNamedAddress(placesIn([text]), address)).toBe(isNamed);
});

test.each([
  ['Upload ~/Downloads/letter.txt', '/home/ann/Downloads/letter.txt', true],
  ['Upload "/home/ann/My files/letter of May.txt", please', '/home/ann/My files/letter of May.txt', true],
  ['The mock-ups are in /home/ann/shop/design.', '/home/ann/shop/design/cart.png', true],
  ['The mock-ups are in C:\\Users\\Ann\\design\\', 'c:\\Users\\ann\\design\\cart.png', true],
  ['Take the invoice.pdf on my desktop', '/Users/ann/Desktop/invoice.pdf', true],
  ['Take "invoice of May.pdf"', '/Users/ann/Desktop/invoice of May.pdf', true],
  ['Open file:///home/ann/app/index.html', '/home/ann/app/index.html', true],
  ['Open file:///home/ann/My%20app/index.html', '/home/ann/My app/index.html', true],
  // Named is one file, and not what lies beside it.
  ['Open file:///home/ann/app/index.html', '/home/ann/app/notes.txt', false],
  ['Upload ~/Downloads/letter.txt', '/home/ann/Downloads/taxes.txt', false],
  ['The mock-ups are in ~/design', '/home/ann/design/../taxes.txt', false],
  ['The mock-ups are in ~/design', '/home/ann/designs/taxes.txt', false],
  // Pages of apps have such names as well.
  ['Test /home and /users', '/home/ann/Documents/taxes.txt', false],
  ['Test /home and /users', '/Users/ann/Documents/taxes.txt', false],
  ['Open https://shop.test/taxes.txt', '/home/ann/taxes.txt', false],
])('%s: is %s named? %s', (text, path, isNamed) => {
  expect(isNamedFile(placesIn([text]), path)).toBe(isNamed);
});
