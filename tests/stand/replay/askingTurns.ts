/*
 * Recorded turns in which the agent stops and wants something from the user: an answer, a file, an
 * approved scope or approved plans. `ask` and `present` build the events, while areaOf, planOf and
 * scopeOf build the data that goes into scope checkpoints. The plans of a scope are derived from
 * its areas, so the two agree unless a caller overrides one of them. Several turns share AREAS and
 * pick from it by position.
 */
import type { PlanItem, ScopeArea, ScopeCheckpointData } from '@zorvanta/engine-core';
import type { RecordedEvent, RecordedTurn } from './recordedTurns.ts';

/**
 * The question is written twice, as the text of the message and as an argument of the action, and
 * both come from the one parameter. `satisfies` checks the shape without widening the type of the
 * result.
 */
const ask = (question: string, others: object = {}) =>
  ({
    kind: 'message',
    role: 'model',
    text: question,
    actionName: 'ask_user',
    actionArgs: { question, ...others },
  }) satisfies RecordedEvent;

/**
 * What is passed as `others` lands beside `data` and not inside it. Flags such as `autoApproved`
 * belong there, while `hasExistingCredentials` is part of the data.
 */
const present = (type: string, title: string, data: object, others: object = {}) =>
  ({
    kind: 'message',
    role: 'model',
    text: title,
    actionName: 'present_checkpoint',
    actionArgs: { type, title, data, ...others },
  }) satisfies RecordedEvent;

/** One question, to be answered in words. */
export const CODE: RecordedTurn = {
  word: 'code',
  events: [
    ask(
      'The shop has sent a **confirmation code** to the address of the test account. Which code stands in the mail?',
      {
        context: 'I cannot read that inbox. The code has six digits.',
      },
    ),
  ],
};

/** One question with answers to choose from. */
export const WAIT: RecordedTurn = {
  word: 'wait',
  events: [
    ask('The export is still not ready after 3 minutes. What would you like to do?', {
      options: ['Stop the run', 'Wait another 3 minutes and check again'],
    }),
  ],
};

/** A question for a file, and several at once with everything that they can hold. */
export const QUESTIONS: RecordedTurn = {
  word: 'questions',
  events: [
    ask('Which customers should I import? Please attach the list.', { expectsFile: true }),
    present('questions', 'Before I test the checkout', {
      questions: [
        {
          id: 'pay',
          text: 'How may I pay?',
          options: [
            { label: 'With the test card', hint: 'The provider’s sandbox takes 4242 4242 4242 4242.' },
            { label: 'By invoice' },
            { label: 'In another way', kind: 'free_text' },
            { label: 'Somewhere else', kind: 'other_text' },
          ],
        },
        {
          id: 'account',
          text: 'Who shall sign in?',
          options: [
            { label: 'My own test account', kind: 'credentials_modal' },
            { label: 'Nobody, test as a guest' },
          ],
        },
        {
          id: 'countries',
          text: `Which countries do you deliver to? ${'The form lists all of them, and the price depends on it. '.repeat(4)}`,
          multiSelect: true,
          options: ['Germany', 'Austria', 'Switzerland', 'Liechtenstein'].map(label => ({ label })),
        },
      ],
    }),
  ],
};

/**
 * The last part of the address comes from the name: "Sign up" gives "sign-up". Only spaces are
 * replaced, so a comma in a name stays in the address.
 */
const areaOf = (name: string, risk: ScopeArea['risk'], reason: string): ScopeArea => ({
  name,
  url: `https://shop.test/${name.toLowerCase().replaceAll(' ', '-')}`,
  risk,
  reason,
  requires_auth: false,
});
/**
 * The reason of the area becomes the first focus of its plan, so a long reason shows up in both
 * places.
 */
const planOf = ({ name: area, url, reason }: ScopeArea): PlanItem => ({
  area,
  url,
  focus: [reason, `Leave "${area}" in the middle and come back`],
});

/**
 * The overrides are spread last: the `needs` of MEMBERS replace the empty list here. The plans are
 * made from the `areas` parameter, so areas given among the overrides would not change them.
 */
