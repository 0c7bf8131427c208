/*
 * Serves the shop's account pages: signing up, signing in by password or through an outside page,
 * signing out, the order list and an inbox. Handlers read the visit and answer with a page or a
 * redirect; a failed form is shown again by the function that first drew it. Accounts, sessions,
 * mails and grants live in the shared site, while half-finished steps such as a code awaiting
 * entry stay with the visitor. Each successful way in ends in openSession, whose result must go
 * along with the redirect as cookies.
 */
import { randomInt, randomUUID } from 'node:crypto';
import { type Filled, inputField, isEmail, NO_EMAIL, tick, wrong } from './fields.ts';
import { html } from './html.ts';
import { page } from './layout.ts';
import { money } from './products.ts';
import { type Reply, type Routes, redirect, textOf, type Visit } from './router.ts';
import type { Account } from './state.ts';

export const accountRoutes: Routes = {
  'GET /sign-up': visit => showSignUp(visit, {}),
  'POST /sign-up': signUp,
  'GET /sign-up/code': visit => showCode(visit, {}),
  'POST /sign-up/code': confirmCode,
  'GET /sign-in': visit => showSignIn(visit, {}),
  'POST /sign-in': signIn,
  'GET /sign-in/outside': goOutside,
  'GET /sign-in/return': comeBack,
  'POST /sign-out': ({ site, visitor, account }) => {
    // Ends every session of this account, not just the one of this browser. Deleting from a Map
    // while looping over it is allowed. Without an account no session matches.
    for (const [token, email] of site.sessions) if (email === account?.email) site.sessions.delete(token);
    visitor.notice = 'You are signed out.';
    return redirect('/', { session: '' });
  },
  'GET /account': showAccount,
  'GET /inbox': showInbox,
};

/** The cookies that make the visitor this account. */
export function openSession({ site, visitor }: Visit, account: Account): Record<string, string> {
  const session = randomUUID();
  // A session points to the e-mail address, the key of site.accounts, and not to the account
  // object.
  site.sessions.set(session, account.email);
  visitor.notice = `Welcome, ${account.name}.`;
  return { session };
}

/**
 * Draws the empty form as well as the one with errors. The form has no action, so it posts to the
 * address it was opened at and `?confirm=email` survives until signUp reads it. With novalidate
 * the browser doesn't step in, and the messages come from signUp.
 */
function showSignUp(visit: Visit, filled: Filled): Reply {
  const body = html`<h1>Create your account</h1>
<form class="panel" method="post" novalidate>
  ${inputField({ name: 'name', label: 'Name', autocomplete: 'name' }, filled)}
  ${inputField({ name: 'email', label: 'E-mail', type: 'email', autocomplete: 'email' }, filled)}
  ${inputField({ name: 'password', label: 'Password', type: 'password', autocomplete: 'new-password', hint: 'At least 8 characters' }, filled)}
  ${tick({ name: 'terms', label: 'Keep my orders in this account' }, filled)}
  ${filled.errors?.terms && html`<small class="error">${filled.errors.terms}</small>`}
  <button>Create account</button>
  <p>Been here before? <a href="/sign-in">Sign in</a></p>
</form>`;
  return page(visit, { title: 'Create your account', body });
}

/** With `?confirm=email` in the address the account exists only after the code from the mail was entered. */
function signUp(visit: Visit): Reply {
  const { form, site, visitor, url } = visit;
  const email = textOf(form, 'email').toLowerCase();
  const account: Account = {
    name: textOf(form, 'name'),
    email,
    password: textOf(form, 'password'),
    createdBy: visitor.id,
  };
  // Gathers all problems before answering, so the visitor sees them together. Nothing is stored
  // until there are none.
  const errors: Record<string, string> = {};
  if (!account.name) errors.name = 'Tell us your name.';
  if (!isEmail(email)) errors.email = NO_EMAIL;
  else if (site.accounts.has(email)) errors.email = 'There is an account with this address already.';
  if (account.password!.length < 8) errors.password = 'At least 8 characters.';
  if (!form.has('terms')) errors.terms = 'Without this we cannot create an account.';
  if (wrong({ errors })) return showSignUp(visit, { errors, values: form });

  if (url.searchParams.get('confirm') !== 'email') {
    site.accounts.set(email, account);
    return redirect('/account', openSession(visit, account));
  }
  // The upper bound is excluded, so codes run from 100000 to 999999 and always have six digits.
  const code = String(randomInt(100_000, 1_000_000));
  // The account waits with the visitor, outside site.accounts, so it can't sign in yet. Signing up
  // again replaces it, and the earlier code stops working.
  visitor.signUp = { account, code };
  site.mails.push({ to: email, subject: 'Your code for Brindlewick', text: `Your code is ${code}.` });
  return redirect('/sign-up/code');
}

function showCode(visit: Visit, filled: Filled): Reply {
  const waiting = visit.visitor.signUp;
  // Nobody is waiting for a code, for instance when the address was opened directly.
  if (!waiting) return redirect('/sign-up');
  const body = html`<h1>Check your mail</h1>
<form class="panel" method="post" novalidate>
  <p>We sent a code with six digits to <strong>${waiting.account.email}</strong>.</p>
  ${inputField({ name: 'code', label: 'Code', inputmode: 'numeric', autocomplete: 'one-time-code' }, filled)}
  <button>Confirm</button>
</form>`;
  return page(visit, { title: 'Check your mail', body });
}

