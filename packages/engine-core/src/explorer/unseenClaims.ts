// Claims about something that the agent must have seen on a page or in its events, and that was not there.
import { readableTexts } from '../actions/readableTexts.ts';
import type { EnvState } from '../contracts/browserService.ts';
import type { EvidenceAction } from '../contracts/loop.ts';
import { statedFault } from '../evidence/claims/claimText.ts';
import { describesFailedRequest, hasHardFailureEvidence } from '../evidence/claims/controlClaims.ts';
import { amountsSaidToBeShown, findRightAmount, showsAmount } from '../evidence/claims/shownAmounts.ts';
import type { ClaimArgs } from '../evidence/negativeStateEvidence.ts';
import type { ExplorerRuntime } from './explorerRuntime.ts';
import { readShownPages } from './shownPages.ts';

/**
 * The reason is a short code, and the instruction is the full text that says what to do before the
 * issue may be reported.
 */
interface UnseenClaim {
  reason: 'amount_is_right' | 'amount_never_shown' | 'failure_unconfirmed';
  instruction: string;
}

/**
 * Runs its checks in a fixed order and returns the first hit: a failure that nothing confirms, an
 * amount that is already right, then an amount that no page showed. `undefined` means that none of
 * them found anything, or that there was too little to judge by.
 */
export async function findUnseenClaim(
  runtime: ExplorerRuntime,
  args: ClaimArgs,
  page: EnvState,
  actions: readonly EvidenceAction[],
): Promise<UnseenClaim | undefined> {
  const fault = statedFault(args);
  // Stands before the canvas check, because a failure can also be confirmed by the actions,
  // whereas the amounts can only be looked up in the text of a page.
  if (describesFailedRequest(fault) && !mayHaveFailed(page, actions)) {
    return { reason: 'failure_unconfirmed', instruction: UNCONFIRMED_FAILURE };
  }
  if (page.canvasDominant) return undefined;
  const right = findRightAmount(fault, readableTexts(page.aiSnapshot ?? ''));
  if (right) {
    return {
      reason: 'amount_is_right',
      instruction: `The page shows ${right.amount} at "${right.label}", which is the amount that the issue asks for. Look at the page again, and report the issue only for an amount that is wrong on it.`,
    };
  }
  const amounts = amountsSaidToBeShown(fault);
  if (amounts.length === 0) return undefined;
  const earlier = await readShownPages(runtime);
  // Without the earlier pages nobody can say that an amount was never shown, so the claim stands.
  // An empty list passes this line, and the current page alone decides.
  if (!earlier) return undefined;
  const pages = [...earlier, page.aiSnapshot].join('\n');
  const unseen = amounts.filter(amount => !showsAmount(pages, amount));
  if (unseen.length === 0) return undefined;
  return {
    reason: 'amount_never_shown',
    instruction: `The issue says that the page shows ${unseen.join(' and ')}, but no page of this session has shown that. Read the amounts on the page again. Report the issue only if they are wrong, with the exact amounts that you see.`,
  };
}

const UNCONFIRMED_FAILURE =
  'The issue is about a failed request or a server error, but none of the latest actions had one in its `events`, and the page shows no error. If you saw it earlier, repeat the step and report the issue right after it. Otherwise do not report it.';

/** They send requests of their own, of which the events do not tell. */
const OWN_REQUESTS: readonly string[] = ['http_request', 'run_js'];
/**
 * A status code counts only inside a heading: `heading "503"` matches, a table cell with 450 does
 * not, and neither does 1500, as the word boundaries ask for exactly three digits.
 */
const SAYS_FAILURE =
  /\b(?:errors?|failed|failure|went wrong|unavailable|not found|(?:does not|doesn't|no longer) exists?)\b|heading "[^"]*\b[45]\d\d\b/i;

/**
 * One sign is enough: a hard failure among the actions, a tool that sends its own requests, or
 * failure words on the current page or in the snapshot of an action.
 */
const mayHaveFailed = ({ aiSnapshot }: EnvState, actions: readonly EvidenceAction[]): boolean =>
  hasHardFailureEvidence(actions) ||
  actions.some(({ toolName }) => OWN_REQUESTS.includes(toolName)) ||
  [aiSnapshot, ...actions.map(({ pageSnapshot }) => pageSnapshot)].some(text =>
    SAYS_FAILURE.test(text ?? ''),
  );
