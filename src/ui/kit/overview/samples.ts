/*
 * Sample data for the overview page, picked to strain its controls with long words, optional parts
 * left out and nearly every kind of Markdown block.
 */
import type { ToastView } from '../ToastList.tsx';

/**
 * Holds one very long word, so it shows whether a control can break or cut inside a word and not
 * just between words.
 */
export const LONG_NAME =
  'Registration of a new customer with Donaudampfschifffahrtsgesellschaftskapitän as the family name, a voucher, and delivery to another address';

/**
 * One entry has no description, so both forms of an option appear. `Fields` and `Popups` start
 * with `quick`.
 */
export const MODELS = [
  { value: 'quick', label: 'Quick', description: 'Answers within seconds, for simple pages' },
  { value: 'thorough', label: 'Thorough', description: 'Finds more and takes longer' },
  { value: 'own', label: 'Own key' },
];

export const LABELS = [
  { name: 'smoke', color: '#4ade80' },
  { name: 'checkout', color: '#60a5fa' },
  { name: 'slow', color: '#94a3b8' },
];

/**
 * Removing a toast drops whatever has its `id`, so the ids must differ.
 */
export const TOASTS: ToastView[] = [
  { id: 'saved', kind: 'success', message: 'Saved', durationMs: 0 },
  {
    id: 'limit',
    kind: 'info',
    message: 'At most 8 chats can be open. Close one to start another.',
    durationMs: 0,
  },
  { id: 'failed', kind: 'error', message: `Could not save “${LONG_NAME}”`, durationMs: 0 },
];

/**
 * The JSON block is generated: 40 lines, from item 1 at 0 to item 40 at 273, as each price is
 * seven times the index counted from zero.
 */
export const AGENT_TEXT = `# The checkout loses vouchers

I tried the checkout **three times** with \`SPRING-10\`. See [the cart](https://shop.example/cart) and ![a picture](https://evil.example/pixel.png).

## What happened

1. The voucher shows in the cart.
2. The payment page has the *full* price.
   - also after a reload
   - also in a second tab

- [x] Guest
  - with a voucher
  - without one
- [ ] Signed-in customer

### Third level

#### Fourth level

الدفع لا يعمل عند استخدام القسيمة SPRING-10 في صفحة السلة.

- يظهر السعر الكامل
- بعد إعادة التحميل أيضا

> The sum on the invoice was 89.00 instead of 80.10.

| Step | Expected | Seen | Evidence |
| --- | --- | --- | --- |
| Cart | 80.10 | 80.10 | Screenshot 4, taken right after the voucher was entered |
| Payment | 80.10 | 89.00 | Screenshot 7 |

\`\`\`
npx runner --plan checkout --voucher SPRING-10 --expect-total 80.10 --and-a-very-long-option-that-has-to-wrap
\`\`\`

\`\`\`json
{
${Array.from({ length: 40 }, (_, line) => `  "price of item ${line + 1}": ${line * 7}`).join(',\n')}
}
\`\`\`

<script>alert('never')</script>`;
