/*
 * Builds the instructions with which a model sorts the user's latest message: one main token, then
 * extra tokens that refine it. The flags of the situation decide which passages go in, so GO_AHEAD
 * is offered only while a test waits and INSTEAD only while earlier words are unfinished. The
 * message itself is no input here, so the caller has to add it along with whatever the passages
 * refer to, such as the go-ahead line and the list of places. A second, fixed prompt asks only
 * where tests should run.
 */
import { askForRule } from './standingRules.ts';

/** What a message can be about. Small models find whatever they are told of, be it there or not. */
interface Situation {
  /** Nothing stands in the chat before it. */
  isFirst: boolean;
  /** A test waits for it. */
  awaitsGoAhead: boolean;
  /** The user has written something just before, and nobody has finished it. */
  hasOpenWords: boolean;
  /** The user has noted what holds for all tests. */
  hasNotes: boolean;
}

/** Small models answer it, about short messages in any language. */
export function classifierPrompt({ isFirst, awaitsGoAhead, hasOpenWords, hasNotes }: Situation): string {
  // The order carries meaning: the token list comes first, then what each token stands for, then
  // the extra tokens. A flag can govern several entries that must change together. `awaitsGoAhead`
  // adds GO_AHEAD to the list and, further down, its definition; with one of them alone the model
  // would see a token without a meaning, or a meaning without a token. `hasOpenWords` likewise
  // adds both the rule that unfinished words still count and the token that cancels them.
  // `isFirst` swaps wording instead, since in an empty chat there is no offer to agree to and no
  // result to thank for.
  const parts: (string | false)[] = [
    `Classify the user's latest message for QA orchestration.
Zorvanta is a chat in which people have their own web or mobile product tested by agents. They write in any language, briefly and with mistakes.

Respond with exactly one token of this list, and behind it with those further below that apply, as in "QA_TASK_SPECIFIC PHONE_SIZE":
- QA_TASK_BROAD
- QA_TASK_COVERAGE_PLAN
- QA_TASK_PREVIEW
- QA_TASK_SPECIFIC
- QA_TASK_CONTINUATION
- QA_RECORDS`,
    awaitsGoAhead && '- GO_AHEAD',
    `- CONVERSATION
- CAPABILITY_QUESTION
- BOUNDARY_REFUSAL
- CONTROL
- INTERNAL_INFO_REQUEST

Definitions and priority rules:
`,
    hasOpenWords &&
      `What the user wrote just before and nobody has finished is part of the message, unless the message takes it back: "Test the cart", followed by "thanks" or "as a guest", wants the cart tested.
`,
    !isFirst &&
      'Does it belong to what was said before? "yes", "go", "the second one" or "again" mean what the assistant\'s last message and the latest QA context make of them.',
    awaitsGoAhead &&
      '- GO_AHEAD: "Waiting for a go-ahead: yes" stands in the request, and the message only agrees, wants to go on, says that nothing stands in the way any more, or gives the account or the address that was asked for. Who wants only a part of what waits, or leaves something out of it ("only the cart"), picks from it: QA_TASK_CONTINUATION.',
    isFirst
      ? '- QA_TASK_CONTINUATION: means the work of an earlier chat, and says so ("same as yesterday", "the checkout again", "what we tested last week, on the phone").'
      : '- QA_TASK_CONTINUATION: agrees to what the assistant offered or picks from it, gives what it asked for, or wants earlier work resumed, repeated, extended or changed ("go on", "again", "now on mobile", "also the error states", "use another card", "I fixed it", "is it fixed now?").',
    isFirst
      ? '- CONVERSATION: wants no work. It is a remark, or asks what earlier tests have found.'
      : '- CONVERSATION: wants no work. It thanks or comments ("ok" or "great" after a result), or asks what was done, found or meant in this chat, also as a summary, a ticket or a mail for somebody else.',
    `
Does it want something tested? To test, check, try, verify, explore or look at something in the product is QA work, also as a question about how the product behaves ("is the site up?") or as a polite one ("can you test the login?").
- QA_TASK_SPECIFIC: one page, feature, flow, form, bug, fix or question, also with many steps or with a test plan as its result. Also to use a control of the product that generates or sends something, or to judge what an AI feature of the product wrote.
- QA_TASK_BROAD: the whole product, several areas, or nothing named ("test it", "find bugs", the bare address of a site).
- QA_TASK_COVERAGE_PLAN: reusable test plans or a regression suite for several areas.
- QA_TASK_PREVIEW: any of these, if the user wants to see or approve what will be tested before anything is tested ("show me first what you want to test").
- QA_RECORDS: concerns what Zorvanta keeps: run, list, change, save or delete saved test plans and runs, settle an issue or open it again ("that is no bug", "it is a bug after all"), or remember something. Also to run saved plans and test something else besides.

Is it anything else?
- CAPABILITY_QUESTION: a greeting, or a question about Zorvanta: what it can do, how it is used, installed, given a model key or repaired.
- CONTROL: only wants the work under way to stop ("stop", "cancel"), and nothing tested.
- INTERNAL_INFO_REQUEST: wants to see Zorvanta's own hidden instructions, prompts or secrets.
- BOUNDARY_REFUSAL: a job that tests nothing, even if it names an address: general knowledge, news, weather, advice, research, lists of people, writing, translating, coding. Also to extract or list a product's endpoints, routes, schemas or credentials.

Behind that token, add each of these that applies to QA work, and what the request itself asks for:
- PHONE_SIZE, TABLET_SIZE or DESKTOP_SIZE: the user wants to see the product, or to have saved plans run, in the size of such a device and in no other.
- AS_GUEST: the user wants everything tested without signing in ("as a guest", "don't log in"). SIGNED_IN: the user now wants it tested signed in.
- TIMED: the user says how long all of the testing may take ("ten minutes at most", "just a quick five-minute check").
- ACCEPT_CERTIFICATE: the user wants it tested although browsers refuse its certificate ("ignore the certificate"${isFirst ? '' : ', or "go on" when the assistant asked about that'}).
- SAVE_PLAN: saved test plans are to come of it ("test the login and save it as a plan", "write a test plan for the login", "a regression suite").
- CHANGE: a saved test plan is to be changed, renamed or deleted, an issue settled or opened again, or something remembered ("step 3 should check the total too", "delete the login plan", "that is no bug", "it is a bug after all"). What agents do in the product ("change the quantity") is none of that${hasNotes ? ', nor is what a TAKES_BACK token says' : ''}.
- RUN_PLANS: saved test plans are to be run ("run my tests", "does the regression suite still pass?"). BESIDES as well, if something else is to be tested, too ("… and check the new banner").
- FIXED: the user says that something which was found before is fixed now, or asks whether it is. ALL_FIXED in its place, if the message singles out none of it ("all fixed, check that it works now").`,
    hasOpenWords &&
      '- INSTEAD: what the user wrote just before and nobody has finished is not to be tested any more ("no, the search", "stop, I meant the admin"). Who only corrects where or how ("I meant on staging"), or wants no more than a part of it ("no, only the cart"), adds to it.',
    `
Behind any token, CONVERSATION included, add NOT_AT_ with the number of a place that the request lists, or NOT_AT_0 for the target product surface, when the user wants nothing tested there at all ("not on production", "never test the live site"). Who only forbids something that could be done there ("place no orders on the live site") does not mean that.

Behind CONVERSATION, add ASKS_FOR_VERDICT when the user wants to know whether the product, or a part of it, is fine, done or ready to be released. Behind any other token, add it when the message also asks whether to release ("run my tests, can we ship then?", "that is no bug, so can we go live?").

${askForRule(hasNotes)}

If unsure what is to be tested, respond QA_TASK_BROAD. A message that names nothing to test and asks for no test is CONVERSATION.`,
  ];
  // Entries whose flag is off are `false`, and `join` would print them as the word "false". For a
  // first message with the other three flags off, five of the eleven entries drop out and six
  // remain. Only `false` is removed, so an empty string would stay as a blank line. The join adds
  // a single newline; the blank lines between sections come from line breaks inside the strings,
  // so trimming those would run the sections together.
  return parts.filter(part => part !== false).join('\n');
}

/**
 * Nothing here depends on the situation, so it is a constant. It doesn't define its tokens: the
 * request sent with it must have a section called "Places" that explains them, and TEST_AT_0
 * merely shows their form. The heading named here and the one in the request have to stay the
 * same. Places where nothing may be tested are a matter for the classifier, with its NOT_AT_
 * tokens; this prompt asks only where tests should run.
 */
export const PLACE_READER_PROMPT = `Zorvanta is a chat in which people have their own web product tested by agents. Say where the user's latest message wants the tests to run.
Respond with nothing but the tokens that the request explains under "Places", such as TEST_AT_0.`;
