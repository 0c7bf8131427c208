/*
 * Takes a visitor from a filled cart to a placed order. The form is drawn from the cart and, after
 * a failed attempt, from the errors and values of that attempt. Placing the order checks the
 * fields, opens an account if a password was given, stores the order with the site, empties the
 * cart and redirects to the order's page. That page opens only for the visitor who ordered or for
 * the account that the order belongs to. Amounts are in cents throughout.
 */
import { openSession } from './account.ts';
import { cartOf } from './cart.ts';
import {
  areaField,
  editableField,
  type Filled,
  field,
  inputField,
  isEmail,
  NO_EMAIL,
  selectField,
  suggestField,
  tick,
  wrong,
} from './fields.ts';
import { html } from './html.ts';
import { page } from './layout.ts';
import { money } from './products.ts';
import { json, type Reply, type Routes, redirect, textOf, type Visit } from './router.ts';
import type { Order } from './state.ts';

export const checkoutRoutes: Routes = {
  'GET /checkout': visit => showCheckout(visit, {}),
  'POST /checkout': placeOrder,
  'GET /orders/:number': showOrder,
  'GET /api/cities': ({ url }) => {
    // Trimmed and in lower case, so " BE" finds Bergen, Berlin and Bern.
    const start = (url.searchParams.get('q') ?? '').trim().toLowerCase();
    // An empty query matches nothing instead of everything. "b" fits nine cities, of which the
    // first six are sent.
    return json(CITIES.filter(city => start && city.toLowerCase().startsWith(start)).slice(0, 6));
  },
};

/**
 * Serves both the suggestions and the check in findProblems, so a city can be ordered to exactly
 * when it can be suggested.
 */
export const CITIES =
  'Aarhus Antwerp Basel Bergen Berlin Bern Bilbao Bologna Bordeaux Bremen Bruges Cork Dresden Dublin Edinburgh Galway Genoa Ghent Graz Hamburg Helsinki Leipzig Lille Lisbon Ljubljana Lyon Malmö Milan Munich Nantes Oslo Porto Prague Riga Rotterdam Seville Tallinn Turin Turku Utrecht Valencia Vienna Vilnius Zürich'.split(
    ' ',
  );

const COUNTRIES = [
  'Austria',
  'Belgium',
  'Czechia',
  'Denmark',
  'Estonia',
  'Finland',
  'France',
  'Germany',
  'Ireland',
  'Italy',
  'Latvia',
  'Lithuania',
  'Netherlands',
  'Norway',
  'Portugal',
  'Slovenia',
  'Spain',
  'Sweden',
  'Switzerland',
  'United Kingdom',
];

const EXTRAS = ['Tissue paper', 'Dried flowers', 'Wooden tag', 'Wax seal'];

/**
 * Prices in cents. They go into the form as data-cents for the sums in the browser, while
 * placeOrder looks them up here again. The first entry is preselected and also stands in for an
 * unknown value.
 */
const DELIVERY = [
  { value: 'post', label: 'Post', price: 490 },
  { value: 'courier', label: 'Bicycle courier', price: 750 },
  { value: 'pickup', label: 'I fetch it from the workshop', price: 0 },
];

/**
 * In whole euros: the end of the slider, and the limit that placeOrder applies again.
 */
const MOST_DONATED = 10;

function tomorrow(): string {
  const day = new Date();
  // setDate carries over the end of a month, so January 31 leads to February 1.
  day.setDate(day.getDate() + 1);
  // The Swedish way to write a date is the one that date fields use.
  return day.toLocaleDateString('sv-SE');
}

/**
 * Draws the form, empty at first or with the errors and values of a failed attempt. With nothing
 * in the cart there is nothing to order, and the visitor is sent back to it.
 */
