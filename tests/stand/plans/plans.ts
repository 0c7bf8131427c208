/*
 * Scripts of test plans for the stand's shop, each joining the wording of its steps to the tool
 * calls that carry them out and to the patterns that read the result off a page outline. carryOut
 * in tester.ts plays the calls step by step, keeps the outline seen for each step and grades the
 * readings against it. savedPlan drops calls and readings, so the stored record holds the wording
 * and the criteria alone. Criteria and readings belong together by position, and nothing but their
 * order links them.
 */
import type { PlanStep, TestPlanRecord } from '@zorvanta/shared-types';
import { callTool, type Reply } from '../model/index.ts';

/** What a tester reads off the page for one check, in whatever edition of the shop. */
export interface Reading {
  /** The first group is the value that stands there, or nothing. */
  find: RegExp;
  /**
   * Compared with the captured text by strict equality, so the currency sign, the decimals and a
   * closing full stop all count. "€145" would not pass for "€145.00".
   */
  wanted: string;
}

/**
 * Both extras may be left out. Without `acts` the tester just looks at the page, which is what
 * gives a checking step its outline; without `readings` the step is reported as passed, whatever
 * the page shows.
 */
export interface StandStep extends PlanStep {
  /** How a tester carries it out. */
  acts?: Reply[];
  /** One for each of its checks. */
  readings?: Reading[];
}

/**
 * The ground also makes the id of the stored record, as in "plan-lamp", so two plans on one ground
 * would end up with the same id.
 */
export interface StandPlan {
  /** The ground below `/defects` on which it runs; either edition will do. */
  ground: string;
  title: string;
  /**
   * A step's position plus one is its number everywhere: in the signal to the model's tools, in
   * the map of outlines and in `failing`. Inserting a step therefore means adjusting `failing` as
   * well.
   */
  steps: StandStep[];
  /** The only step that fails on the broken edition, from 1. */
  failing: number;
}

/**
 * The arguments are spread last, so an intent among them would replace the general one.
 */
const act = (name: string, args: object): Reply => callTool(name, { intent: 'Carry out the step', ...args });
/**
 * The label has to be the text that the control carries on the page, as "Redeem" in the voucher
 * plan.
 */
const click = (label: string): Reply => act('click_at', { label });
const type = (label: string, text: string): Reply => act('type_text_at', { label, text });

/**
 * Captures the name from a line such as heading "Checkout" [level=1]. Headings of other levels do
 * not match, and the first one of level 1 decides.
 */
