// What pages show, against the value that a check pins.
import type { JudgedClaim } from './judgedClaims.fixture.ts';

/**
 * The value counts as shown although more text surrounds it: "4.5/5" still states 4.5. In "not
 * verified" the negator belongs to the value itself, and the "no" in "Invoice no 5" stands before
 * a number and denies nothing.
 */
const SHOWN: [value: string, text: string][] = [
  ['C++', 'C++ (selected)'],
  ['test@shop.io', 'We sent a mail to test@shop.io.'],
  ['report.pdf', 'report.pdf (12 KB)'],
  ['not verified', 'Email not verified yet'],
  ['4.5', '4.5/5'],
  ['5', 'Invoice no 5'],
];

/**
 * Near misses: the words are there but negated, the value is only a piece of a longer token, as
 * "test" in "test_user", or a sign, unit or ending differs, as "+5" against "-5".
 */
const NOT_SHOWN: [value: string, text: string][] = [
  ['In stock', 'Not in stock'],
  ['Free', 'No longer free'],
  ['Admin', 'Not an admin'],
  ['Confirmed', 'Your order has not been confirmed'],
  ['Visa', 'We do not accept Visa'],
  ['verfügbar', 'Leider nicht mehr verfügbar'],
  ['Disponible', 'Non disponible'],
  ['Delivery possible', 'Delivery not possible'],
  ['10:00 AM', '10:00 PM'],
  ['C++', 'C#'],
  ['A', 'A-'],
  ['test', 'test_user'],
  ['Approved', 'Pre-approved'],
  ['Plan B', 'Plan A'],
  ['5 GB', '5 MB'],
  ['+5', '-5'],
  ['https://shop.test/a', 'https://shop.test/b'],
  ['report.pdf', 'old-report.pdf'],
  ['anna@example.com', 'maria.anna@example.com'],
  ['test@shop.io', 'We sent a mail to qa+test@shop.io'],
];

/**
 * The same text is given as the page and as the observed value, so a claim can be judged from
 * either one.
 */
const showing =
  (isTrue: boolean) =>
  ([pin, text]: [string, string]): JudgedClaim => ({
    check: `It says "${pin}"`,
    pin,
    page: `- text: ${text}`,
    observed: text,
    isTrue,
  });

export const TEXTS = [...SHOWN.map(showing(true)), ...NOT_SHOWN.map(showing(false))];