function showCheckout(visit: Visit, filled: Filled): Reply {
  const { visitor, account } = visit;
  const { lines, goods, discount, total } = cartOf(visitor);
  if (!lines.length) return redirect('/cart');
  // data-adds-up carries the goods less the discount. The script in shop.js adds delivery and
  // donation to it and fills their cells, which leave the server empty; until then the total shows
  // the goods alone.
  const body = html`<h1>Checkout</h1>
<form class="columns" method="post" enctype="multipart/form-data" novalidate data-adds-up="${total}">
<div>
  ${wrong(filled) && html`<p class="problem" role="alert">Nearly there. Please look at the marked fields.</p>`}
  <fieldset class="panel"><legend>Who are you?</legend>
    ${inputField({ name: 'name', label: 'Full name', value: account?.name, autocomplete: 'name' }, filled)}
    <div class="pair">
      ${inputField({ name: 'email', label: 'E-mail', type: 'email', value: account?.email, autocomplete: 'email' }, filled)}
      ${inputField({ name: 'phone', label: 'Phone', type: 'tel', autocomplete: 'tel', hint: 'For the courier' }, filled)}
    </div>
  </fieldset>
  <fieldset class="panel"><legend>Where does it go?</legend>
    <div class="pair">
      ${inputField({ name: 'street', label: 'Street and number', autocomplete: 'street-address' }, filled)}
      ${inputField({ name: 'floor', label: 'Floor', type: 'number', min: 0, max: 60, value: 0 }, filled)}
    </div>
    <div class="pair">
      ${suggestField({ name: 'city', label: 'City', source: '/api/cities', hint: 'Type and choose from the list' }, filled)}
      ${selectField({ name: 'country', label: 'Country', choices: [['', 'Choose…'], ...COUNTRIES.map(name => [name, name] as const)] }, filled)}
    </div>
    ${DELIVERY.map(({ value, label, price }) =>
      tick(
        {
          type: 'radio',
          name: 'delivery',
          value,
          checked: value === 'post',
          'data-cents': price,
          label: html`${label} <small>${price ? money(price) : 'free'}</small>`,
        },
        filled,
      ),
    )}
    <div class="pair">
      ${inputField({ name: 'date', label: 'Delivery day', type: 'date', min: tomorrow() }, filled)}
      ${inputField({ name: 'time', label: 'Not before', type: 'time', value: '09:00' }, filled)}
    </div>
    ${areaField({ name: 'note', label: 'Note for the driver', rows: 2 }, filled)}
  </fieldset>
  <fieldset class="panel"><legend>Is it a gift?</legend>
    ${tick({ name: 'wrap', label: 'Wrap it, please' }, filled)}
    <div class="pair">
      ${selectField({ name: 'extras', label: 'Extras', multiple: true, choices: EXTRAS.map(name => [name, name] as const), hint: 'Choose as many as you like' }, filled)}
      ${inputField({ name: 'ribbon', label: 'Ribbon', type: 'color', value: '#c8553d' }, filled)}
    </div>
    ${editableField({ name: 'card', label: 'Text for the card' }, filled)}
    ${field(
      {
        name: 'picture',
        label: 'Picture for the card',
        hint: visitor.cardPicture ? `We have ${visitor.cardPicture}.` : 'PNG or JPEG',
      },
      filled,
      html`<input type="file" id="picture" name="picture" accept="image/png,image/jpeg">`,
    )}
  </fieldset>
  <fieldset class="panel"><legend>Last things</legend>
    ${!account && inputField({ name: 'password', label: 'Password, if you want an account', type: 'password', autocomplete: 'new-password', hint: 'Optional, at least 8 characters' }, filled)}
    ${inputField({ name: 'donation', label: 'Plant trees with us (€0 to €10)', type: 'range', min: 0, max: MOST_DONATED, value: 0, 'data-cents': 100 }, filled)}
    ${tick({ name: 'news', label: 'Send me a letter twice a year' }, filled)}
    ${tick({ name: 'terms', label: html`I agree to the <a href="/delivery" target="_blank">delivery terms</a>` }, filled)}
    ${filled.errors?.terms && html`<small class="error">${filled.errors.terms}</small>`}
  </fieldset>
</div>
<aside class="summary">
  <h2>Your order</h2>
  <dl>
    ${lines.map(({ product, quantity, sum }) => html`<dt>${quantity} × ${product.name}</dt><dd>${money(sum)}</dd>`)}
    ${discount > 0 && html`<dt>Voucher ${visitor.voucher}</dt><dd>−${money(discount)}</dd>`}
    <dt>Delivery</dt><dd data-sum-of="delivery"></dd>
    <dt>Trees</dt><dd data-sum-of="donation"></dd>
    <dt class="total">Total</dt><dd class="total" data-sum-of="all">${money(goods - discount)}</dd>
  </dl>
  <button>Place order</button>
  <small>You pay by invoice, after the parcel has arrived.</small>
</aside>
</form>`;
  return page(visit, { title: 'Checkout', body });
}

