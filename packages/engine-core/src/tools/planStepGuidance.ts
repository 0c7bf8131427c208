// How a good plan step is written. The same rules stand in the prompt, in the fields of every schema that holds steps,
// and in what a refused draft is answered with, so a model never reads two versions of them.
import { section } from '../prompts/section.ts';

// ---- Criteria ----

/** Begins with a blank, since it always follows other sentences. */
export const buildVerifyCriteriaGuidance = (): string =>
  " When type is 'verify', the criteria list MUST hold at least one concrete outcome check. Never leave it empty or missing: the Runner would have nothing to assert and may skip the check.";

/**
 * The token matters because its value is new in every run: a check that quoted the value seen in
 * one run would fail in the next. The six kinds listed at the end are the ones that
 * `buildCriteriaFactKindGuidance` explains, so a change to them belongs in both texts.
 */
export const buildCriteriaCheckGuidance = (): string =>
  'A concrete check of the expected OUTCOME, focused on data created or changed during the test. When action steps use "{{unique}}" or "{{timestamp}}", refer to the same token. Never quote transient UI text from memory: describe the outcome, and the Runner reads the live screen. Always also set factKind, the KIND of fact asserted (count, presence, absence, modification, value or relation).';

/** Begins with a blank, since it always follows other sentences. */
export const buildOneCriterionPerVerifyStepGuidance = (): string =>
  " Prefer exactly ONE criterion per verify step: write several distinct outcomes as separate sequential verify steps, each with its single check, rather than stacking criteria. Never let the step text and its criterion's check repeat each other verbatim: the text states the intent, the criterion the concrete outcome.";

/**
 * No blank stands before the inserted text, because that text brings its own. As to "REQUIRED":
 * `step_schema` refuses a verify step whose list is empty or left out, with `MISSING_CRITERIA`,
 * while the schemas for edits and for saved plans let it through.
 */
export const buildCriteriaArrayGuidance = (): string =>
  `REQUIRED for verify steps: one or more concrete checks the Runner can perform against the live screen. Omit for setup and action steps.${buildOneCriterionPerVerifyStepGuidance()}`;

/**
 * A pin is the literal in `expectedValue`. Moved into the step's text, it would no longer stand in
 * the field that the Runner is told to match verbatim. This has to remain a full sentence, since
 * both places that use it append it behind another one.
 */
const KEEP_PINS =
  'When you revise an existing plan, keep every existing expectedValue pin in its criterion and never move it into step prose.';

/**
 * Whether a value is set depends on the check holding a literal. "The total is 42" gets "42",
 * while "a success message is visible" gets none, because a verbatim match needs something exact
 * to compare with.
 */
export const buildCriteriaExpectedValueGuidance = (): string =>
  `Optional. The exact literal the check pins. Set it ONLY when the assertion checks a specific value: a quoted string, an exact number or count, or an exact URL. Example: the check 'Order id "A-1042" is shown' has expectedValue "A-1042". The Runner requires the observed value to match it verbatim. Omit it for vague or qualitative checks ("a success message is visible"). ${KEEP_PINS}`;

/**
 * The kinds have to agree with `FACT_KINDS`, since the `factKind` field is an enum of those and
 * refuses any other word. The line breaks and dashes are part of the text, so indenting these
 * lines would change what the model reads. To tell two near kinds apart: "the total is 42.00" is a
 * "value" and comes with `expectedValue` "42.00", while "the total was updated" is a
 * "modification" and needs no literal.
 */
