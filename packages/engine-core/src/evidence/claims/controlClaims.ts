// Claims that a control does nothing, held against what was clicked.
import type { ClickTarget } from '../../contracts/browserService.ts';
import type { ClickRecord, EvidenceAction } from '../../contracts/loop.ts';
import { classifyLoopBlockTarget, targetSignature } from '../loopBlockAttribution.ts';
import { followedBy, normalizeNegativeStateText } from './claimText.ts';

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
  /\b(?:internal )?server error\b/,
  /\b(?:http|status|error)(?: code| of| with| status){0,2}:? [45]\d\d\b/,
  /\b[45]\d\d (?:errors?|responses?|status|internal)\b/,
  /\brequests? (?:fail(?:s|ed)?|is failing|are failing)\b/,
  /\bfail(?:ed|ing) requests?\b/,
];

/** Whether the claim is about an answer of the server, which the events of an action tell of. */
export function describesFailedRequest(text: string): boolean {
  const normalized = normalizeNegativeStateText(text);
  return FAILED_REQUEST.some(pattern => pattern.test(normalized));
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

/**
 * The click on a disabled control that explains why nothing happened. It explains nothing once the same control was
 * clicked while enabled, or when the claim names another control that was.
 */
export function findDisabledControlPrerequisiteAction(
  actions: readonly EvidenceAction[],
  claimText: string,
): EvidenceAction | null {
  const claim = normalizeNegativeStateText(claimText);
  if (!EXPECTED_EFFECT_MISSING.some(pattern => pattern.test(claim))) return null;
  const clicks = actions.filter(({ toolName }) => UNRESPONSIVE_CONTROL_CLICK_TOOLS.includes(toolName));
  const enabled = clicks.flatMap(({ clickTarget }) =>
    clickTarget && !clickTarget.disabled ? [clickTarget] : [],
  );
  const isAboutEnabled = enabled.some(target => !isField(target) && mentions(claim, nameOf(target)));
  return (
    clicks.findLast(({ clickTarget }, index) => {
      if (!clickTarget?.disabled) return false;
      const isNamed = nameOf(clickTarget)
        .split(' ')
        .some(word => word.length > 2 && mentions(claim, word));
      return (isNamed || !isAboutEnabled) && !wasEnabledLater(clickTarget, clicks.slice(index + 1));
    }) ?? null
  );
}

function wasEnabledLater(target: ClickTarget, later: readonly EvidenceAction[]): boolean {
  const name = nameOf(target);
  return later.some(
    ({ clickTarget }) =>
      clickTarget && !clickTarget.disabled && clickTarget.tag === target.tag && nameOf(clickTarget) === name,
  );
}

const isField = ({ tag }: ClickTarget): boolean => ['input', 'select', 'textarea'].includes(tag);
const nameOf = ({ accessibleName, text }: ClickTarget): string => wordsOnly(accessibleName || text || '');
const mentions = (claim: string, name: string): boolean =>
  name.length > 1 && ` ${wordsOnly(claim)} `.includes(` ${name} `);
const wordsOnly = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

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

/**
 * The click that refutes the claim that a control does nothing: something new could be read afterwards. Any control that
 * the claim names and that stayed without an answer may be the one that is meant.
 */
export function findAnsweredClick(
  claimText: string,
  clicks: readonly ClickRecord[],
): ClickRecord | undefined {
  if (!describesUnresponsiveControl(claimText)) return undefined;
  const claim = normalizeNegativeStateText(claimText);
  const named = clicks.filter(
    ({ clickTarget }) => !isField(clickTarget) && mentions(claim, nameOf(clickTarget)),
  );
  const latest = [...new Map(named.map(click => [nameOf(click.clickTarget), click])).values()];
  return latest.every(({ newTexts = [] }) => newTexts.length > 0) ? latest.at(-1) : undefined;
}

export function answeredClickInstruction(click?: ClickRecord): string {
  const { accessibleName, text } = click?.clickTarget ?? {};
  const news = (click?.newTexts ?? []).map(text => `"${text.slice(0, 80)}"`).join(', ');
  return `The click on "${accessibleName || text}" did have an effect. Since then the page shows ${news}. Do not report that nothing happens. If what happened is wrong, call report_issue again and say what the page shows and what it should show. Otherwise go on with the test.`;
}

/** Then the page itself keeps people away from the control, which is a fault of its own. */
const SAYS_COVERED =
  /\b(?:cover(?:s|ed|ing)?|overla(?:ys?|id|ps?|pping)|behind|obscured?|blocks?|blocked)\b/i;

/** The last click, if it never reached a control and so says nothing about the one that is said to be dead. */
export function findMissedClick(
  claimText: string,
  actions: readonly EvidenceAction[],
): EvidenceAction | undefined {
  const last = actions.findLast(({ toolName }) => UNRESPONSIVE_CONTROL_CLICK_TOOLS.includes(toolName));
  const isAbout = describesUnresponsiveControl(claimText) && !SAYS_COVERED.test(claimText);
  return isAbout && last?.error ? last : undefined;
}

export const missedClickInstruction = (click?: EvidenceAction): string =>
  `The last click never reached its control, so it does not show that the control is dead: "${click?.error}" Click it properly first. If the page leaves no way to do so, report that instead.`;
