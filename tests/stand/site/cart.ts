/*
 * Works out what a visitor's cart costs and changes what lies in it. The cart itself holds only
 * slugs and quantities; lines and sums are derived anew on each call, in cents.
 */
import { type Product, productOf } from './products.ts';
import type { Visitor } from './state.ts';

export const MOST_PIECES = 20;

/** Code to the share of the goods' price that it takes off. */
export const VOUCHERS: Record<string, number> = { WELCOME10: 0.1 };

export interface CartLine {
  product: Product;
  quantity: number;
  sum: number;
}

export function cartOf({ cart, voucher, defects }: Visitor) {
  // A slug that no longer leads to a product drops out without an error.
  const lines: CartLine[] = [...cart].flatMap(([slug, quantity]) => {
    const product = productOf(slug);
    return product ? [{ product, quantity, sum: product.price * quantity }] : [];
  });
  // With this defect switched on, each line counts one piece, whatever its quantity.
  const goods = defects.has('wrong-total')
    ? lines.reduce((sum, { product }) => sum + product.price, 0)
    : lines.reduce((sum, line) => sum + line.sum, 0);
  // Rounded to whole cents: 10% of 1995 takes off 200.
  const discount = Math.round(goods * (VOUCHERS[voucher ?? ''] ?? 0));
  return { lines, goods, discount, total: goods - discount };
}

export function putInCart({ cart }: Visitor, slug: string, quantity: number): void {
  // Sets the quantity rather than adding to it: 2.7 becomes 2, 50 becomes 20, and 0.5 becomes 0
  // and removes the line.
  const whole = Math.min(Math.floor(quantity), MOST_PIECES);
  if (whole > 0) cart.set(slug, whole);
  else cart.delete(slug);
}
