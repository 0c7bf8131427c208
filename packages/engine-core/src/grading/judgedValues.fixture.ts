// What pages show and agents observe, against the words of a check or the value that it pins.
import type { JudgedClaim } from './judgedClaims.fixture.ts';

/** The check names a value only on its way to what it wants, or means another one than what was observed. */
const MENTIONED: [check: string, observed: string][] = [
  ['Adding 3 items updates the total', '€80.00'],
  ['When the cart has 3 items, the total is shown', '€80.00'],
  ['The cart contains 2 lamps', '€98.00'],
  ['The page lists 2 warehouses', 'Berlin, 12 items in stock'],
  ['The iPhone 15 is in the cart', '$799.00'],
  ['A 4-digit PIN is shown', '7316'],
  ['The code has 6 digits', '4829'],
  ['The 30 day trial banner is visible', '14 days left'],
  ['Page 2 of the results is displayed', 'Showing 21-40 of 133'],
  ['The list shows 10 products', 'Showing 1-10 of 45 products'],
  ['Express shipping adds 10 EUR to the total', '€64.00'],
  ['Plan A costs 10 EUR less than plan B', '€19'],
  ['Se muestran como máximo 10 resultados', '8 resultados'],
  ['After switching from EUR the prices are converted', '$43.10'],
  ['A country other than Germany is selected', 'France'],
  ['Bank Austria is offered as payment', 'Germany'],
  ['The list shows 1 result', 'iPhone 15'],
  ['The cart contains 1 item', 'Blue shirt, size 42'],
  ['The folder contains 4 files', '12 MB'],
  ['The score is 0 at the beginning', 'Level 1'],
];

const CONTRADICTED: [check: string, observed: string][] = [
  ['The page shows a total of 42', '24'],
  ['La factura muestra un total de 100 €', '110 €'],
  ['The cart contains 1 item', '2 items'],
  ['12 results are listed', '11 results'],
  ['The cart contains 1 item', 'The badge shows 2'],
];

const SHOWN: [value: string, text: string][] = [
  ['C++', 'C++ (selected)'],
  ['test@shop.io', 'We sent a mail to test@shop.io.'],
  ['report.pdf', 'report.pdf (12 KB)'],
  ['not verified', 'Email not verified yet'],
  ['4.5', '4.5/5'],
  ['5', 'Invoice no 5'],
];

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

const observing =
  (isTrue: boolean) =>
  ([check, observed]: [string, string]): JudgedClaim => ({ check, observed, isTrue });
const showing =
  (isTrue: boolean) =>
  ([pin, text]: [string, string]): JudgedClaim => ({
    check: `It says "${pin}"`,
    pin,
    page: `- text: ${text}`,
    observed: text,
    isTrue,
  });

export const OBSERVATIONS = [...MENTIONED.map(observing(true)), ...CONTRADICTED.map(observing(false))];
export const TEXTS = [...SHOWN.map(showing(true)), ...NOT_SHOWN.map(showing(false))];
