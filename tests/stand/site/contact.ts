/*
 * Serves the contact page: a GET shows an empty form, a POST checks what was sent and either
 * redirects to the thanks page or shows the same form again. Both ways of showing it go through
 * `showForm`, which differs only by the `Filled` object it gets: empty at first, errors and sent
 * values after a failed check. The field names in the form and the keys of the errors must agree,
 * because that is how each message finds its control.
 */
import { areaField, type Filled, inputField, isEmail, NO_EMAIL, selectField, wrong } from './fields.ts';
import { html } from './html.ts';
import { page } from './layout.ts';
import { type Reply, type Routes, redirect, textOf, type Visit } from './router.ts';

export const contactRoutes: Routes = {
  'GET /contact': visit => showForm(visit, {}),
  'POST /contact': receiveMessage,
  'GET /contact/thanks': visit =>
    page(visit, {
      title: 'Thank you',
      body: html`<h1>Thank you</h1><p>Your message is with us. We answer within a day.</p><p><a href="/">Back to the shop</a></p>`,
    }),
};

const TOPICS = [
  ['order', 'An order'],
  ['product', 'A product'],
  ['other', 'Something else'],
] as const;

function showForm(visit: Visit, filled: Filled): Reply {
  const body = html`<h1>Write to us</h1>
<form class="panel" method="post" novalidate>
  ${wrong(filled) && html`<p class="problem" role="alert">Please look at the marked fields.</p>`}
  ${inputField({ name: 'name', label: 'Your name', autocomplete: 'name' }, filled)}
  ${inputField({ name: 'email', label: 'E-mail', type: 'email', autocomplete: 'email' }, filled)}
  ${selectField({ name: 'topic', label: 'What is it about?', choices: TOPICS }, filled)}
  ${inputField({ name: 'order', label: 'Order number', hint: 'If you have one: BW- and four digits' }, filled)}
  ${areaField({ name: 'message', label: 'Message', rows: 6 }, filled)}
  <button>Send</button>
</form>`;
  return page(visit, { title: 'Contact', body });
}

function receiveMessage(visit: Visit): Reply {
  const { form, visitor } = visit;
  // Keyed by field name. Every check runs, so one answer can mark several fields at once.
  const errors: Record<string, string> = {};
  if (!textOf(form, 'name')) errors.name = 'Tell us your name.';
  if (!isEmail(textOf(form, 'email'))) errors.email = NO_EMAIL;
  // The order number is optional: the group may be missing, so an empty text passes. "bw-1234"
  // passes too, while "BW-123" does not.
  if (!/^(BW-\d{4})?$/i.test(textOf(form, 'order'))) errors.order = 'An order number looks like BW-1234.';
  if (!textOf(form, 'message')) errors.message = 'Your message is empty.';
  if (!wrong({ errors })) return redirect('/contact/thanks');
  return showForm(visit, { errors, values: visitor.defects.has('lost-input') ? undefined : form });
}
