/*
 * Serves the shop's pages and the JSON answers that they call. The route table maps a method and
 * path to a handler, which takes a Visit and returns a Reply. What a visitor collects lives in
 * visit.visitor: the POST handlers change it, and the pages render from it on the next request.
 * Cart forms are answered with a redirect, the wishlist and voucher calls with JSON. A visitor's
 * defects alter some markup and one answer.
 */
import { cartOf, MOST_PIECES, putInCart, VOUCHERS } from './cart.ts';
import { type Content, html, Markup } from './html.ts';
import { page } from './layout.ts';
import { CATEGORIES, money, type Product, productOf, searchProducts } from './products.ts';
import { json, type Reply, type Routes, redirect, textOf, type Visit } from './router.ts';

/**
 * The named handlers are function declarations, so they exist before this table is built. delivery
 * is a const set at the end of the module and may be read only inside its arrow function; used
 * directly here, it would throw on load.
 */
export const shopRoutes: Routes = {
  'GET /': showCatalogue,
  'GET /products/:slug': showProduct,
  'GET /api/products/:slug/reviews': ({ params }) =>
    json({ reviews: productOf(params.slug!)?.reviews ?? [] }),
  'GET /wishlist': showWishlist,
  'POST /api/wishlist': toggleWish,
  'GET /cart': showCart,
  'POST /cart': addToCart,
  'POST /cart/:slug': changeQuantity,
  'POST /api/voucher': redeemVoucher,
  'GET /delivery': visit => page(visit, { title: 'Delivery and returns', body: delivery }),
};

export function picture({ picture, tint }: Product): Content {
  return html`<svg class="picture" viewBox="0 0 200 200" style="background:${tint}" aria-hidden="true">${new Markup(picture)}</svg>`;
}

function card(product: Product): Content {
  return html`<li><a class="card" href="/products/${product.slug}">
    ${picture(product)}
    <strong>${product.name}</strong>
    <span>${money(product.price)}${product.soldOut && html` <em>Sold out</em>`}</span>
  </a></li>`;
}

/**
 * A missing q or category becomes an empty string, meaning no filter. The hero needs both to be
 * empty, while the Everything chip is current whenever category is empty, even during a search.
 */
function showCatalogue(visit: Visit): Reply {
  const words = visit.url.searchParams.get('q')?.trim() ?? '';
  const category = visit.url.searchParams.get('category') ?? '';
  const found = searchProducts(words, category);
  const chip = (name: string, href: string, on: boolean) =>
    html`<a href="${href}"${on && html` aria-current="page"`}>${name}</a>`;
  const body = html`
${!words && !category && html`<section class="hero"><div><h1>Goods for slow mornings</h1><p>Twelve things we use ourselves, made by people we know.</p></div></section>`}
<nav class="chips" aria-label="Categories">
  ${chip('Everything', '/', !category)}
  ${CATEGORIES.map(name => chip(name, `/?category=${encodeURIComponent(name)}`, name === category))}
</nav>
${words && html`<h1>${found.length} ${found.length === 1 ? 'result' : 'results'} for “${words}”</h1>`}
${found.length ? html`<ul class="cards">${found.map(card)}</ul>` : html`<p class="empty">Nothing matches. Try fewer words, or <a href="/">see everything</a>.</p>`}`;
  return page(visit, { title: words ? `Search: ${words}` : category || 'Goods for slow mornings', body });
}

function showProduct(visit: Visit): Reply {
  const product = productOf(visit.params.slug!);
  if (!product) return redirect('/');
  const { defects, wishlist } = visit.visitor;
  const { slug, name, reviews } = product;
  // Without reviews this is 0 / 0, so NaN; the markup prints it only when there is at least one.
  // Reviews of 5 and 4 stars give 9 / 2, shown as 4.5.
  const stars = reviews.reduce((sum, review) => sum + review.stars, 0) / reviews.length;
  const saved = wishlist.has(slug);
  // Two defects change this markup: dead-button leaves out data-wish, and empty-list names the key
  // items, although the reviews route answers with reviews.
  const body = html`
<article class="product">
  ${picture(product)}
  <div>
    <a class="back" href="/?category=${encodeURIComponent(product.category)}">${product.category}</a>
    <h1>${name}</h1>
    ${reviews.length > 0 && html`<p class="stars">★ ${stars.toFixed(1)} · ${reviews.length} ${reviews.length === 1 ? 'review' : 'reviews'}</p>`}
    <p class="price">${money(product.price)}</p>
    <p>${product.about}</p>
    <ul class="facts">${product.facts.map(fact => html`<li>${fact}</li>`)}</ul>
    <form class="buy" method="post" action="/cart">
      <input type="hidden" name="slug" value="${slug}">
      <label>Quantity <input type="number" name="quantity" value="1" min="1" max="${MOST_PIECES}" required></label>
      ${product.soldOut ? html`<button disabled>Sold out until spring</button>` : html`<button>Add to cart</button>`}
      <button type="button" class="quiet" aria-pressed="${String(saved)}"${!defects.has('dead-button') && html` data-wish="${slug}"`}>${saved ? 'On your wishlist' : 'Save to wishlist'}</button>
    </form>
  </div>
</article>
<section class="reviews" data-reviews="/api/products/${slug}/reviews" data-entries="${defects.has('empty-list') ? 'items' : 'reviews'}">
  <h2>Reviews</h2><p class="empty">Loading…</p>
</section>`;
  return page(visit, { title: name, body });
}

