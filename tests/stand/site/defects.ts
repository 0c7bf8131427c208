import { putInCart } from './cart.ts';
import { html } from './html.ts';
import { page } from './layout.ts';
import { type Reply, type Routes, redirect, type Visit } from './router.ts';
import { DEFECTS, type Defect } from './state.ts';

interface Ground {
  defects: readonly Defect[];
  /** Which edition is the broken one. It differs, so that the letter tells nothing. */
  broken: 'a' | 'b';
  /** The shop's page on which it shows. */
  page: string;
  about: string;
}

/**
 * Each address prepares the shop for this visitor and leads to an ordinary page of it, whose own address
 * is the same in both editions. The names must not hint at what is wrong.
 */
export const GROUNDS: Record<string, Ground> = {
  lamp: {
    defects: ['dead-button'],
    broken: 'b',
    page: '/products/brass-lamp',
    about: '“Save to wishlist” does nothing.',
  },
  cart: {
    defects: ['wrong-total'],
    broken: 'a',
    page: '/cart',
    about: 'The total counts every product once, whatever its quantity.',
  },
  basket: {
    defects: ['failing-request'],
    broken: 'b',
    page: '/cart',
    about: 'Redeeming any voucher ends in status 500 and an error in the console.',
  },
  fern: {
    defects: ['empty-list'],
    broken: 'a',
    page: '/products/fern-pot',
    about: 'The reviews stay empty, although the server sends them and the page counts them.',
  },
  contact: {
    defects: ['lost-input'],
    broken: 'a',
    page: '/contact',
    about: 'When one field is wrong, the form comes back empty.',
  },
  shop: { defects: DEFECTS, broken: 'b', page: '/', about: 'All of them at once, all over the shop.' },
};

function openGround({ params, visitor }: Visit): Reply {
  const ground = Object.hasOwn(GROUNDS, params.name!) ? GROUNDS[params.name!] : undefined;
  if (!ground || !/^[ab]$/.test(params.edition!)) return { status: 404, body: 'There is no such page.' };
  visitor.defects = new Set(params.edition === ground.broken ? ground.defects : []);
  delete visitor.voucher;
  visitor.cart.clear();
  visitor.wishlist.clear();
  if (ground.page === '/cart') {
    putInCart(visitor, 'stoneware-mug', 3);
    putInCart(visitor, 'bound-notebook', 2);
  }
  return redirect(ground.page);
}

export const defectRoutes: Routes = {
  'GET /defects': visit =>
    page(visit, {
      title: 'Defects',
      look: 'bare',
      body: html`<h1>Defects</h1>
<p>Every ground exists in two editions, a broken one and a sound one. Give a tester one of the addresses, never this page.</p>
<ul class="index">${Object.entries(GROUNDS).map(([name, { about, broken }]) => {
        const sound = broken === 'a' ? 'b' : 'a';
        return html`<li><p>${about}</p><a href="/defects/${name}/${broken}">Broken</a> · <a href="/defects/${name}/${sound}">Sound</a></li>`;
      })}</ul>`,
    }),
  'GET /defects/:name/:edition': openGround,
};
