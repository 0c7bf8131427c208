import { expect, test } from 'vitest';
import type { ReportedIssue } from '../contracts/explorer.ts';
import { dedupeReportedIssues } from './sameIssues.ts';

let count = 0;
const issue = (title: string, description: string, more: Partial<ReportedIssue> = {}): ReportedIssue => ({
  id: `issue_${count++}`,
  title,
  description,
  severity: 'medium',
  repro_steps: [],
  hasScreenshot: false,
  ...more,
});

const seenAt = (path: string): Partial<ReportedIssue> => ({
  evidence: {
    capturedAt: 0,
    actions: [{ timestamp: 0, toolName: 'scroll', url: `https://shop.example${path}` }],
  },
});

const failedAt = (path: string): Partial<ReportedIssue> => {
  const recentWrites = [{ method: 'POST', url: `https://shop.example${path}`, status: 500, durationMs: 9 }];
  const action = { timestamp: 0, toolName: 'click_at', events: { recentWrites } };
  return { evidence: { capturedAt: 0, actions: [action] } };
};

test.each<[string, ReportedIssue[], number]>([
  [
    'the same defect in almost the same words',
    [
      issue('Cart total ignores the quantity', 'Two shirts at 18 EUR add up to 18 EUR in the cart.'),
      issue('Cart total ignores quantity', 'Two shirts at 18 EUR still add up to 18 EUR in the cart.'),
    ],
    1,
  ],
  [
    'one defect of two apps, where only one of them may be mended',
    ['http://localhost:3000/cart', 'http://localhost:4000/cart'].map(url =>
      issue('The total is wrong', 'Two shirts at 18 EUR add up to 18 EUR in the cart.', {
        evidence: { capturedAt: 0, actions: [{ timestamp: 0, toolName: 'click_at', url }] },
      }),
    ),
    2,
  ],
  [
    'two fields with the same fault',
    [
      issue('The email field accepts letters only', 'The email field of the profile takes "abc" as valid.'),
      issue('The phone field accepts letters only', 'The phone field of the profile takes "abc" as valid.'),
    ],
    2,
  ],
  [
    'two fields with the same fault, in Russian',
    [
      issue('Поле «Почта» принимает любые буквы', 'Поле «Почта» в профиле принимает «абв» без ошибки.'),
      issue('Поле «Телефон» принимает любые буквы', 'Поле «Телефон» в профиле принимает «абв» без ошибки.'),
    ],
    2,
  ],
  [
    'pages with a fault of their own, under one title',
    [
      issue('Images do not load', 'The team photos on the about page are broken.', seenAt('/about')),
      issue('Images do not load', 'Products show a grey box in place of their picture.', seenAt('/shop')),
      issue('Images do not load', 'Only grey boxes.', seenAt('/shop?page=2')),
    ],
    2,
  ],
  [
    'one title for two pages, whose faults read alike',
    [
      issue('Saving fails', 'Saving the profile answers with 500.', {
        ...seenAt('/profile'),
        repro_steps: ['Open the profile', 'Click Save'],
      }),
      issue('Saving fails', 'Saving the address answers with 500.', {
        ...seenAt('/addresses'),
        repro_steps: ['Open the addresses', 'Click Save'],
      }),
    ],
    2,
  ],
  [
    'one defect, met with another order',
    [17, 18].map(order =>
      issue('The total leaves out the delivery', `Order ${order} shows 30, although delivery costs 4.`, {
        ...seenAt(`/orders/${order}`),
        repro_steps: ['Place an order', `Open order ${order}`],
      }),
    ),
    1,
  ],
  [
    'two deeds with the same fault',
    ['Delet', 'Archiv'].map(deed =>
      issue(
        `${deed}ed invoice comes back after a reload`,
        `${deed}ing invoice 12 removes it, but after a reload it is listed again.`,
        { repro_steps: [`${deed}e invoice 12`, 'Reload'] },
      ),
    ),
    2,
  ],
  [
    'buttons without effect, under one title',
    [
      issue('Button does nothing', 'Nothing happens after a click on Export.', {
        repro_steps: ['Open the orders', 'Click Export'],
      }),
      issue('Button does nothing', 'Nothing happens after a click on Delete.', {
        repro_steps: ['Open the orders', 'Click Delete'],
      }),
      issue('Button does nothing', 'The Export button has no effect.', { repro_steps: ['Click Export'] }),
    ],
    2,
  ],
  [
    'buttons without effect, told without steps',
    [
      issue('Button does nothing', 'The Export button has no effect.'),
      issue('Button does nothing', 'The Delete button has no effect.'),
    ],
    2,
  ],
  [
    'one server error in two accounts of it',
    [
      issue('Nobody can order', 'After "Pay" the server answers 500.', failedAt('/api/orders/17')),
      issue('Checkout breaks', 'HTTP 500 in place of a receipt.', failedAt('/api/orders/18')),
      issue('Profile is not saved', 'The server answers 500.', failedAt('/api/profile')),
      issue('Typo on the button', 'It says "Pya".', failedAt('/api/orders/18')),
    ],
    3,
  ],
  ['defects in Japanese', [issue('合計が間違っている', '54'), issue('検索が動かない', '54')], 2],
])('%s', (_, issues, expected) => {
  expect(dedupeReportedIssues(issues)).toHaveLength(expected);
});

test('a merged issue has the best of both', () => {
  const first = issue('Pay does nothing', 'A long account of what happens when somebody tries to pay.', {
    hasScreenshot: true,
    screenshotUrl: 'pay.png',
    repro_steps: ['Open the cart', 'Press Pay'],
  });
  const other = issue('Search is slow', 'Takes ten seconds.');
  const second = issue(' pay does NOTHING', 'No reaction.', { severity: 'high', screenshotUrl: undefined });
  expect(dedupeReportedIssues([first, other, second])).toEqual([
    { ...first, id: second.id, title: second.title, severity: 'high' },
    other,
  ]);
});