export const buildCriteriaFactKindGuidance =
  (): string => `The kind of fact the check asserts. Author it on EVERY verify criterion whenever the kind is clear: it lets the verifier confirm the right kind of state, above all on canvas and visual surfaces, where a count or presence fact has no page literal to pin. It is a typed choice, not a re-description of the check, and better than relying on the check's wording.
- "count": a quantity or "N of X" fact, especially countable canvas facts with no exact string ("3 shapes on the board", "the table has 5 rows").
- "absence": something was REMOVED, is gone or no longer shown ("the deleted item is gone", "the banner is no longer shown").
- "modification": something CHANGED: renamed, updated, re-valued ("the project is renamed", "the total was updated").
- "presence": something is VISIBLE or present, especially on canvas surfaces without a page literal ("a circle is on the canvas", "the new card is shown").
- "value": an EXACT string or number that the field must show, paired with expectedValue ("the total is 42.00", "the status reads Paid").
- "relation": a positional or relational fact ("the title is above the chart", "the menu is left of the content").
When a check fits two kinds, take the closest. Omit the kind only when it is genuinely unclear: it is then inferred at run time.`;

// ---- Typed values ----

export const buildVerbatimInputRoleGuidance = (): string => `Why this exact value is written:
- "credential_identifier": a visible user name, email or account identifier used to sign in, never the hidden password.
- "user_supplied_payload": an exact prompt, message, description, query or body that the user supplied and that must be replayed byte for byte.
- "generated_test_value": a value you chose or generated.
- "other": none of these.
Classify by the purpose of the field or action, never by the shape of the value: an email-shaped string used as task content is "user_supplied_payload". Set it on every text write.`;

/**
 * The source travels in one direction: a text write returns a `verbatimInputSource`, and the step
 * copies it unchanged. Its `inputRole` decides whether the payload may be kept, so the role names
 * here must stay those of `buildVerbatimInputRoleGuidance`. In doubt both fields go together,
 * since a payload without its source would break the first sentence. The two tool names are plain
 * text, so renaming a tool does not change them here.
 */
export const buildVerbatimInputSourceGuidance = (): string =>
  'Required whenever verbatimInput comes from a text write performed in this source run. Copy sourceActionId and inputRole, and fieldIdentity when present, from the verbatimInputSource object returned by the EXACT successful type_text_at or set_focused_input_value call for the same field and action. Only a source whose inputRole is "user_supplied_payload" may back verbatimInput, never a "credential_identifier", "generated_test_value" or "other" source. When the matching source action is missing, conflicting, repeated ambiguously or uncertain, omit both verbatimInput and verbatimInputSource rather than guessing.';

/**
 * Covers two origins. If no run typed the payload, it is the quoted span in the request: from
 * 'type "Hello, team!" into the box' the field gets Hello, team! and nothing else. If a run typed
 * it, the source of that write is needed as well, by the rules of
 * `buildVerbatimInputSourceGuidance`. Tokens and relative dates are left out because they stand
 * for something new in each run, whereas this field is replayed unchanged.
 */
export const buildVerbatimInputGuidance = (): string =>
  'Optional. The EXACT payload to type in this step. Set it ONLY when the user supplied it verbatim: a full prompt, message, description or body of text to enter into a field. Copy it character for character (wording, punctuation, line breaks), while the step text stays at intent level ("Enter the provided prompt into the composer"). When no source run typed it, copy the exact quoted span that follows the enter, type or paste verb. When a source run typed it, also copy the exact verbatimInputSource of that matching write, never the provenance of another field or action. Omit it for values you generated, for the tokens "{{unique}}", "{{timestamp}}" and "{{unique-email}}", for relative dates, credential identifiers, passwords, verification codes and other secrets.';

/**
 * A fragment, without a capital or a full stop, because both users set it inside a sentence of
 * their own. The prompt goes on with a parenthesis about the inbox right behind the last words, so
 * the e-mail token has to remain the last item.
 */
const UNIQUE_VALUES =
  'use "{{unique}}" for alphabetic name and text fields, "{{timestamp}}" for numeric or identifier-like values, and "{{unique-email}}" for the email field of sign-up and registration steps';

// ---- Steps ----

const MINI_FLOWS =
  'Two allowances: a routine credential, login or unlock mini-flow may be one setup step when it ends in a stable state and is not the behavior under test. A stable field-fill group may be one action step when all fields are visible on the same stable form surface, the values are deterministic and no field depends on intermediate UI changes; write it as a single fill intent over the form, never as a chain of field-to-value assignments.';

