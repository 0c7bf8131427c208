/*
 * Checks that `readLongText` shows a model only a little of a long text and still finds every
 * account in it. A regular expression plays the model: it sees the excerpts alone, and
 * `withOthers` then carries what it found over to the entries that were left out. The lists come
 * in many formats, and some hold mixed or unusual entries that must not be treated like the rest.
 */
import { expect, test } from 'vitest';
import { testHostileTexts } from '../reading/hostileText.fixture.ts';
import { readLongText } from './longTexts.ts';

/**
 * The number ties a login to its password, u7 to Maple-7, so a neighbour's login shows at once.
 */
const ROWS = Array.from({ length: 200 }, (_, row) => row);
/** A model that understands what it reads. */
async function readAll(text: string) {
  const { excerpts, withOthers } = await readLongText(text);
  // `index` counts within the excerpt, and `startOf` turns it into a place in the whole text. Row
  // 1 is told as invalid only where the text says "refused".
  const told = excerpts.flatMap(({ text: part, startOf }) =>
    Array.from(part.matchAll(/Maple-(\d+)/g), ({ 0: secret, 1: row, index }) => ({
      ...{
        secret,
        start: startOf(index),
        login: `u${row}`,
        isValid: row !== '1' || !text.includes('refused'),
      },
    })),
  );
  return { read: excerpts.map(each => each.text).join(''), accounts: withOthers(told) };
}

test.each([
  ['rows', `Login;Kennwort;Ort\n${ROWS.map(row => `u${row};Maple-${row};Bonn`).join('\n')}`],
  [
    'passwords before their logins',
    `Accounts\n${ROWS.map(row => `Maple-${row}\t"u${row}"\tYork`).join('\n')}`,
  ],
  ['objects', JSON.stringify(ROWS.map(row => ({ id: row, name: `u${row}`, clave: `Maple-${row}` })))],
  [
    'objects by name',
    JSON.stringify(Object.fromEntries(ROWS.map(row => [`u${row}`, { pass: `Maple-${row}` }])), null, 2),
  ],
  [
    'lines of a log',
    ROWS.map(row => `12:00 INFO login of u${row}: sid=Maple-${row} in ${row} ms`).join('\n'),
  ],
  [
    'a database',
    `INSERT INTO users VALUES ${ROWS.map(row => `(${row}, 'u${row}', 'Maple-${row}')`).join(', ')};`,
  ],
  [
    'tags',
    `<users>${ROWS.map(row => `<user><name>u${row}</name><word>Maple-${row}</word></user>`).join('')}</users>`,
  ],
  ['paragraphs', ROWS.map(row => `User: u${row}\nPassword: Maple-${row}\n`).join('\n')],
  [
    'among sentences',
    `${'The till prints a receipt.\n\n'.repeat(300)}Logins\n${ROWS.map(row => `u${row}@shop.test:Maple-${row}`).join('\n')}`,
  ],
])('the first accounts of a list tell what all others are: %s', async (_kind, text) => {
  const { read, accounts } = await readAll(text);
  // Three entries of a build are enough to know it. In the last case the sentences alone take
  // 8,400 characters, so they have to be left out as well.
  expect(read.length).toBeLessThan(1000);
  // Cutting each secret out of the text by its `start` proves the place along with the word.
  expect(
    accounts.map(({ start, secret, login }) => [text.slice(start, start + secret.length), login]),
  ).toEqual(ROWS.map(row => [`Maple-${row}`, `u${row}`]));
});

test('a list of sign-ins to try tells nobody’s password', async () => {
  // Of the three rows that are read, row 1 is refused and rows 0 and 2 are welcome. Since these
  // differ, no validity may be carried over to the others.
  const rows = ROWS.map(row => `u${row},Maple-${row},${row % 2 ? 'refused' : 'welcome'}`);
  const { accounts } = await readAll(`user,password,expected\n${rows.join('\n')}`);
  expect(accounts).toHaveLength(ROWS.length);
  expect(accounts.slice(3).some(({ isValid }) => isValid)).toBe(false);
});

test.each([
  { name: 'Authorization', value: 'Bearer Maple-99' },
  { name: 'password', value: 'Maple-99' },
])('a secret is read, whatever stood in the same place before: $name', async secret => {
  // Entry 99 is built like the 99 before it and would be skipped by its shape. Its words speak of
  // a secret, which makes its cells another kind.
  const sent = ROWS.map(row => (row === 99 ? secret : { name: 'Accept', value: 'text' }));
  expect((await readAll(JSON.stringify(sent))).read).toContain('Maple-99');
});

testHostileTexts({ readLongText: text => readLongText(`password ${text}`) });
