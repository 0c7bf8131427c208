// Claims that a control does nothing, held against what was clicked.
import type { ClickTarget } from '../../contracts/browserService.ts';
import type { ClickRecord, EvidenceAction } from '../../contracts/loop.ts';
import { classifyLoopBlockTarget, targetSignature } from '../loopBlockAttribution.ts';
import { clauseAround, followedBy, normalizeNegativeStateText, wordsOnly } from './claimText.ts';

export const UNRESPONSIVE_CONTROL_CLICK_TOOLS: readonly string[] = [
  'click_at',
  'double_click_at',
  'right_click_at',
];

/** Errors that nobody has to take the agent's word for. */
export function hasHardFailureEvidence(actions: readonly EvidenceAction[]): boolean {
  return actions.some(
    ({ events }) =>
      Boolean(
        events?.consoleErrors?.length || events?.pageErrors?.length || events?.failedRequests?.length,
      ) || events?.recentWrites?.some(({ status }) => status >= 400),
  );
}

const FAILED_REQUEST = [
  /\b(?:internal )?server error\b/g,
  /\b(?:http|status|error)(?: code| of| with| status){0,2}:? [45]\d\d\b/g,
  /\b[45]\d\d (?:errors?|responses?|status|internal)\b/g,
  /\brequests? (?:fail(?:s|ed)?|is failing|are failing)\b/g,
  /\bfail(?:ed|ing) requests?\b/g,
];

/** "An empty page instead of a 404 error": there was none, which is the fault. */
const SAYS_WANTED = /\b(?:instead of|rather than|should|must|expect\w*|no|not|without)\b/;

/** Whether the claim is about an answer of the server, which the events of an action tell of. */
export function describesFailedRequest(text: string): boolean {
  const normalized = normalizeNegativeStateText(text);
  return FAILED_REQUEST.flatMap(pattern => [...normalized.matchAll(pattern)]).some(({ 0: words, index }) => {
    const end = index + words.length;
    const { clause, before } = clauseAround(normalized, index, end);
    return !SAYS_WANTED.test(before) && !/\b(?:expected|missing)\b/.test(clause);
  });
}

// ---- Disabled controls ----

const FEEDBACK = 'validation|error|message|feedback|dialog|toast|response|state change|visible change';
const EXPECTED_EFFECT_MISSING = [
  /\b(?:unresponsive|nothing happens|no-op|no op|broken)\b/,
  followedBy(
    FEEDBACK,
    60,
    "missing|absent|not appear|(?:does not|doesn't|did not) appear|not (?:shown|displayed|triggered|produced)",
  ),
  followedBy('missing|absent|no', 60, FEEDBACK),
  followedBy(
    "does not|doesn't|did not|didn't|fails? to",
    60,
    'show|display|trigger|produce|provide|respond|change|appear',
  ),
];

const SAYS_CONTROL =
  /\b(?:buttons?|controls?|links?|icons?|click\w*|press\w*|submit\w*|unresponsive|nothing happens)\b/;
/** Then the agent knows, and says that it should be otherwise. */
const SAYS_DISABLED = /\b(?:disabled|gr[ae]yed[- ]out|inactive|(?:never|not) (?:\w+ )?enabled)\b/;

/**
 * The click on a disabled control that explains why nothing happened. It explains only what the claim says of this very
 * control, and nothing once that was clicked while enabled.
 */
export function findDisabledControlPrerequisiteAction(
  actions: readonly EvidenceAction[],
  claimText: string,
): EvidenceAction | null {
  const claim = normalizeNegativeStateText(claimText);
  if (!EXPECTED_EFFECT_MISSING.some(pattern => pattern.test(claim))) return null;
  const clicks = actions.filter(
    ({ toolName, clickTarget }) =>
      UNRESPONSIVE_CONTROL_CLICK_TOOLS.includes(toolName) && clickTarget && !isField(clickTarget),
  );
  const isAboutEnabled = clicks.some(
    ({ clickTarget }) => !clickTarget!.disabled && mentionsControl(claim, clickTarget!),
  );
  const explains = ({ clickTarget }: EvidenceAction, index: number): boolean => {
    if (!clickTarget?.disabled || wasEnabledLater(clickTarget, clicks.slice(index + 1))) return false;
    if (SAYS_DISABLED.test(claim) && !clickTarget.form?.unmetRequiredFields.length) return false;
    if (mentionsControl(claim, clickTarget)) return true;
    // The control may go by another name in the claim, but then it is the one that was clicked last.
    return index === clicks.length - 1 && !isAboutEnabled && SAYS_CONTROL.test(claim);
  };
  return clicks.findLast(explains) ?? null;
}