/**
 * Sets the limit to the grouping that `MINI_FLOWS` allows. Filling in a name and a city on one
 * visible form can be one step, but typing into a search filter, picking a result and pressing
 * Save are three, since each may change what the next one finds.
 */
const RISKY_TRANSITIONS =
  'Keep risky transitions separate: navigation, tab changes, dynamic pickers, virtualized lists, search filters, validation-triggering values, submit, save, apply, confirm, upload, wait, memory save and verify behavior.';

/**
 * For example, the first step opens the shop by its address, and a later one says "Open Orders in
 * the sidebar" rather than giving the address of that page. The DYNAMIC VALUES section of the
 * prompt states the rule about full URLs again in its own words, so a change here has to be made
 * there too.
 */
const IN_APP_PATH =
  'Write navigation inside the app as the path a user takes (the sidebar, menu or tab link by its visible label), not as a deep URL. Only the first step that reaches the app (opening the site or logging in) may use a full URL.';

/**
 * If Save stays disabled until a name is entered, the plan either enters the name first or has a
 * verify step saying that Save is disabled. A disabled HTML button fires no click event, so a step
 * that clicks it would wait for a message that the click cannot cause.
 */
const DISABLED_CONTROLS =
  'When a submit, save or apply control is disabled until its prerequisites are met, restore the prerequisite or verify the disabled state. Never click the disabled control expecting validation feedback.';

/**
 * Keeps what is done apart from what is checked. "Save the order and see the total of 42" becomes
 * an action, "Save the order", and a verify step whose criterion holds the total. An expectation
 * left in an action's text would have no criterion to be judged by.
 */
const NO_OBSERVATIONS =
  'Never mix a fill group with a risky transition. Setup and action texts carry no observed state, expected result, evidence, option inventory or verification wording: checks belong in verify steps and their criteria.';

/**
 * Without an argument this gives the browser's text. `isMobile` changes two places only, the
 * mention of launching an app and the kind of automation details to leave out. All the shared
 * rules read the same on both platforms.
 */
export function buildStepTextGuidance({ isMobile = false }: { isMobile?: boolean } = {}): string {
  // The opening rule comes first because the later ones ask for short, intent-level wording, which
  // must not be taken as leave to shorten a user's payload. "app launch, " brings its own comma
  // and blank, so that the browser's sentence stays whole when nothing is inserted. The criteria
  // guidance at the end follows the full stop directly, as it starts with a blank.
  return `Describe WHAT to do, not HOW. This governs the structure of the step (which action, which control, what outcome), never the identity of a payload the user supplied verbatim: structure may be compressed for robustness, a user-authored payload never.
Put a verbatim user payload EXACTLY into verbatimInput and keep the text at intent level. Never paraphrase, summarize or truncate the payload into the text. When the source run typed it, copy verbatimInputSource from the exact successful write for the same field and action, never from another write or a guessed ambiguous source.
Setup and action steps are executable user intent for ${isMobile ? 'app launch, ' : ''}navigation, field entry, selection or command steps.
${MINI_FLOWS}
${RISKY_TRANSITIONS}
Never put two state-changing interactions into one step: a second field-to-value assignment, another selection, or an extra click, apply or confirm after an entry is a step of its own, because each interaction can change what is shown next.
${IN_APP_PATH}
${DISABLED_CONTROLS}
${NO_OBSERVATIONS}
Verify steps state an outcome-focused intent. Include exact facts saved with log_observation purpose "include_in_plan" only when they are a future input, a stable locator, an expected outcome or a fixed price or amount.
NEVER include coordinates, tool names, ${isMobile ? 'platform' : 'browser'} automation details or keystroke arrays.
For relative dates use only the relative term ("tomorrow"), never a resolved calendar date.
For values that must be unique per run, ${UNIQUE_VALUES}. Never hard-code example values for unique fields. Steps must read like user instructions.${buildVerifyCriteriaGuidance()}`;
}