function showWishlist(visit: Visit): Reply {
  // A slug without a product becomes an empty array, which flatMap drops. The rest keep the order
  // in which they were saved.
  const wished = [...visit.visitor.wishlist].flatMap(slug => productOf(slug) ?? []);
  const body = html`<h1>Your wishlist</h1>
${wished.length ? html`<ul class="cards">${wished.map(card)}</ul>` : html`<p class="empty">Nothing saved yet. <a href="/">Look around</a></p>`}`;
  return page(visit, { title: 'Wishlist', body });
}

function toggleWish({ visitor: { wishlist }, form }: Visit): Reply {
  const slug = textOf(form, 'slug');
  if (!productOf(slug)) return json({ error: 'No such product' }, 404);
  // delete returns true if the slug was there, so this one call removes it and also tells the
  // direction: a saved slug ends with saved false, a new one gives true and is added below.
  const saved = !wishlist.delete(slug);
  if (saved) wishlist.add(slug);
  return json({ saved, count: wishlist.size });
}

function addToCart({ visitor, form }: Visit): Reply {
  const product = productOf(textOf(form, 'slug'));
  // Text that is no number, and 0, fall back to 1, and negative numbers are raised to 1: “abc”,
  // “0” and “-3” each add one piece.
  const quantity = Math.max(1, Number(textOf(form, 'quantity')) || 1);
  if (!product || product.soldOut) return redirect('/');
  // Adds to what the cart already holds: 3 there and 2 more make 5. The notice below judges this
  // sum, not the quantity just entered.
  const wanted = (visitor.cart.get(product.slug) ?? 0) + quantity;
  putInCart(visitor, product.slug, wanted);
  visitor.notice =
    wanted > MOST_PIECES ? `We can send ${MOST_PIECES} of each at most.` : `${product.name} is in your cart.`;
  return redirect(`/products/${product.slug}`);
}

function changeQuantity({ visitor, params, form }: Visit): Reply {
  const quantity = Number(textOf(form, 'quantity'));
  // Changes only products that are already in the cart; new ones go through POST /cart, which
  // turns away sold-out products. Zero has to pass here, because the Remove button posts it.
  if (visitor.cart.has(params.slug!) && Number.isFinite(quantity)) putInCart(visitor, params.slug!, quantity);
  return redirect('/cart');
}

function showCart(visit: Visit): Reply {
  const { lines, goods, discount, total } = cartOf(visit.visitor);
  // Remove sits in a form of its own, so that its quantity of 0 is the only one sent and the
  // number field's minimum of 1 does not apply to it.
  const rows = lines.map(
    ({ product, quantity, sum }) => html`<li>
    ${picture(product)}
    <div><a href="/products/${product.slug}">${product.name}</a><small>${money(product.price)} each</small></div>
    <form method="post" action="/cart/${product.slug}">
      <input type="number" name="quantity" value="${quantity}" min="1" max="${MOST_PIECES}" required aria-label="Quantity of ${product.name}">
      <button class="quiet">Update</button>
    </form>
    <form method="post" action="/cart/${product.slug}"><button class="link" name="quantity" value="0" aria-label="Remove ${product.name}">Remove</button></form>
    <b>${money(sum)}</b>
  </li>`,
  );
  const body = lines.length
    ? html`<h1>Your cart</h1>
<div class="columns">
  <ul class="lines">${rows}</ul>
  <aside class="summary">
    <h2>Summary</h2>
    <dl>
      <dt>Goods</dt><dd>${money(goods)}</dd>
      ${discount > 0 && html`<dt>Voucher ${visit.visitor.voucher}</dt><dd>−${money(discount)}</dd>`}
      <dt class="total">Total</dt><dd class="total" data-testid="cart-total">${money(total)}</dd>
    </dl>
    <form data-voucher action="/api/voucher">
      <label for="code">Voucher code</label>
      <div class="joined"><input id="code" name="code" autocomplete="off" placeholder="WELCOME10" required><button class="quiet">Redeem</button></div>
      <small role="status"></small>
    </form>
    <a class="button" href="/checkout">Go to checkout</a>
    <small>Delivery is added at checkout.</small>
  </aside>
</div>`
    : html`<h1>Your cart</h1><p class="empty">Your cart is empty. <a href="/">Find something you like</a></p>`;
  return page(visit, { title: 'Cart', body });
}

function redeemVoucher({ visitor, form }: Visit): Reply {
  // This defect answers before anything is read or stored, so an earlier voucher stays in place.
  if (visitor.defects.has('failing-request')) return json({ error: 'Internal server error' }, 500);
  const code = textOf(form, 'code').toUpperCase();
  // Looks at own keys only, so a name inherited from Object.prototype is no voucher. The code is
  // in capitals by now: welcome10 is looked up as WELCOME10.
  if (!Object.hasOwn(VOUCHERS, code)) return json({ message: 'We do not know this code.' });
  visitor.voucher = code;
  return json({ redeemed: true });
}

const delivery = html`<h1>Delivery and returns</h1>
<div class="prose">
<p>We pack every day and hand parcels over the next morning. Post takes two to four days and costs €4.90. The bicycle courier costs €7.50 and comes within the hour that you choose. Fetching your order from the workshop costs nothing.</p>
<h2>Changed your mind?</h2>
<p>Send things back within 30 days, used or not. <a href="/contact">Write to us</a> and we send you a label.</p>
</div>`;
