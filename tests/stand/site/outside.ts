/*
 * Answers the second origin's requests with a sign-in that hands a visitor over to the shop, and a
 * form that swaps a card number for a token. Wrong input brings either form back with a message.
 * On success each stores its result in the shared site state under a fresh UUID, and that UUID is
 * what the browser carries on, in the return address or in the page.
 */
import { randomUUID } from 'node:crypto';
import { type Filled, inputField, wrong } from './fields.ts';
import { html } from './html.ts';
import { page } from './layout.ts';
import { type Reply, type Routes, redirect, textOf, type Visit } from './router.ts';

/** The one person whom the outside sign-in knows. */
export const KEYRING_PERSON = {
  name: 'Grace Hollis',
  email: 'grace@keyring.example',
  password: 'early-compiler-9',
};

/** What the second origin serves: a sign-in page, and a payment frame for the shop's pages. */
export const outsideRoutes: Routes = {
  'GET /': visit =>
    page(visit, {
      title: 'Keyring',
      look: 'outside',
      body: html`<h1>Keyring</h1><p>One key for many doors.</p>`,
    }),
  'GET /login': visit => showLogin(visit, {}),
  'POST /login': login,
  'GET /card': visit => showCard(visit, {}),
  'POST /card': saveCard,
};

/** The shop's return address; anything else would let a stranger collect the visitor's code. */
function returnAddress({ url, site }: Visit): URL | undefined {
  // URL.parse gives null instead of throwing, so a missing or malformed return_to ends as
  // undefined, just as a foreign origin does. Scheme, host and port must all match; path and query
  // are free.
  const address = URL.parse(url.searchParams.get('return_to') ?? '');
  return address?.origin === site.shopOrigin ? address : undefined;
}

function showLogin(visit: Visit, filled: Filled): Reply {
  if (!returnAddress(visit)) return redirect('/');
  const body = html`<h1>Keyring</h1>
<form class="panel" method="post" novalidate>
  <p>Sign in to continue to <strong>Brindlewick</strong>.</p>
  ${wrong(filled) && html`<p class="problem" role="alert">We do not know this pair of e-mail and password.</p>`}
  ${inputField({ name: 'email', label: 'E-mail', type: 'email', autocomplete: 'username' }, { values: filled.values })}
  ${inputField({ name: 'password', label: 'Password', type: 'password', autocomplete: 'current-password' }, {})}
  <button>Continue</button>
</form>`;
  return page(visit, { title: 'Sign in to Keyring', look: 'outside', body });
}

function login(visit: Visit): Reply {
  const { form, site, url } = visit;
  // Only the rest goes into the grant, so the password stays out of the site state.
  const { password, ...person } = KEYRING_PERSON;
  const address = returnAddress(visit);
  if (!address) return redirect('/');
  // Upper case is forgiven in the e-mail only; the password must match exactly, apart from blanks
  // at its ends, which textOf trims.
  if (textOf(form, 'email').toLowerCase() !== person.email || textOf(form, 'password') !== password) {
    return showLogin(visit, { values: form, errors: { password: 'wrong' } });
  }
  const code = randomUUID();
  site.grants.set(code, person);
  // Setting replaces a code or state that return_to already holds, so the shop finds one of each.
  address.searchParams.set('code', code);
  address.searchParams.set('state', url.searchParams.get('state') ?? '');
  return redirect(address.href);
}

function showCard(visit: Visit, filled: Filled): Reply {
  const body = html`<form method="post" novalidate>
  ${inputField({ name: 'card', label: 'Card number', inputmode: 'numeric', autocomplete: 'cc-number' }, filled)}
  <button>Save card</button>
</form>`;
  return page(visit, { title: 'Card', look: 'outside', body });
}

/** The shop never sees the number in its page, only a token for it. */
function saveCard(visit: Visit): Reply {
  // "1234 5678 9012 3456" passes as 16 digits; dashes, letters or a fifteenth digit as the last
  // bring the form back.
  const number = textOf(visit.form, 'card').replaceAll(' ', '');
  if (!/^\d{16}$/.test(number)) {
    return showCard(visit, { values: visit.form, errors: { card: 'A card number has 16 digits.' } });
  }
  const token = randomUUID();
  visit.site.cards.set(token, number);
  const body = html`<p data-card-token="${token}" data-for="${visit.site.shopOrigin}">Card ending in ${number.slice(-4)} is saved.</p>`;
  return page(visit, { title: 'Card', look: 'outside', body });
}