// ---- The prompt ----

export function buildDraftTestPlanPromptSection({ isMobile = false } = {}): string {
  // The shared rules carry no dash of their own, so that they can be list items here and plain
  // lines in `buildStepTextGuidance`. The item on one interaction per step points to "the two
  // allowances below", so `MINI_FLOWS` has to stay behind it. `isMobile` changes only where a
  // reconstructed flow begins: at the app's launch screen or in a blank browser.
  return (
    section(
      'TEST PLAN FORMAT',
      '- Title: 3-5 words max. Use abbreviations, and no words that merely restate the act of testing.',
      '- When the user asks for a reusable test plan or flow, `assistant_v2_report` includes `draftTestCase` with executable steps, unless the flow was blocked before it could be observed.',
      `- A completed exploration must produce a plan. When you finish with status ok or done after exercising a flow, include a \`draftTestCase\` that reconstructs the flow from ${isMobile ? 'the app launch screen' : 'a blank browser'} to the verified outcome. The plan is the run's primary deliverable. Only discovery or mapping runs, and runs blocked before the flow was observable, may omit it.`,
      '- One interaction per step: each state-changing interaction (a selection, a field-to-value assignment, a click that advances the flow, a confirmation) is its own step. Split every chain; the only exceptions are the two allowances below.',
      '- Setup and action steps are executable intents, not transcript summaries. Use exact values only when they are stable inputs or values generated for the test.',
      '- A payload that the user supplied verbatim goes whole into `verbatimInput`. Copy `verbatimInputSource` from the exact successful source write for the same field and action. Only inputRole "user_supplied_payload" is eligible; omit credential identifiers and missing, conflicting or ambiguous bindings.',
      `- ${MINI_FLOWS}`,
      `- ${RISKY_TRANSITIONS}`,
      `- ${IN_APP_PATH}`,
      `- ${DISABLED_CONTROLS}`,
      `- ${NO_OBSERVATIONS}`,
      '- Verify steps are an outcome-focused intent plus a criteria list with exactly ONE criterion. Write several outcomes as sequential verify steps. Text and check never repeat each other verbatim.',
      '- Focus criteria on data created or changed during the test. Use strict:true for test-data checks and strict:false for generic UI state.',
      `- An exact literal in a check (a quoted string, an exact number or count, an exact URL) becomes the criterion's \`expectedValue\`; vague checks have none. ${KEEP_PINS}`,
      '- Never quote transient UI text from memory. Quote only text that you typed yourself and tokenized values that you generated.',
    ) +
    section(
      'DYNAMIC VALUES',
      `- Use tokens only for fields that must differ between runs to avoid collisions: ${UNIQUE_VALUES} (the runtime fills in a fresh deliverable inbox on each replay).`,
      '- Criteria reference the same token as the action step. Never put an observed value in parentheses beside a token, and never hard-code example values for unique fields.',
      '',
      'Write test dates that you generate as relative terms, and keep a relative date that the user gave relative. Use a resolved calendar date only when the user asked for a specific date. A format-constrained field that needs no uniqueness gets the literal valid value that worked, or a description of the required format. Use no uniqueness tokens for phone, postal-code, date, currency or other format-validated fields, unless uniqueness is the reason the field exists.',
      '',
      'Write static values (button labels, fixed counts, prices, amounts) exactly only when they are still visible, were typed by you or were saved with `log_observation`. Use a full URL only in the initial step that reaches the app (opening the site, the login page or a deep entry point the user supplied), and write every later navigation as the in-app path.',
      '',
      'Every observation logged with purpose "include_in_plan" must appear in the draft plan, with its exact quoted or value literals or its full fact text: future inputs and stable locators in setup or action steps, only where they are needed to execute them; expected outcomes and fixed prices or amounts in verify steps or criteria. "context_only" observations serve recall and need not appear.',
    )
  );
}
