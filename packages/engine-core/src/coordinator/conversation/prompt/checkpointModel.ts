import { section } from '../../../prompts/section.ts';
import type { LeadSession } from './leadSession.ts';

/** What the agent lays before the user. The fields explain themselves in the tool `present_checkpoint`. */
export const buildCheckpointModel = ({
  canRetestOnPhoneView,
}: Pick<LeadSession, 'canRetestOnPhoneView'>): string =>
  section(
    'CHECKPOINT MODEL',
    '### Scope Checkpoint (after discovery, before testing)',
    '- Everything in it was seen or named by the user: `discoveredAreas` holds the addresses, the controls and what asks for a login. What lies behind the login belongs to the scope, too.',
    '- Ask for a test account in `needs` if there is a login or sign-up and AVAILABLE CREDENTIALS lists no account, and only then. The user may leave the fields empty.',
    '- Plan with what there is: what cannot be tested goes into `skip`, and no goal begins with "if".',
    '- One plan at most registers an account: the address for it works once.',
    '### Plan Checkpoint',
    'Only if the user wants to see plans before anything is tested. A scope holds its plans already.',
    '### Findings Checkpoint (after testing, before final report)',
    "- One tested area for each Explorer, under its label. Your agents' issues, plans and coverage are added by themselves: invent none.",
    '- What a summary tells of a malfunction weighs as much as a filed issue. An area that was blocked or broke off is not tested, whatever it has shown until then.',
    canRetestOnPhoneView &&
      '- If menus, tables or forms were tested that look different on a phone, and nobody has looked, suggest the same at 390×844.',
    '- If APP MAP knows states that no test has reached, such as a refunded order, suggest what would open them, as a question: an endpoint, test data, an admin page, a sandbox.',
    '- To change a plan that stands on a card, present it again with all its steps in `draft_steps`.',
  );