function wasEnabledLater(target: ClickTarget, later: readonly EvidenceAction[]): boolean {
  const name = nameOf(target);
  return later.some(
    ({ clickTarget }) =>
      clickTarget && !clickTarget.disabled && clickTarget.tag === target.tag && nameOf(clickTarget) === name,
  );
}

export const isField = ({ tag }: ClickTarget): boolean => ['input', 'select', 'textarea'].includes(tag);
export const nameOf = ({ accessibleName, text }: ClickTarget): string =>
  wordsOnly(accessibleName || text || '');
export function mentionsControl(claim: string, target: ClickTarget): boolean {
  const name = nameOf(target);
  return name.length > 1 && ` ${wordsOnly(claim)} `.includes(` ${name} `);
}

export function disabledControlPrerequisiteInstruction(action?: EvidenceAction | null): string {
  const fields = action?.clickTarget?.form?.unmetRequiredFields ?? [];
  const labels = fields.map(({ label }) => label).filter(Boolean);
  return [
    'The last clicked control was disabled or inert, so a no-op click is expected browser/application behavior rather than proof that the control is broken.',
    ...(labels.length > 0 ? [`Unmet required field(s): ${labels.join(', ')}.`] : []),
    'Satisfy the prerequisite fields or verify the disabled state; only report an issue if an enabled control still fails with durable evidence.',
  ].join(' ');
}

// ---- Dead controls ----

const CONTROL = 'button|control|link|element|toggle|tab|icon';
const NOT = "(?:n't|nt| not)";
const DEAD_CONTROL = [
  /\bunresponsive\b/,
  /\bnothing happen(?:s|ed)?\b/,
  /\b(?:does|do|did) (?:absolutely )?nothing\b/,
  /\bno[- ]?op\b/,
  new RegExp(`\\bdead (?:${CONTROL})\\b`),
  /\bno (?:visible )?(?:response|reaction|effect|change|feedback)\b/,
  new RegExp(`\\b(?:does|do|did)${NOT}\\b[^.]{0,30}?\\b(?:respond|react|work|do anything)\\b`),
  new RegExp(`\\b(?:(?:is|are)${NOT}|not)\\b[^.]{0,20}?\\b(?:clickable|responding)\\b`),
  new RegExp(
    `\\b(?:${CONTROL}|menu ?item)\\b[^.]{0,40}?\\b(?:does nothing|doesn?'?t (?:work|respond|do anything)|not working|has no effect)\\b`,
  ),
];

export function describesUnresponsiveControl(text: string): boolean {
  const normalized = normalizeNegativeStateText(text);
  return DEAD_CONTROL.some(pattern => pattern.test(normalized));
}

/**
 * Whether the clicks themselves show a dead control: it is meant to be clicked, and no click on it changed the page
 * or was taken by the server.
 */
export function hasUnresponsiveControlEvidence(
  clicks: readonly ClickRecord[],
  actions: readonly EvidenceAction[] = [],
  window = 12,
): boolean {
  const { attribution, target } = classifyLoopBlockTarget(clicks, window);
  if (attribution !== 'custom-control-unresponsive' || !target) return false;
  const signature = targetSignature(target);
  const isDead = clicks
    .slice(-window)
    .filter(({ clickTarget }) => targetSignature(clickTarget) === signature)
    .every(click => click.noObservedEffect && !click.canvasDominant && !click.committedWrite);
  return (
    isDead &&
    !actions.some(
      ({ toolName, clickTarget, events }) =>
        UNRESPONSIVE_CONTROL_CLICK_TOOLS.includes(toolName) &&
        clickTarget !== undefined &&
        targetSignature(clickTarget) === signature &&
        events?.recentWrites?.some(({ status }) => status > 0 && status < 400),
    )
  );
}