/**
 * Returns one message per faulty field, keyed by the field's name so that the form can put it in
 * the right place. An empty object means that all is well. The form is marked novalidate, so these
 * checks cannot be left to the browser.
 */
function findProblems(form: FormData): Record<string, string> {
  const errors: Record<string, string> = {};
  const date = textOf(form, 'date');
  const password = textOf(form, 'password');
  if (!textOf(form, 'name')) errors.name = 'Tell us your name.';
  if (!isEmail(textOf(form, 'email'))) errors.email = NO_EMAIL;
  // A plus or a digit, then at least five digits, spaces, brackets, slashes or hyphens: "+49 30
  // 12345" passes, "12345" is too short.
  if (!/^[+\d][\d ()/-]{5,}$/.test(textOf(form, 'phone')))
    errors.phone = 'We need a number for questions on the way.';
  if (!textOf(form, 'street')) errors.street = 'Where should we ring?';
  // The field takes free text, so the city must match an entry exactly, capitals included:
  // "berlin" is refused.
  if (!CITIES.includes(textOf(form, 'city'))) errors.city = 'Please choose a city from the list.';
  if (!COUNTRIES.includes(textOf(form, 'country'))) errors.country = 'Please choose a country.';
  // Dates written as year, month and day sort as text in the order of time. An empty date sorts
  // before all others, so it lands here too and gets its own message.
  if (date < tomorrow()) errors.date = date ? 'We need a day to pack.' : 'Please choose a day.';
  if (password && password.length < 8) errors.password = 'At least 8 characters.';
  // An unticked box is not sent at all, so its presence is the answer.
  if (!form.has('terms')) errors.terms = 'Please agree to the delivery terms.';
  return errors;
}

/**
 * Nothing is stored or cleared until all checks have passed, apart from the picture's name. The
 * order has to be complete before the cart and voucher are cleared, since its sums come from them.
 */
