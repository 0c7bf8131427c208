/*
 * Checks when two reports count as one defect, what a merged report keeps, and when a known defect
 * counts as met again. Small builders make issues that carry just the evidence a case needs: a
 * page, a failed request or none at all. One table sends them through dedupeReportedIssues and
 * compares how many are left, and another asks isMetAgain about pairs of titles. The ids come from
 * a counter that all cases share, so no expectation may rely on a certain id.
 */
import { expect, test } from 'vitest';
import type { ReportedIssue } from '../contracts/explorer.ts';
import { dedupeReportedIssues, isMetAgain } from './sameIssues.ts';

/**
 * Equal ids make two issues one before titles or pages are compared, so each built issue needs its
 * own.
 */
let count = 0;
/**
 * What is passed in `more` comes last and replaces the defaults. Without evidence in it the page
 * is unknown, and an unknown page never keeps two issues apart.
 */
const issue = (title: string, description: string, more: Partial<ReportedIssue> = {}): ReportedIssue => ({
  id: `issue_${count++}`,
  title,
  description,
  severity: 'medium',
  repro_steps: [],
  hasScreenshot: false,
  ...more,
});

/**
 * The issues have no url of their own, so the page is read from the last action that has one. The
 * host is the same each time, which leaves the path to decide: "/orders/17" and
 * "/orders/ord_Nf8h3Kq1" both become "/orders/…", while "/profile" and "/billing" stay two.
 */
const seenAt = (path: string): Partial<ReportedIssue> => ({
  evidence: {
    capturedAt: 0,
    actions: [{ timestamp: 0, toolName: 'scroll', url: `https://shop.example${path}` }],
  },
});

/**
 * The address belongs to the request and not to the action, so it does not count as the page.
 */
const answeredWith = (status: number) => ({
  ...{ timestamp: 0, toolName: 'click_at' },
  events: { recentWrites: [{ method: 'POST', url: 'https://shop.example/graphql', status, durationMs: 9 }] },
});

/**
 * Here too the action has no url and the page stays unknown. Two failures at "/api/orders/18"
 * therefore have nothing in common that counts, and their titles keep them apart.
 */
const failedAt = (path: string): Partial<ReportedIssue> => {
  const recentWrites = [{ method: 'POST', url: `https://shop.example${path}`, status: 500, durationMs: 9 }];
  const action = { timestamp: 0, toolName: 'click_at', events: { recentWrites } };
  return { evidence: { capturedAt: 0, actions: [action] } };
};

