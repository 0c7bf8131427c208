// How a good test plan is written: for every agent that drafts, changes or saves one.
import { section } from './section.ts';

/** Which kind of fact is which. Runs confirm a check more surely when they know it. */
export const FACT_KINDS_EXPLAINED =
  '"value" (it reads exactly this), "count", "presence", "absence" (it is gone), "modification" (it was changed) or "relation" (where one thing is to another)';

/**
 * The field decides which token fits: one that takes only digits would refuse the letters of
 * "{{unique}}". The agent writes the token itself into the plan, and a value takes its place when
 * `buildPlanSection` prints the plan for a run. That is why the same token has to stand in the
 * checks, too: with a value typed out there, the next run would look for the entry of an earlier
 * one.
 */
const UNIQUE_VALUES =
  '"{{unique}}" (letters, for names and texts), "{{timestamp}}" (digits, for numbers and identifiers) or "{{unique-email}}" (the address of a sign-up)';

/**
 * Can be called without an argument and then describes a plan for the browser; without the default
 * object, destructuring undefined would throw. On phones the lines on attaching a file and on
 * loading the page anew yield false and drop out. The names in backticks, such as `expectedValue`,
 * `strict` and `verbatimInput`, are properties that `buildSavedPlanSection` prints back under the
 * same names, so a renamed one has to change in both texts.
 */
export const buildTestPlanPromptSection = ({ isMobile = false } = {}): string =>
  section(
    'TEST PLAN',
    `The plan is what remains of your work: others run it again and again, ${isMobile ? 'from the launch of the app' : 'from an empty browser'} to the outcome that you verified. Write the way that worked, in the order in which it worked. What an app allows only once, such as choosing its first password, is no part of it: the plan begins after that.`,
    '- The title: as the user wants it, or 3 to 5 words without "test" or "check".',
    `- Steps read like instructions for a person: "Open the cart", "Enter 3 into Quantity". ${isMobile ? 'No coordinates, no tools' : 'Only the first one names an address, as the user gave it; after that people use links and menus. No refs, no tools'}, nothing of what you saw on the way.`,
    '- "setup" steps lead to where the test begins, "action" steps are the test, "verify" steps check it.',
    '- Each choice, value, click and confirmation is a step of its own. What belongs to one control is one step: "Type lamp and press Enter", "Type Par and choose Paris from the list". So are signing in, when it is not what you test, and the plain fields of one form, with their values.',
    !isMobile && '- A step that puts a file into the app names it: "Attach invoice.pdf".',
    '- A verify step has one criterion. The step only says where to look, `check` what must be true there, best of what the test itself has created or changed.',
    !isMobile &&
      '- Where you have loaded the page anew, and what the test brings about had been kept, the plan ends with that: after all other checks a step "Load the page anew", and one check that it is still so.',
    '- Expect what is right. Where the app is wrong, the check asks for the correct value, and the plan fails until the app is mended. Never make a fault the expectation.',
    '- `expectedValue` is the exact value that a check asks for: a number, a price, a name. Do not pin whole sentences, which change with the next release.',
    '- `strict` is true when the test has failed without it, and false for mere wording, such as that of a success message.',
    `- \`factKind\`: ${FACT_KINDS_EXPLAINED}.`,
    `- A value that must be new in every run: ${UNIQUE_VALUES}, and the same in the checks. All others stay as they worked. Dates are relative ("tomorrow"), unless the user named one.`,
    '- A text that the user gave to enter goes word for word into `verbatimInput`; the step only says "Enter the given message".',
  );
