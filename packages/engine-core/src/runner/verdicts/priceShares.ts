// "The discount is 10 %": many shops show the prices and never the share, which is as good as shown then.
import { amountOf } from '../../reading/money.ts';
import { numbersIn } from '../../reading/numbers.ts';

/** What belongs together stands together. In a long list, some prices always differ by a tenth. */
const REACH = 3;

/** Whether one price is that share of another one beside it, or differs from it by as much. Shops round to the cent. */
export function pricesMakeShare(outline: string, text: string): boolean {
  const share = amountOf(text);
  if (share?.currency !== '%' || share.readings.length !== 1) return false;
  const part = Math.abs(share.readings[0]!) / 100;
  const factors = [part, 1 - part, 1 + part].filter(factor => factor !== 1);
  const prices = numbersIn(outline)
    .filter(({ currency = '%' }) => currency !== '%')
    .map(({ readings }) => readings.map(Math.abs));
  const isShare = (whole: number, price: number) =>
    whole > 0 && factors.some(factor => Math.abs(price - whole * factor) < 0.01);
  return prices.some((wholes, place) => {
    const beside = prices.slice(Math.max(0, place - REACH), place + REACH + 1).flat();
    return wholes.some(whole => beside.some(price => isShare(whole, price)));
  });
}