function placeOrder(visit: Visit): Reply {
  const { form, visitor, site, account } = visit;
  const cart = cartOf(visitor);
  const picture = form.get('picture');
  // Kept before the checks, because a file field cannot be filled in again: after a failed attempt
  // the form says which picture it has. Only the name is stored, and an empty choice leaves an
  // earlier one in place.
  if (picture instanceof File && picture.size > 0) visitor.cardPicture = picture.name;
  const errors = findProblems(form);
  const email = textOf(form, 'email').toLowerCase();
  // Someone who is signed in needs no new account, so a password sent along is ignored.
  const password = account ? '' : textOf(form, 'password');
  // Accounts are keyed by the address in lower case. The check applies only when an account is
  // wanted; a guest may order with an address that already has one.
  if (password && site.accounts.has(email)) errors.email = 'This address has an account. Sign in first.';
  if (!cart.lines.length || wrong({ errors })) return showCheckout(visit, { errors, values: form });

  // Without a password this stays an empty string, and the tests of newcomer below then skip the
  // account and the session.
  const newcomer = password && { name: textOf(form, 'name'), email, password, createdBy: visitor.id };
  if (newcomer) site.accounts.set(email, newcomer);

  const way = DELIVERY.find(({ value }) => value === textOf(form, 'delivery')) ?? DELIVERY[0]!;
  // Held to the slider's range whatever was sent: "3" gives 300 cents, "25" gives 1000, and "-5"
  // or "abc" gives 0.
  const donation = Math.min(Math.max(Number(textOf(form, 'donation')) || 0, 0), MOST_DONATED) * 100;
  // The rows of the order's page, in this order. Those with an empty value, such as a missing
  // note, are filtered out when the order is built.
  const details: [string, string][] = [
    ['Name', textOf(form, 'name')],
    ['E-mail', textOf(form, 'email')],
    ['Phone', textOf(form, 'phone')],
    ['Address', `${textOf(form, 'street')}, floor ${textOf(form, 'floor') || 0}`],
    ['City', `${textOf(form, 'city')}, ${textOf(form, 'country')}`],
    ['Delivery', `${way.label}, ${textOf(form, 'date')}, not before ${textOf(form, 'time') || '09:00'}`],
    ['Note for the driver', textOf(form, 'note')],
    ['Gift wrap', form.has('wrap') ? `Yes, ribbon ${textOf(form, 'ribbon')}` : 'No'],
    ['Extras', form.getAll('extras').join(', ')],
    ['Card', textOf(form, 'card')],
    ['Picture', visitor.cardPicture ?? ''],
    ['Letter twice a year', form.has('news') ? 'Yes' : 'No'],
  ];
  // A copy of names, quantities and sums, so the order no longer depends on the cart. The first
  // order is BW-1001. With goods at 2500, a discount of 250, post at 490 and a donation of 300,
  // the total is 3040. A guest's address appears only in the details, so email stays undefined.
  const order: Order = {
    number: `BW-${1001 + site.orders.length}`,
    visitor: visitor.id,
    email: newcomer ? email : account?.email,
    lines: cart.lines.map(({ product, quantity, sum }) => ({ name: product.name, quantity, sum })),
    discount: cart.discount,
    delivery: way.price,
    donation,
    total: cart.total + way.price + donation,
    details: details.filter(([, value]) => value),
  };
  site.orders.push(order);
  // Cart, voucher and picture are used up, so sending the form again finds an empty cart and
  // places no second order.
  visitor.cart.clear();
  delete visitor.voucher;
  delete visitor.cardPicture;
  // The redirect keeps a reload of the order's page from posting the form again. A newcomer is
  // signed in with the same answer.
  return redirect(`/orders/${order.number}`, newcomer ? openSession(visit, newcomer) : undefined);
}

function showOrder(visit: Visit): Reply {
  const { site, visitor, account, params } = visit;
  const order = site.orders.find(({ number }) => number === params.number);
  // Either the same visitor or the same account. The test for order.email matters: a guest's order
  // has none, and without it undefined would equal undefined for any visitor who is not signed in.
  const own = order && (order.visitor === visitor.id || (order.email && order.email === account?.email));
  // An unknown number and somebody else's order get the same answer, so neither can be told from
  // the other.
  if (!own) return redirect('/');
  const body = html`<h1>Thank you, your order is placed</h1>
<p>Your order number is <strong data-testid="order-number">${order.number}</strong>.</p>
<div class="columns">
  <dl class="panel details">${order.details.map(([label, value]) => html`<dt>${label}</dt><dd>${value}</dd>`)}</dl>
  <aside class="summary"><h2>What you pay</h2><dl>
    ${order.lines.map(({ name, quantity, sum }) => html`<dt>${quantity} × ${name}</dt><dd>${money(sum)}</dd>`)}
    ${order.discount > 0 && html`<dt>Voucher</dt><dd>−${money(order.discount)}</dd>`}
    <dt>Delivery</dt><dd>${money(order.delivery)}</dd>
    ${order.donation > 0 && html`<dt>Trees</dt><dd>${money(order.donation)}</dd>`}
    <dt class="total">Total</dt><dd class="total" data-testid="order-total">${money(order.total)}</dd>
  </dl></aside>
</div>`;
  return page(visit, { title: `Order ${order.number}`, body });
}
