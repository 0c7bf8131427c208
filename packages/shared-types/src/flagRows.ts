/** Where a flag is read. */
export type FlagSurface =
  'engine' | 'web-tovel-edge' | 'web-tovel-node' | 'desktop-main' | 'desktop-renderer';

/** How a flag is read; `flagRegistry.ts` derives variables and polarity from it. */
export type FlagReadKind =
  | 'killSwitch-enabled'
  | 'killSwitch-disabled'
  | 'env-const-enabled'
  | 'env-const-disabled'
  | 'is-experiment-enabled'
  | 'env-direct'
  | 'compile-const';

/** What a row says beyond the usual: by default a flag is active and read by the engine. */
export interface FlagRowDetails {
  /**
   * A row without this list counts as read by the engine, so it is needed only where something
   * else reads the flag; no row below spells out 'engine'. A row has a single place for details
   * and cannot add a second list, so one array has to name all the readers: ORG_PROJECT_SHARING
   * names both web surfaces in one object. The array is readonly because the same list serves
   * several rows, and a push for one of them would change the others. A name outside FlagSurface
   * does not compile, but an empty list or a name given twice does.
   */
  surfaces?: readonly FlagSurface[];
  /**
   * The literal type leaves one way to write this: a flag in use omits the field, and false does
   * not compile. A reader can simply test it for truth, since a missing field gives undefined. A
   * deprecated flag still needs its key, reader, default and text, because the tuple requires
   * those four. Its default then tells only how the switch stands, not that anything happens:
   * VERIFY_RECONCILE_CLEAN_PASS is 'on', yet its text says that it changes nothing. The field is
   * independent of the surfaces, so one object may carry both.
   */
  deprecated?: true;
}

/**
 * The places carry the meaning, and the labels only help in an editor. Key and text are both plain
 * strings, so swapping them would still compile, and so would a key that appears twice. The
 * default has to be written out because the reader does not settle it: 'killSwitch-enabled' stands
 * with 'on' in GROUNDED_EXPECTATIONS and with 'off' in VALUE_GROUNDING_ENFORCE. The tuple must be
 * readonly, or the rows, frozen in type by `as const`, would not satisfy it. Rows have four or
 * five places; seen as a FlagRow, each can be asked for its details, which are undefined when left
 * out.
 */
export type FlagRow = readonly [
  key: string,
  read: FlagReadKind,
  defaultState: 'on' | 'off',
  gates: string,
  details?: FlagRowDetails,
];

/**
 * Three rows share this one object: RUN_DISPATCH_MUTEX, PROJECT_RUN_LOCK and
 * PROJECT_RUN_LOCK_UNSHARED. An edit here moves all three, so a flag that gains another reader
 * needs a different object in its row. The annotation is needed: without it the list would be
 * inferred as string[], and the rows that use it would fail the `satisfies` check at the end of
 * the table. These constants also have to stand above FLAG_ROWS, because the table is built as
 * soon as the module loads, and a const that is used before its own line has run throws a
 * ReferenceError.
 */
const edge: FlagRowDetails = { surfaces: ['web-tovel-edge'] };
/**
 * The details tell where a flag is read and nothing about how it stands. The two rows that use
 * this object show it: AUTH_DISABLE_EMAIL_VERIFICATION is 'off' by default and
 * PROJECT_CREDENTIAL_POOL is 'on', and both are read with 'env-direct'. Because the constant is
 * annotated as FlagRowDetails, `as const` on the table does not narrow it: the type of such a row
 * keeps its literal key, reader and default, but its surfaces remain a list of any FlagSurface.
 * Which surfaces a row has can therefore be found out from the value, not from the type.
 */
