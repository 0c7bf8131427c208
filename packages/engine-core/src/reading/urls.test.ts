/*
 * Checks which addresses extractUrlLiterals finds in a sentence, and in which spelling.
 */
import { expect, test } from 'vitest';
import { extractUrlLiterals } from './urls.ts';

test.each([
  ['At https://shop.test/a/ or https://www.shop.test/a.', ['https://shop.test/a/']],
  ['See (http://shop.test:80/a?b=1#c), <HTTPS://SHOP.TEST/a?b=1>', ['http://shop.test:80/a?b=1#c']],
  ['localhost, localhost:3000 and localhost/admin!', ['localhost:3000', 'localhost/admin']],
  ['https://shop.test/a and https://shop.test/b', ['https://shop.test/a', 'https://shop.test/b']],
])('%s', (text, literals) => {
  expect(extractUrlLiterals(text)).toEqual(literals);
});