const scopeOf = (areas: ScopeArea[], others: Partial<ScopeCheckpointData> = {}): ScopeCheckpointData => ({
  areas,
  needs: [],
  initial_plans: areas.map(planOf),
  ...others,
});

/**
 * The order is relied upon below. MEMBERS takes everything from the third entry on, which is
 * "Search" and "Imprint", and PLANS takes the first and the third, "Checkout" and "Search". A new
 * entry belongs at the end, and even there it joins the scope of MEMBERS.
 */
const AREAS = [
  areaOf('Checkout', 'high', 'Money changes hands: totals, vouchers and the confirmation have to agree.'),
  areaOf('Sign up', 'high', 'New customers register here, and a broken form loses them.'),
  areaOf('Search', 'medium', 'Finds products by name, with filters and an order.'),
  areaOf('Imprint', 'low', 'A static page.'),
];

/** Signing up is part of it, and there is no test account. */
export const SCOPE: RecordedTurn = {
  word: 'scope',
  events: [present('scope', 'Scope of the shop', scopeOf(AREAS, { hasExistingCredentials: false }))],
};

/** An account is needed, and the shop has told something. */
export const MEMBERS: RecordedTurn = {
  word: 'members',
  events: [
    present(
      'scope',
      'Scope of the member area',
      scopeOf(AREAS.slice(2), {
        hasExistingCredentials: true,
        notices: [
          {
            kind: 'https_cert_fallback',
            message: 'The certificate of shop.test was refused, so I tested it over HTTP.',
            details: {
              originalUrl: 'https://shop.test',
              fallbackUrl: 'http://shop.test',
              host: 'shop.test',
              errorCode: 'ERR_CERT_DATE_INVALID',
            },
          },
        ],
        needs: [
          {
            type: 'credentials',
            description: 'An account with an order, such as anna@shop.test',
            nameLabel: 'Customer number',
            secretLabel: 'PIN',
          },
        ],
      }),
    ),
  ],
};

/**
 * Given to every fourth area of LARGE_SCOPE, and through planOf to the focus of its plan as well.
 */
const LONG_REASON =
  'Everything that was built last month comes together here: prices in three currencies, delivery to parcel stations, vouchers that cannot be combined, and an address book that old customers have filled with whatever they liked. ';

/**
 * The three remainders run at different paces, so long and short texts meet in varying pairs. Of
 * the 30 areas, 5 get the long name (1, 8, 15, 22 and 29), 8 get the long reason, and each risk
 * falls to 10. Areas 1 and 29 have both the long name and the long reason. The number in the name
 * keeps names and addresses distinct.
 */
export const LARGE_SCOPE: RecordedTurn = {
  word: 'thirty',
  events: [
    present(
      'scope',
      'Scope of everything',
      scopeOf(
        Array.from({ length: 30 }, (_, index) =>
          areaOf(
            index % 7 === 0
              ? `Area ${index + 1} with a name that somebody has written out in full, parts and sub-parts included`
              : `Area ${index + 1}`,
            (['high', 'medium', 'low'] as const)[index % 3]!,
            index % 4 === 0 ? LONG_REASON : 'Lists, filters and pages.',
          ),
        ),
      ),
    ),
  ],
};

/**
 * The same areas as in SCOPE, but already approved. The data says nothing about credentials here,
 * whereas SCOPE states outright that there are none.
 */
export const AUTO_SCOPE: RecordedTurn = {
  word: 'whole shop',
  events: [
    present('scope', 'Scope of the shop', scopeOf(AREAS), { autoApproved: true, autoRunActive: true }),
  ],
};

/**
 * Shows the different forms that a plan can take: with a part to skip, with only its focus, and
 * with written steps in place of address and focus. The steps separate action and outcome once
 * with "→" and once with "->", so both spellings occur and should be kept.
 */
export const PLANS: RecordedTurn = {
  word: 'plan',
  events: [
    present('plan', 'Plans for the shop', {
      plans: [
        { ...planOf(AREAS[0]!), skip: 'Real payments' },
        planOf(AREAS[2]!),
        {
          area: 'Basket',
          steps: [
            'Put one pack into the basket → The basket shows 1',
            'Reload the page -> The pack is still there',
          ],
        },
      ],
    }),
  ],
};