const node: FlagRowDetails = { surfaces: ['web-tovel-node'] };
/**
 * Both names belong in one list because a row takes one details object, and giving it `edge` or
 * `node` alone would leave out a reader. ORG_PROJECT_SHARING is the row that uses it. Searching
 * the lists for 'web-tovel-edge' thus finds four rows, the three with `edge` and this one;
 * searching for 'web-tovel-node' finds three, the two with `node` and this one. Such a search has
 * to look for a name within the list: comparing whole lists, or only their first entry, would miss
 * this row for 'web-tovel-node'.
 */
const edgeAndNode: FlagRowDetails = { surfaces: ['web-tovel-edge', 'web-tovel-node'] };
/**
 * Main and renderer are separate surfaces, so a flag that concerns the desktop as a whole has to
 * name both. EXTENSION_PROFILE_PERSISTENCE uses this object and is also the one row read as
 * 'compile-const'. The two facts are stated separately, in the second and the fifth place, and the
 * types do not tie them together: a desktop flag with another reader would compile just as well.
 * The engine is not in the list, so a flag that the engine reads too needs an object that names
 * all three.
 */
const desktop: FlagRowDetails = { surfaces: ['desktop-main', 'desktop-renderer'] };
/**
 * This object goes with a text that begins "Nothing any more", and in the table the two always
 * occur together. The compiler does not check that, so whoever retires a flag has to change both:
 * the text alone would leave the row counted as active, and the marker alone would leave a
 * description of something that no longer happens. Surfaces are not given, so these rows fall
 * under the usual reader, the engine. A deprecated flag of another surface would need an object of
 * its own with both fields, since the fifth place is already taken by this one.
 */
const deprecated: FlagRowDetails = { deprecated: true };

/**
 * Every behaviour switch, one line each: key, reader, default, and what the switch changes.
 * "Logged only" means that the check runs and writes a diagnostic but changes no verdict, prompt or action.
 */
