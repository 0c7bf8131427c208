/*
 * Serves an index of the stand's pages, with the accounts to sign in with, and the button that
 * wipes one visitor's traces. The button posts to /reset, which changes the shared site state and
 * then leads back to the index.
 */
import { html } from './html.ts';
import { page } from './layout.ts';
import { KEYRING_PERSON } from './outside.ts';
import { type Routes, redirect } from './router.ts';
import { DEMO_ACCOUNT } from './state.ts';

/** For the people who run the tests. No page of the shop links here, so agents do not stumble over the answers. */
export const standRoutes: Routes = {
  'GET /stand': visit =>
    page(visit, {
      title: 'Test stand',
      look: 'bare',
      body: html`<h1>Test stand</h1>
<ul class="index">
  <li><a href="/">The shop</a><p>Sign in as <code>${DEMO_ACCOUNT.email}</code> with <code>${DEMO_ACCOUNT.password}</code>.</p></li>
  <li><a href="/sign-in/outside">Sign-in at another site</a><p>As <code>${KEYRING_PERSON.email}</code> with <code>${KEYRING_PERSON.password}</code>.</p></li>
  <li><a href="/sign-up?confirm=email">Sign-up with a code by mail</a><p>The mail arrives in the <a href="/inbox">inbox</a>.</p></li>
  <li><a href="/obstacles">Obstacles</a><p>Pages that are hard to drive.</p></li>
  <li><a href="/defects">Defects</a><p>Pages with a known fault, and the same pages without it.</p></li>
  <li><a href="/cases">Tasks</a><p>Pages that judge what was done. Scripts read the list at <code>/api/tests</code>.</p></li>
</ul>
<form method="post" action="/reset"><button class="quiet">Forget what I did here</button></form>`,
    }),
  'POST /reset': ({ site, visitor }) => {
    // Removes the visitor, their orders and the accounts they created. The demo account has no
    // createdBy, so it stays. Mails and sessions are left alone; SiteState.reset clears those.
    site.forget(visitor);
    return redirect('/stand', { visitor: '', session: '' });
  },
};
