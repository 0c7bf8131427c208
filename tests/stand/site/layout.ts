/*
 * Wraps the content of a page in the complete HTML document and returns it as a reply. The shop
 * look adds a header and footer around the content, and the header draws its numbers from the
 * visitor's cart and wishlist. Rendering also uses up the visitor's pending notice, so calling
 * `page` changes state and should happen once for each answer.
 */
import { type Content, html } from './html.ts';
import type { Reply, Visit } from './router.ts';

interface Page {
  title: string;
  body: Content;
  /** "bare" pages stand alone, without the shop's header and footer. */
  look?: 'shop' | 'bare' | 'outside';
  /** Page scripts from the assets folder. */
  scripts?: string[];
}

export function page(visit: Visit, { title, body, look = 'shop', scripts = [] }: Page): Reply {
  const notice = visit.visitor.notice;
  // Removed as soon as it is read, so the notice appears on the next page rendered, whichever it
  // is, and not again after a reload.
  delete visit.visitor.notice;
  // When this is false, the title suffix, the shop script, the header and the footer all render as
  // nothing.
  const shop = look === 'shop';
  const document = html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}${shop && ' · Brindlewick'}</title>
<link rel="icon" href="/assets/icon.svg">
<link rel="stylesheet" href="/assets/site.css">
${['widgets', ...(shop ? ['shop'] : []), ...scripts].map(name => html`<script type="module" src="/assets/${name}.js"></script>`)}
</head>
<body class="${look}">
${shop && header(visit)}
<main>${body}</main>
${shop && footer}
${notice && html`<p class="toast" role="status" data-vanishes="4000">${notice}</p>`}
</body>
</html>`;
  return { headers: { 'content-type': 'text/html; charset=utf-8' }, body: document.text };
}

function header({ url, visitor, account }: Visit): Content {
  // Counts pieces, not products: three mugs and two notebooks show 5.
  const pieces = [...visitor.cart.values()].reduce((sum, quantity) => sum + quantity, 0);
  return html`<header class="top">
  <a class="brand" href="/">Brindlewick</a>
  <form class="search" action="/" role="search">
    <input type="search" name="q" aria-label="Search the shop" placeholder="Search mugs, lamps, linen…" value="${url.pathname === '/' && url.searchParams.get('q')}">
    <button class="quiet">Search</button>
  </form>
  <nav aria-label="Your things">
    <a href="/wishlist">Wishlist <b data-wishlist-count>${visitor.wishlist.size}</b></a>
    <a href="/cart">Cart <b data-testid="cart-count">${pieces}</b></a>
    ${account ? html`<a href="/account">${account.name}</a>` : html`<a href="/sign-in">Sign in</a>`}
  </nav>
</header>`;
}

/**
 * Built once when the module loads and shared by all answers, so it must not depend on the
 * visitor.
 */
const footer = html`<footer>
  <p><strong>Brindlewick</strong><br>Goods for slow mornings.</p>
  <nav aria-label="Help"><a href="/delivery">Delivery and returns</a><a href="/contact">Contact us</a></nav>
</footer>`;
