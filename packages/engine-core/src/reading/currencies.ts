// The marks that say what an amount is in. Many stand for several currencies: "$50" may be US or Canadian dollars, but
// never euros.

/** Marks as they are written, and the ISO codes that they may stand for. */
const TABLE: readonly [marks: string, codes: string][] = [
  ['€ Euro euro Euros euros eur', 'EUR'],
  ['£', 'GBP'],
  ['₹', 'INR'],
  ['₩', 'KRW'],
  ['₺', 'TRY'],
  ['₽', 'RUB'],
  ['₫', 'VND'],
  ['₴', 'UAH'],
  ['₪', 'ILS'],
  ['₱', 'PHP'],
  ['฿', 'THB'],
  ['₦', 'NGN'],
  ['zł', 'PLN'],
  ['Kč', 'CZK'],
  ['Ft', 'HUF'],
  ['Fr.', 'CHF'],
  ['R$', 'BRL'],
  ['US$', 'USD'],
  ['CA$ C$', 'CAD'],
  ['A$ AU$', 'AUD'],
  ['NZ$', 'NZD'],
  ['HK$', 'HKD'],
  ['S$', 'SGD'],
  ['MX$', 'MXN'],
  ['$ dollars', 'USD CAD AUD NZD HKD SGD TWD MXN ARS CLP COP UYU'],
  ['¥ ￥ 円 元', 'JPY CNY'],
  ['kr kr.', 'SEK NOK DKK ISK'],
  ['Rs Rs.', 'INR PKR LKR NPR'],
  // A share is no amount of money: "50 %" must not pass for €50.
  ['%', '%'],
];
const MARKS: ReadonlyMap<string, string> = new Map(
  TABLE.flatMap(([marks, codes]) => marks.split(' ').map(mark => [mark, codes] as const)),
);

/** More often words than Albanian, Tongan, Cuban or Peruvian money: "TOP 10", "ALL 50 results". */
const WORDS: ReadonlySet<string> = new Set(['ALL', 'TOP', 'CUP', 'PEN']);
const CODES: ReadonlySet<string> = new Set(
  Intl.supportedValuesOf('currency').filter(code => !WORDS.has(code)),
);

const KNOWN_MARKS = [...MARKS.keys()]
  .sort((a, b) => b.length - a.length)
  .map(mark => mark.replace(/[$.]/g, '\\$&'))
  .join('|');
/** For patterns. Any word of three capitals may be a code; `currencyOf` knows. No mark is a part of a longer word. */
export const CURRENCY_MARK = `(?<!\\p{L})(?:${KNOWN_MARKS}|[A-Z]{3})(?!\\p{L})`;

/** An ISO code, or the mark itself when it has several meanings. */
export function currencyOf(mark: string | undefined): string | undefined {
  if (mark === undefined) return undefined;
  const codes = MARKS.get(mark);
  if (codes) return codes.includes(' ') ? mark : codes;
  return CODES.has(mark) ? mark : undefined;
}

/** One may be missing: a table names its currency in the header alone. */
export function currenciesAgree(one: string | undefined, other: string | undefined): boolean {
  if (one === undefined || other === undefined || one === other) return true;
  const others = meaningsOf(other);
  return meaningsOf(one).some(code => others.includes(code));
}

const meaningsOf = (currency: string): string[] => (MARKS.get(currency) ?? currency).split(' ');

// ---- The one currency of a text

/** What plans call the currencies that a check can be about. */
const NAMES: Readonly<Record<string, string>> = {
  USD: 'us dollar,u.s. dollar',
  EUR: 'euro,euros',
  GBP: 'pound sterling,sterling',
  JPY: 'yen,japanese yen',
  CHF: 'swiss franc',
  CAD: 'canadian dollar',
  AUD: 'australian dollar',
  CNY: 'yuan,renminbi',
  SEK: 'swedish krona',
  NOK: 'norwegian krone',
  DKK: 'danish krone',
  PLN: 'zloty,złoty',
  INR: 'rupee,indian rupee',
  BRL: 'real,brazilian real',
  ZAR: 'rand,south african rand',
  KRW: 'won,south korean won',
  MXN: 'mexican peso',
  TRY: 'turkish lira,lira',
  NZD: 'new zealand dollar',
  RUB: 'ruble,rouble',
};

/** By all that a currency is called, in lower case. */
const CODE_OF = new Map(
  Object.entries(NAMES).flatMap(([code, names]) =>
    [code.toLowerCase(), ...names.split(',')].map(name => [name, code] as const),
  ),
);
for (const [mark, code] of MARKS) if (code in NAMES) CODE_OF.set(mark.toLowerCase(), code);

/** The code of a value that is a currency as a whole. */
export const canonicalizeCurrencyExpected = (expected: string): string | null =>
  CODE_OF.get(expected.trim().toLowerCase()) ?? null;

const ANY_MARK = new RegExp(CURRENCY_MARK, 'gu');
/** Not "TRY AGAIN" */
const AMOUNT_IN_TRY = /\d\s?TRY(?!\p{L})|(?<!\p{L})TRY\s?\d/u;

/** Where a text names currencies, as their codes or as marks that have several meanings. */
export const currenciesIn = (text: string): { currency: string; start: number; end: number }[] =>
  [...text.matchAll(ANY_MARK)].flatMap(({ 0: mark, index: start }) => {
    const currency = currencyOf(mark);
    if (!currency || currency === '%' || (currency === 'TRY' && !AMOUNT_IN_TRY.test(text))) return [];
    return [{ currency, start, end: start + mark.length }];
  });

/** Nothing for a text with several currencies. */
export function citedCurrency(text: string): string | null {
  const found = currenciesIn(text).map(({ currency }) => currency);
  const exact = found.find(currency => CODES.has(currency)) ?? found[0];
  return exact && found.every(currency => currency === exact || isVague(currency, exact)) ? exact : null;
}

/** "$50 CAD" */
const isVague = (mark: string, code: string): boolean => !CODES.has(mark) && currenciesAgree(mark, code);