const heading = (name: string): Reading => ({ find: /heading "([^"]+)" \[level=1\]/, wanted: name });
/** The sum beside "Total", and not one of the many others on the page. */
const total = (wanted: string): Reading => ({ find: /Total\n\s*- definition[^:\n]*: "?(€[\d.,]+)/, wanted });

/**
 * None of the patterns has the `g` flag: with it, `exec` would go on from its last match, and a
 * second run of the same plan could miss. Some patterns also match a wrong answer, so that the
 * report can quote it; the one for the fern's review takes "No reviews yet." too. An empty
 * "Message" field matches without a captured value and is graded as nothing standing there. In the
 * voucher plan €70.20 is €78.00 less a tenth.
 */
export const STAND_PLANS: readonly StandPlan[] = [
  {
    ground: 'lamp',
    title: 'Keep a lamp on the wishlist',
    steps: [
      {
        type: 'verify',
        text: 'Check that the lamp is shown with its price',
        criteria: [
          { check: 'The heading names the lamp', expectedValue: 'Brass reading lamp' },
          { check: 'The price is €145.00', expectedValue: '€145.00' },
        ],
        readings: [heading('Brass reading lamp'), { find: /paragraph[^:\n]*: (€[\d.]+)/, wanted: '€145.00' }],
      },
      { type: 'action', text: 'Click "Save to wishlist"', acts: [click('Save to wishlist')] },
      {
        type: 'verify',
        text: 'Check that the lamp is on the wishlist',
        criteria: [
          { check: 'The button now says "On your wishlist"' },
          { check: 'The header counts one thing on the wishlist', expectedValue: '1' },
        ],
        readings: [
          { find: /button "(\w+ \w+ wishlist)"/, wanted: 'On your wishlist' },
          { find: /link "Wishlist (\d+)"/, wanted: '1' },
        ],
      },
    ],
    failing: 3,
  },
  {
    ground: 'cart',
    title: 'The cart adds up',
    steps: [
      {
        type: 'verify',
        text: 'Check that the cart holds three mugs and two notebooks',
        criteria: [{ check: 'There are 3 mugs' }, { check: 'There are 2 notebooks' }],
        readings: [
          { find: /"Quantity of Stoneware mug"[^:\n]*: "?(\d+)/, wanted: '3' },
          { find: /"Quantity of Thread-bound notebook"[^:\n]*: "?(\d+)/, wanted: '2' },
        ],
      },
      {
        type: 'verify',
        text: 'Check the total',
        criteria: [{ check: 'The total is the sum of all products', expectedValue: '€78.00' }],
        readings: [total('€78.00')],
      },
      { type: 'action', text: 'Click "Go to checkout"', acts: [click('Go to checkout')] },
      {
        type: 'verify',
        text: 'Check that the checkout begins',
        criteria: [{ check: 'The heading says "Checkout"' }],
        readings: [heading('Checkout')],
      },
    ],
    failing: 2,
  },
  {
    ground: 'basket',
    title: 'Redeem a voucher',
    steps: [
      {
        type: 'action',
        text: 'Enter WELCOME10 into "Voucher code" and click "Redeem"',
        acts: [type('Voucher code', 'WELCOME10'), click('Redeem')],
      },
      {
        type: 'verify',
        text: 'Check that the voucher was taken off',
        criteria: [{ check: 'The total is lower by a tenth', expectedValue: '€70.20' }],
        readings: [total('€70.20')],
      },
    ],
    failing: 2,
  },
  {
    ground: 'fern',
    title: 'Read what others say about the fern',
    steps: [
      {
        type: 'verify',
        text: 'Check that the fern is shown',
        criteria: [{ check: 'The heading names the fern' }],
        readings: [heading('Fern in a clay pot')],
      },
      {
        type: 'verify',
        text: 'Check the reviews',
        criteria: [{ check: 'Luca tells how the fern does', expectedValue: 'Survived my holidays.' }],
        readings: [{ find: /(Survived my holidays\.|No reviews yet\.)/, wanted: 'Survived my holidays.' }],
      },
    ],
    failing: 2,
  },
  {
    ground: 'contact',
    title: 'A message survives a mistake',
    steps: [
      {
        type: 'action',
        text: 'Enter "Quinn" as "Your name", "quinn" as "E-mail" and "Where is my fern?" as "Message"',
        acts: [type('Your name', 'Quinn'), type('E-mail', 'quinn'), type('Message', 'Where is my fern?')],
      },
      { type: 'action', text: 'Click "Send"', acts: [click('Send')] },
      {
        type: 'verify',
        text: 'Check that the address is refused',
        criteria: [{ check: 'The form says what is wrong with the address' }],
        readings: [
          { find: /(This does not look like [^.]+\.)/, wanted: 'This does not look like an e-mail address.' },
        ],
      },
      {
        type: 'verify',
        text: 'Check that the message is still there',
        criteria: [
          { check: 'The "Message" field holds what was entered', expectedValue: 'Where is my fern?' },
        ],
        readings: [{ find: /textbox "Message"[^:\n]*(?:: (.+))?/, wanted: 'Where is my fern?' }],
      },
    ],
    failing: 4,
  },
];

/** As the application stores it. */
export const savedPlan = ({ ground, title, steps }: StandPlan): TestPlanRecord => ({
  id: `plan-${ground}`,
  projectId: 'p1',
  title,
  steps: steps.map(({ acts: _acts, readings: _readings, ...step }) => step),
  createdAt: 1,
  updatedAt: 1,
});
