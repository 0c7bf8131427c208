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