// Each row holds its name, the reports in the order they came in, and how many should be left.
// Most rows expect two, because a wrong merge hides a defect. Numbers in titles count here: "Step
// 2" and "Step 3" are two defects.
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
    [17, 18, '8f14e45f-ceea-467f-a8b5-0d5b6c2f1a3e', 'ord_Nf8h3Kq1'].map(order =>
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
    'failures of one endpoint, which may have many reasons',
    [
      issue('Nobody can order', 'After "Pay" the server answers 500.', failedAt('/api/orders/17')),
      issue('Checkout breaks', 'HTTP 500 in place of a receipt.', failedAt('/api/orders/18')),
      issue('Profile is not saved', 'The server answers 500.', failedAt('/api/profile')),
      issue('Typo on the button', 'It says "Pya".', failedAt('/api/orders/18')),
    ],
    4,
  ],
  [
    'server errors of an application with one address for everything',
    ['Nobody can order', 'The profile is not saved'].map(title =>
      issue(title, 'The server answers 500.', {
        evidence: { capturedAt: 0, actions: [answeredWith(200), answeredWith(500)] },
      }),
    ),
    2,
  ],
  [
    'two controls whose code fails in the same way',
    ['Export', 'Print'].map(title => {
      // Both get the same error, yet merging does not look at page errors. "Export" against
      // "Print" in the title decides.
      const pageErrors = [{ name: 'TypeError', message: 'rows is undefined' }];
      const action = { timestamp: 0, toolName: 'click_at', events: { pageErrors } };
      const evidence = { capturedAt: 0, actions: [action] };
      return issue(`${title} does nothing`, 'The console says "rows is undefined".', { evidence });
    }),
    2,
  ],
  [
    'one title and one account for two pages',
    ['profile', 'billing'].map(page =>
      issue('Save does nothing', 'What was changed is lost after a reload.', {
        ...seenAt(`/${page}`),
        repro_steps: [`Open ${page}`, 'Click Save'],
      }),
    ),
    2,
  ],
  [
    'two pages that are stuck, of which nobody tells the steps',
    ['/help', '/terms'].map(page => issue('The page seems stuck', 'It went back and forth.', seenAt(page))),
    2,
  ],
  [
    'one sentence about two pages, where one is on the way to the other',
    [['Read the total'], ['Book it', 'Read the total of the invoice']].map((steps, place) =>
      issue('The total is a day too low', 'For 3 days at 10 EUR it shows 20 EUR.', {
        ...seenAt(['/booking', '/invoice'][place]!),
        repro_steps: ['Choose the drill for 3 days', ...steps],
      }),
    ),
    2,
  ],
  [
    'two faults of one page that have nothing but their titles to tell them apart',
    ['first', 'last'].map(place =>
      issue(`The ${place} hour cannot be booked`, 'Nothing happens after a click.', seenAt('/calendar')),
    ),
    2,
  ],
  ['defects in Japanese', [issue('合計が間違っている', '54'), issue('検索が動かない', '54')], 2],
  ...[
    ['「保存」按钮无反应', '「删除」按钮无反应'],
    ['MP3 upload fails', 'MP4 upload fails'],
    ['Step 2 cannot be saved', 'Step 3 cannot be saved'],
    ['PM cannot be chosen', 'AM cannot be chosen'],
    ['The banner is shown to members', 'The banner is not shown to members'],
  ].map((titles): [string, ReportedIssue[], number] => [
    `"${titles.join('" and "')}"`,
    titles.map(title => issue(title, 'Tried it twice.', seenAt('/'))),
    2,
  ]),
])('%s', (_, issues, expected) => {
  // Only the number is compared, not which reports were joined. Of the three about images, "/shop"
  // and "/shop?page=2" become one and "/about" stays, which makes 2.
  expect(dedupeReportedIssues(issues)).toHaveLength(expected);
});

test('a merged issue has the best of both', () => {
  // Picture, steps and text give this one 100 + 20 + 58 = 178 points, which is less than the
  // higher severity of the second one brings.
  const first = issue('Pay does nothing', 'A long account of what happens when somebody tries to pay.', {
    hasScreenshot: true,
    screenshotUrl: 'pay.png',
    repro_steps: ['Open the cart', 'Press Pay'],
  });
  const other = issue('Search is slow', 'Takes ten seconds.');
  // The severity makes this the leading one, so its id and title stay. Its screenshotUrl is set to
  // undefined on purpose: a plain spread would wipe out "pay.png" with it, and the picture has to
  // be taken from the issue that has one.
  const second = issue(' pay does NOTHING', 'No reaction.', { severity: 'high', screenshotUrl: undefined });
  // The merged issue stands where the first one stood, before the unrelated one, although its
  // second half came last.
  expect(dedupeReportedIssues([first, other, second])).toEqual([
    { ...first, id: second.id, title: second.title, severity: 'high' },
    other,
  ]);
});

// The known title comes first, then the reported one. The reported title may say more but not
// less, and amounts are dropped on both sides, so 18 and 54 match 12 and 36.
test.each([
  ['The total is wrong', 'The total is still wrong', true],
  ['The total is 18 in place of 54', 'The total is 12 in place of 36', true],
  // On another page, perhaps, and then it may be there still.
  ['The total is wrong', 'The total is wrong (/invoice)', true],
  // Its agent has known both.
  ['The total is wrong (/invoice)', 'The total is wrong', false],
])('whether "%s" was met by whoever reports "%s": %s', (known, reported, isMet) => {
  // No page is known and no other issues are passed, so the titles alone decide.
  expect(isMetAgain(issue(known, ''), issue(reported, ''))).toBe(isMet);
});

test('whoever reports another known issue has met that one', () => {
  // By its words the second title would also cover the first, as in the table above. Only the list
  // of known issues tells that it belongs to another one.
  const [known, other] = [issue('The total is wrong', ''), issue('The total is wrong (/invoice)', '')];
  expect(isMetAgain(known, other, [known, other])).toBe(false);
  // The new id makes sure that the match comes from the title. An equal title settles it before
  // the list is looked at.
  expect(isMetAgain(known, { ...known, id: 'new' }, [known, other])).toBe(true);
});