/**
 * A wrong code leaves the waiting sign-up in place, so the visitor can try again with the same
 * mail.
 */
function confirmCode(visit: Visit): Reply {
  const { site, visitor, form } = visit;
  const waiting = visitor.signUp;
  if (waiting && textOf(form, 'code') !== waiting.code) {
    return showCode(visit, { values: form, errors: { code: 'This is not the code from our mail.' } });
  }
  // The address may have been registered while the code was on its way; the account already there
  // must not be overwritten.
  if (!waiting || site.accounts.has(waiting.account.email)) return redirect('/sign-in');
  // Makes the code good for one use only.
  delete visitor.signUp;
  site.accounts.set(waiting.account.email, waiting.account);
  return redirect('/account', openSession(visit, waiting.account));
}

/**
 * The e-mail typed before is put back after a failure, the password is not. One message covers
 * both an unknown address and a wrong password.
 */
function showSignIn(visit: Visit, filled: Filled): Reply {
  if (visit.account) return redirect('/account');
  const body = html`<h1>Sign in</h1>
<form class="panel" method="post" novalidate>
  ${wrong(filled) && html`<p class="problem" role="alert">E-mail or password is wrong.</p>`}
  ${inputField({ name: 'email', label: 'E-mail', type: 'email', autocomplete: 'username' }, { values: filled.values })}
  ${inputField({ name: 'password', label: 'Password', type: 'password', autocomplete: 'current-password' }, {})}
  <button>Sign in</button>
  <a class="button quiet" href="/sign-in/outside">Continue with Keyring</a>
  <p>New here? <a href="/sign-up">Create an account</a></p>
</form>`;
  return page(visit, { title: 'Sign in', body });
}

function signIn(visit: Visit): Reply {
  const { site, form } = visit;
  const account = site.accounts.get(textOf(form, 'email').toLowerCase());
  // An account that has no password is turned away before anything is compared.
  if (account?.password && account.password === textOf(form, 'password'))
    return redirect('/account', openSession(visit, account));
  return showSignIn(visit, { values: form, errors: { password: 'wrong' } });
}

function goOutside({ site, visitor }: Visit): Reply {
  // Kept with the visitor and sent along as state, for comeBack to compare. Leaving a second time
  // replaces it, so only the latest departure can return.
  visitor.outsideSignIn = randomUUID();
  const question = new URLSearchParams({
    return_to: `${site.shopOrigin}/sign-in/return`,
    state: visitor.outsideSignIn,
  });
  return redirect(`${site.outsideOrigin}/login?${question}`);
}

function comeBack(visit: Visit): Reply {
  const { site, visitor, url } = visit;
  const code = url.searchParams.get('code') ?? '';
  const person = site.grants.get(code);
  // Removed before the checks, so a code is used up even when the return fails.
  site.grants.delete(code);
  // Only the visitor who left for the outside page may come back signed in.
  if (!person || !visitor.outsideSignIn || url.searchParams.get('state') !== visitor.outsideSignIn) {
    visitor.notice = 'That did not work. Please sign in again.';
    return redirect('/sign-in');
  }
  delete visitor.outsideSignIn;
  // Someone who already has an account under this address keeps it as it is; otherwise one is made
  // from what the outside page granted.
  const account = site.accounts.get(person.email) ?? { ...person, createdBy: visitor.id };
  site.accounts.set(account.email, account);
  return redirect('/account', openSession(visit, account));
}

function showAccount(visit: Visit): Reply {
  const { account, site } = visit;
  if (!account) return redirect('/sign-in');
  // Orders are matched by e-mail address, not by session or visitor.
  const orders = site.orders.filter(order => order.email === account.email);
  const body = html`<h1>Hello, ${account.name}</h1>
<p>You are signed in as <strong data-testid="account-email">${account.email}</strong>.</p>
<h2>Your orders</h2>
${
  orders.length
    ? html`<ul class="rows">${orders.map(({ number, total }) => html`<li><a href="/orders/${number}">${number}</a><b>${money(total)}</b></li>`)}</ul>`
    : html`<p class="empty">No orders yet.</p>`
}
<form method="post" action="/sign-out"><button class="quiet">Sign out</button></form>`;
  return page(visit, { title: 'Your account', body });
}

/** No mail leaves this machine: what the shop sends is read here, by address. */
function showInbox(visit: Visit): Reply {
  const address = visit.url.searchParams.get('address')?.trim().toLowerCase() ?? '';
  // Newest first. The filter makes a new array, so reversing it leaves the order of site.mails
  // alone.
  const mails = visit.site.mails.filter(({ to }) => to === address).reverse();
  const body = html`<h1>Inbox</h1>
<form class="panel"><label for="address">Address</label>
  <div class="joined"><input id="address" name="address" type="email" value="${address}" required><button>Open</button></div>
</form>
${mails.map(({ subject, text }) => html`<article class="panel"><h2>${subject}</h2><p>${text}</p></article>`)}
${address && !mails.length && html`<p class="empty">No mail for this address.</p>`}`;
  return page(visit, { title: 'Inbox', look: 'bare', body });
}