// biome-ignore format: a table with one flag a line
export const FLAG_ROWS = [
  ['GROUNDED_EXPECTATIONS', 'killSwitch-enabled', 'on', 'A judge compares passed checks with the value expected from earlier runs: a change of form is healed, a change of meaning fails.'],
  ['LOOP_VISION_ESCALATION_CHAT', 'killSwitch-disabled', 'on', 'Suspected loops are checked by eye in chats with the lead agent too, not only in runs and explorations.'],
  ['PIN_PAGE_GROUNDING', 'killSwitch-disabled', 'on', 'A pinned value has to occur in the full text of the page that the step was graded on. Off saves that capture.'],
  ['ISSUE_QUOTE_GROUNDING', 'killSwitch-disabled', 'on', 'Text that an issue quotes as visible has to occur on the page when the issue is filed. Off saves that capture.'],
  ['VALUE_GROUNDING_ENFORCE', 'killSwitch-enabled', 'off', 'An unconfirmed pinned value fails its step and an unconfirmed quote rejects its issue. Off only logs both.'],
  ['RESUME_INPUT_ASK_USER', 'killSwitch-enabled', 'on', 'A child agent that lacks a file or value pauses, and the next message of the user resumes its task.'],
  ['VERIFY_REOBSERVE_WITHHOLD', 'killSwitch-enabled', 'on', 'A strict pinned check that the captures cannot confirm gets one fresh look, then a warning instead of a pass.'],
  ['BLOCKED_RUN_DRAFT_PLAN', 'killSwitch-disabled', 'on', 'An exploration stopped in a loop still hands back a draft plan made from what it did.'],
  ['VERIFY_GATED_DONE', 'killSwitch-disabled', 'on', 'A claimed success is checked against the waits that failed before it. Off trusts the claim.'],
  ['VERIFY_CONFLICT_RECONCILE', 'killSwitch-disabled', 'on', 'Nothing any more: a text that a wait did not find is a doubt for the judge of passes.', deprecated],
  ['VERIFY_AGENT_LITERAL_ABSTAIN', 'killSwitch-disabled', 'on', 'Nothing any more: a text that a wait did not find is a doubt for the judge of passes.', deprecated],
  ['VERIFY_AGENT_LITERAL_ABSTAIN_ACTION_SHAPED', 'killSwitch-enabled', 'on', 'Nothing any more: a text that a wait did not find is a doubt for the judge of passes.', deprecated],
  ['VERIFY_PLAN_LITERAL_TYPED_EQUIVALENCE', 'killSwitch-enabled', 'off', 'Nothing any more: amounts are found in every notation.', deprecated],
  ['VERIFY_PLAN_LITERAL_CRITERIA_DEGRADE', 'killSwitch-enabled', 'off', 'Nothing any more: a text that a wait did not find is a doubt for the judge of passes.', deprecated],
  ['VERIFY_LITERAL_PROVENANCE_STEP_SCOPED', 'killSwitch-enabled', 'on', 'Nothing any more: a text that a wait did not find is a doubt for the judge of passes.', deprecated],
  ['VERIFY_NOTE_REFUTES_CRITERION', 'killSwitch-enabled', 'on', 'Nothing any more: a note that denies something is a doubt for the judge of passes.', deprecated],
  ['VERIFY_STRICT_PASS_SUBSTANTIATION', 'killSwitch-enabled', 'off', 'Nothing any more: the log always counts the checks that passed without any proof.', deprecated],
  ['VERIFY_CONFLICT_NEGATION_BAIL_WITHHOLD', 'killSwitch-enabled', 'on', 'Nothing any more: a negation leaves no conflict undecided.', deprecated],
  ['VERIFY_RECONCILE_CLEAN_PASS', 'killSwitch-disabled', 'on', 'Nothing any more: no step is reconciled.', deprecated],
  ['VERIFY_PRESENCE_WAIT_FLOOR', 'killSwitch-disabled', 'on', 'On verify steps a wait for something to appear lasts at least 20 seconds instead of 5.'],
  ['ABSENCE_AWARE_VERIFY', 'killSwitch-enabled', 'on', 'Nothing any more: the judge of passes tells whether something has gone.', deprecated],
  ['GROUNDED_STATE_VERIFIER', 'killSwitch-enabled', 'off', 'Logged only: tells where reading the picture could have confirmed a value that the page text could not.'],
  ['GROUNDED_STATE_EXTRACT', 'killSwitch-enabled', 'off', 'Logged only: reads the picture without knowing the task and compares what is there with the plan.'],
  ['GROUNDED_STATE_DIFFERENTIAL', 'killSwitch-enabled', 'off', 'Logged only: reads the pictures before and after for checks of change and absence.'],
  ['GROUNDED_STATE_INCONCLUSIVE', 'killSwitch-enabled', 'off', 'Logged only: names the warning that an undecided reading would give.'],
  ['GROUNDED_STATE_FINETUNE_METRIC', 'killSwitch-enabled', 'off', 'Logged only: counts how often readings are undecided or agree, for each kind of surface.'],
  ['GROUNDED_STATE_NL_TRIGGER', 'killSwitch-enabled', 'off', 'Checks of change or absence without a pinned value are read from pictures as well.'],
  ['GROUNDED_STATE_FACTKIND_AUTHORED', 'killSwitch-enabled', 'off', 'The kind of fact written in the plan replaces the one inferred during the run.'],
  ['GROUNDED_STATE_FACTKIND_TYPING_PASS', 'killSwitch-enabled', 'off', 'After an exploration one model call gives every check of the draft its kind of fact.'],
  ['GROUNDED_STATE_UNIFIED', 'killSwitch-enabled', 'off', 'Logged only: one reading of each capture serves all comparisons of a step.'],
  ['INTERACTION_CLEARS_PRESENCE_ORACLE', 'killSwitch-enabled', 'off', 'Nothing any more: only a page that shows the text makes good a failed wait.', deprecated],
  ['CANVAS_STRATEGY', 'killSwitch-disabled', 'on', 'Agents get advice for apps that draw on a canvas, and a caveat on clicks by coordinate.'],
  ['SCREENSHOT_DIRECT_UPLOAD', 'killSwitch-disabled', 'on', 'Diagnostic screenshots go straight to object storage. Off, or after a failure, they travel inside the event.'],
  ['SCOPE_SAME_ORIGIN_LINKS', 'killSwitch-disabled', 'on', 'A clicked link may leave the paths of a scope as long as it stays on a scoped origin.'],
  ['SCOPE_SPAWN_GROUNDING', 'killSwitch-disabled', 'on', 'A scope that nobody visited or named goes back to the lead agent once and stays out of the app map.'],
  ['SAME_GOAL_ABORT', 'killSwitch-disabled', 'on', 'Repeated redirects by the supervisor without progress end the run. Off redirects until the limit.'],
  ['TARGET_CONTAINMENT', 'killSwitch-disabled', 'on', 'Keeps agents on the origin of the app under test. Off lets every navigation pass.'],
  ['INCIDENTAL_EXTERNAL_LOGIN_RECOVERY', 'killSwitch-enabled', 'on', 'Without credentials, an outside sign-in that the task does not need is left again, up to 3 times, instead of blocking.'],
  ['PIN_SUBSTANTIATION', 'killSwitch-disabled', 'on', 'A passed check fails when no page shows its pinned value. Off keeps the grade.'],
  ['PIN_CROSS_STEP_SUBSTANTIATION', 'killSwitch-disabled', 'on', 'A pinned check that was graded under an earlier step by mistake is credited to its own step.'],
  ['CHECK_TEXT_ATOM_PIN', 'killSwitch-disabled', 'on', 'Nothing any more: an address that no page shows is a doubt for the judge of passes.', deprecated],
  ['TYPED_MATCH', 'killSwitch-disabled', 'on', 'Values are compared as what they are (number, currency, country and so on) where the check says so.'],
  ['COUNTRY_EQUIV_RESCUE', 'killSwitch-disabled', 'on', 'Names and codes of one country count as equal before a pinned country fails.'],
  ['TYPED_ATOM_FLOOR', 'killSwitch-enabled', 'on', 'Nothing any more: the judge of passes compares the values of a check with the page.', deprecated],
  ['COMPLETION_EVIDENCE_FLOOR', 'killSwitch-enabled', 'off', 'A report of values that no observed page showed is demoted. Logged only while off.'],
  ['SETUP_NOTE_GROUNDING', 'killSwitch-enabled', 'off', 'A step note that claims an action nobody performed is replaced by an honest one. Logged only while off.'],
  ['GROUNDING_EPOCH_FIDELITY', 'killSwitch-enabled', 'off', 'A value that only a later capture shows turns the pass into a warning. Logged only while off.'],
  ['NOTE_CONTRADICTION_FLOOR', 'killSwitch-enabled', 'on', 'A clean run with a serious issue ends with a warning.'],
  ['TERMINAL_ERROR_FLOOR', 'killSwitch-enabled', 'on', 'An error of the app on the last page of a run caps it at a warning.'],
  ['BLIND_DOUBLE_READ', 'killSwitch-enabled', 'off', 'A second model reads each pinned value without knowing the answer; a different reading fails the check.'],
  ['NEVER_GRADED_RETRY', 'killSwitch-enabled', 'off', 'A pinned check that the grader forgot is asked for once more.'],
  ['EVIDENCE_FIDELITY', 'killSwitch-enabled', 'off', 'Full-page pictures are taken in up to four ways until one shows the whole page; a partial one is marked.'],
  ['PER_ACTION_BILLED_STEPS', 'killSwitch-enabled', 'on', 'Usage counts browser actions and verify captures. Off counts one unit for each turn of the loop.'],
  ['STEP_MARKER_FOLD', 'killSwitch-enabled', 'off', 'A run may announce a step together with its first action. Needs PER_ACTION_BILLED_STEPS.'],
  ['WARNING_CRITERION_BIND', 'killSwitch-disabled', 'on', 'Nothing any more.', deprecated],
  ['CRITERION_BIND_RESIDUAL', 'killSwitch-disabled', 'on', 'Nothing any more.', deprecated],
  ['CRITERIA_CONTAINMENT', 'killSwitch-enabled', 'on', 'Grades for checks that the plan never asked for are kept but do not count for the step.'],
  ['PLAN_OBEDIENCE', 'killSwitch-disabled', 'on', 'A click that its step rules out is questioned once, and a step for which nothing was done cannot pass.'],
  ['LOOP_VISION_ESCALATION', 'killSwitch-disabled', 'on', 'Before an unclear loop ends a run, a model looks at the screen once. Off ends it at once.'],
  ['LOOP_VISION_DIFFERENTIAL', 'killSwitch-disabled', 'on', 'Further looks are granted only for a real change, up to 12 a step. Off grants up to 4 without comparing.'],
  ['CANVAS_PIXEL_PROGRESS', 'killSwitch-disabled', 'on', 'On pages that are mostly canvas, a changed picture counts as progress.'],
  ['LOOP_URL_NOVELTY_REARM', 'killSwitch-disabled', 'on', 'Nothing any more.', deprecated],
  ['RUN_PROGRESS_BACKSTOP', 'killSwitch-disabled', 'on', 'Chats and explorations have limits of time, turns and tokens, which a judge of progress may extend.'],
  ['CLICK_AT_INTERACTIVE_DESCEND', 'killSwitch-disabled', 'on', 'A click beside a control, by at most 16 pixels, hits the control, and clicks without effect are pointed out.'],
  ['LABEL_CLICK_TWIN_COLLAPSE', 'killSwitch-disabled', 'on', 'Copies of one link, as in header and footer, count as one control when a label is clicked.'],
  ['LOOP_BLOCK_ATTRIBUTION', 'killSwitch-disabled', 'on', 'A loop of clicks on something that cannot react is not reported as a stuck page.'],
  ['CLICK_AFFORDANCE_CAPTURE', 'killSwitch-disabled', 'on', 'Clicks note whether the target has a click handler, so that a dead control can be reported.'],
  ['CLICK_EFFECT_SIGNAL', 'killSwitch-enabled', 'off', 'Looks for an effect after every click. "1" tells the agent, unset only logs, "0" does not look.'],
  ['HALT_CONCLUDING_TURN', 'killSwitch-disabled', 'on', 'A run halted at a control that does not react gets one last turn to give its verdict.'],
  ['REVISION_CRITERIA_CARRYOVER', 'killSwitch-disabled', 'on', 'A plan revision that loses every check gets those of the previous draft back.'],
  ['CREDENTIAL_GUARD', 'killSwitch-disabled', 'on', 'Agents are told not to invent logins, and issues that rest on an invented one are rejected.'],
  ['CREDENTIAL_BINDING', 'killSwitch-disabled', 'on', 'A step that names a stored account signs in with that account and no other.'],
  ['EMAIL_CODE_PROVENANCE', 'killSwitch-disabled', 'on', 'A verification code may be typed only when it stands in an e-mail read during the run.'],
  ['VERBATIM_INPUT_PIN', 'killSwitch-disabled', 'on', 'Text that the user supplied is kept in the plan and typed again character for character.'],
  ['VERIFY_ORACLE_FIDELITY', 'killSwitch-disabled', 'on', 'Checks that the user wrote and the model left out of a plan are put back.'],
  ['TYPE_NEWLINE_SAFE', 'killSwitch-disabled', 'on', 'Line breaks are typed with Shift, so that a chat field does not send half a message.'],
  ['CANVAS_TYPE_GROUNDING', 'killSwitch-disabled', 'on', 'After typing on a canvas the program checks that the text arrived; a clear miss fails the action.'],
  ['RESULT_FIRST_DISCOVERY', 'env-const-disabled', 'on', 'Discovery tests the risky areas at once. Off waits for the user to approve the scope.'],
  ['SCOPE_PROVENANCE', 'env-const-disabled', 'on', 'Areas that the user named are tested in the first pass whatever their risk. Off goes by risk alone.'],
  ['MEMORY_WRITEBACK', 'env-const-enabled', 'off', 'The lead agent may save facts for later sessions, each proven by a finished run. Without effect in this application, whose memory keeps no proofs.'],
  ['FAST_START_PROMPT', 'is-experiment-enabled', 'off', 'Explorations begin with a short first prompt.'],
  ['MINIMAL_INITIAL_CONTEXT', 'is-experiment-enabled', 'off', 'Explorations begin with little context.'],
  ['STEERING_VETO', 'env-direct', 'on', 'After a redirect by the supervisor the repeated actions are refused for a few calls.'],
  ['AUTH_DISABLE_EMAIL_VERIFICATION', 'env-direct', 'off', 'Sign-up without a confirmed e-mail, on self-hosted installations only.', node],
  ['RUN_DISPATCH_MUTEX', 'env-direct', 'off', 'A plan that is already running cannot be started again; a long idle run is replaced. Logged only while off.', edge],
  ['ORG_PROJECT_SHARING', 'env-direct', 'on', 'Members of an organisation work on its shared projects. Off limits every project to its owner.', edgeAndNode],
  ['PROJECT_RUN_LOCK', 'env-direct', 'off', 'Only one run or batch at a time in a shared project.', edge],
  ['PROJECT_RUN_LOCK_UNSHARED', 'env-direct', 'off', 'One run or batch at a time also in a project that is not shared. Needs PROJECT_RUN_LOCK.', edge],
  ['PROJECT_CREDENTIAL_POOL', 'env-direct', 'on', 'Several accounts may share one name, and each session borrows a free one. Off hides them.', node],
  ['EXTENSION_PROFILE_PERSISTENCE', 'compile-const', 'on', 'Sessions that test a browser extension keep the project\'s browser profile, so they can start signed in.', desktop],
  ['TRANSIENT_ENV_RETRY', 'killSwitch-enabled', 'on', 'An issue or block caused by a stalled network gets one more try before it ends the run.'],
  ['PREDICATE_BASIS_COMPILE', 'killSwitch-enabled', 'on', 'Checks written in prose are turned into a typed form when a plan is written. Not read in this application.'],
  ['PREDICATE_BASIS_CONSENSUS', 'killSwitch-enabled', 'off', 'Logged only: several readings that know nothing of the task have to agree. Not read in this application.'],
  ['PREDICATE_BASIS_VERIFY', 'killSwitch-enabled', 'on', 'The typed form of a check, compiled several times, is tested against the page; disagreement decides nothing. Without effect in this application, which compiles none.'],
  ['ELEMENT_STATE_GROUNDING', 'killSwitch-enabled', 'off', 'Logged only: page readings keep whether elements are disabled, checked or open. Not read in this application.'],
  ['VERIFY_CONFLICT_RECONCILE_SNAPSHOT', 'killSwitch-enabled', 'off', 'Nothing any more: the app is always looked at once more when the report comes.', deprecated],
  ['VERIFY_CONFLICT_WITHHOLD', 'killSwitch-enabled', 'off', 'Nothing any more: a text that a wait did not find is a doubt for the judge of passes.', deprecated],
  ['RUN_COMPLETENESS_ALL_STATUSES', 'killSwitch-enabled', 'on', 'Failed runs too have to account for every step; steps not reached are listed as skipped.'],
  ['ZERO_GRADE_VERIFY_BOUNCE', 'killSwitch-enabled', 'on', 'A passed verify step without a single grade sends the report back once.'],
] as const satisfies readonly FlagRow[];
