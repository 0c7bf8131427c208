import { GROUNDS } from '../site/defects.ts';
import type { App } from './screen.ts';

/** Every edition of the shop, as an app of its own: "com.stand.cart.a" shows what browsers get at "/defects/cart/a". */
export const editionsOf = (shopUrl: string): [name: string, app: App][] =>
  Object.entries(GROUNDS).flatMap(([ground, { page }]) =>
    ['a', 'b'].map((edition): [string, App] => [
      `com.stand.${ground}.${edition}`,
      {
        name: 'Brindlewick',
        activity: '.MainActivity',
        url: new URL(page, shopUrl).href,
        first: new URL(`/defects/${ground}/${edition}`, shopUrl).href,
        system: true,
        hidden: true,
      },
    ]),
  );
