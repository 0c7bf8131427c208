// "Done: step 3 checks the total, too" and "I leave the export alone" read the same whether or not the model has done anything
// for it. Runs would pass without that check, and the user would wait for a result that never comes.
import type { ChatSession } from '@zorvanta/shared-types';
import type { ChildState } from '../../contracts/coordinator.ts';
import { isFunctionCallPart } from '../../trace/parts.ts';
import { cardsOf } from '../chat/cards.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { addInstruction, awaitsReply } from '../conversation/openConversation.ts';
import { letModelPresent } from '../findings/afterLoop.ts';
import { askedInVain } from '../hearing/askedFor.ts';
import { extractNumberedMenu } from '../hearing/numberedMenu.ts';
import { stoppedForMessage } from '../hearing/tellModel.ts';
import type { LeadAgent } from '../lead.ts';
import type { CoordinatorTurn } from '../turn.ts';

interface Duty {
  isDue(runtime: LeadAgent): boolean;
  /** To the model. */
  reminder: string;
  /** To the user, when the model only speaks of it once more. Without one the engine does it. */
  notice?: string;
}

const SAVE_THEM =
  '[No plan has been saved yet. Call save_test_plan for each test that the user wants saved, and for no other. If you have to know something first, ask with ask_user.]';

const countTested = ({ messages }: CoordinatorTurn): number =>
  cardsOf(messages, 'findings').at(-1)?.data.tested_areas.length ?? 0;

const DUTIES: readonly Duty[] = [
  {
    // At the end of the turn all are saved, and "only the second one" means one of them.
    isDue: ({ turn }) => turn.savesEarlier && turn.savedPlans.length === 0 && countTested(turn) > 1,
    reminder: SAVE_THEM,
  },
  {
    // "Make test plans of this list": without a test, nothing is left to be saved at the end of the turn.
    isDue: ({ turn }) =>
      turn.savesEarlier && !turn.hasChangedRecords && turn.childStates.size === 0 && countTested(turn) === 0,
    reminder: SAVE_THEM,
    notice: 'No test plan was saved.',
  },
  {
    // "Save that as a plan" is seen to at the end of the turn.
    isDue: ({ turn }) => turn.asksForChange && !turn.hasChangedRecords && !turn.savesEarlier,
    reminder:
      '[No saved plan, issue or note has been changed for this message, whatever you have told the user. If the user wants that and there is a tool for it, call it now, and then tell what was really changed. If you have to know something first, ask with ask_user. Otherwise tell the user in one sentence how they can do it themselves.]',
    notice: 'No saved plan, issue or note was changed.',
  },
  {
    isDue: isOnlyPromised,
    reminder:
      '[Nobody tests anything for this message, whatever you have told the user. If something is to be tested, send out an agent for it now. If you have to know something first, ask with ask_user.]',
  },
  {
    isDue: isOnlyMapped,
    reminder:
      '[Nobody has tested anything yet, whatever you have told the user: an agent has only looked around in the app. Unless the user wants no more than that, present the scope now. If you have to know something first, ask with ask_user.]',
    notice: 'Nothing was tested so far: an agent has only looked around. Write "continue" to have it tested.',
  },
  {
    isDue: isLeftLying,
    reminder:
      '[The earlier agents have stopped, and nobody works on what the user has asked for. Send out agents for what is left of it now, with what this message changes. If you have to know something first, ask with ask_user.]',
    notice: 'No agent works on this any more. Write "continue" to have it finished.',
  },
  {
    // "All plans pass" would read as if that did, too.
    isDue: ({ turn }) => turn.asksBesidesRuns && ![...turn.childStates.values()].some(isExplorer),
    reminder:
      '[The user also wants something tested for which no saved plan was run, and nobody has tested it. Send out an Explorer for that now.]',
    notice: 'Only saved plans were run for this message, and nothing else was tested.',
  },
  {
    isDue: hasStoppedRuns,
    reminder:
      '[For this message runs of saved plans were stopped, and nobody takes them up again. Send out Runners for all plans that have not run to their end, unless the user does not want them any more.]',
    notice: 'Runs of saved plans were stopped for this message. Write "continue" to have them run.',
  },
];

const isExplorer = ({ type, isEarlier }: ChildState): boolean => type === 'explorer' && !isEarlier;

/** "I test it now." What the model has looked up or saved is work of another kind. */
function isOnlyPromised({ turn, conversationTrace }: LeadAgent): boolean {
  const request = conversationTrace.findLastIndex(({ _userTurnAt }) => _userTurnAt !== undefined);
  return (
    turn.asksForTest !== undefined &&
    turn.childStates.size === 0 &&
    !extractNumberedMenu(turn.lastWord?.text) &&
    !conversationTrace.slice(request).some(({ parts }) => parts.some(isFunctionCallPart))
  );
}

/** "Your shop has five areas, and all of them work." */
function isOnlyMapped({ chat, turn }: LeadAgent): boolean {
  const children = [...turn.childStates.values()].filter(({ isEarlier }) => !isEarlier);
  return (
    turn.asksForTest !== undefined &&
    chat.pendingScope === undefined &&
    !extractNumberedMenu(turn.lastWord?.text) &&
    children.length > 0 &&
    children.every(({ intent }) => intent?.area.isDiscovery)
  );
}

/** Also "remember that …" stops agents, and "it has moved to …" answers one that cannot go on where it was. */
function isLeftLying(runtime: LeadAgent): boolean {
  const { chat, turn } = runtime;
  const children = [...turn.childStates.values()];
  return (
    (chat.isInterrupted || turn.asksForTest === 'further') &&
    !turn.findingsPresented &&
    // The areas of a new scope are tested right after this.
    turn.scopeRun !== 'due' &&
    !extractNumberedMenu(turn.lastWord?.text) &&
    children.length > 0 &&
    children.every(({ isEarlier }) => isEarlier) &&
    askedInVain(runtime) !== ''
  );
}

/** "By the way, never delete what is Petra's", after half of the regression suite. */
function hasStoppedRuns({ turn }: LeadAgent): boolean {
  const isRun = ({ type }: ChildState) => type === 'runner';
  // Alone it stands when it takes back what was asked for before.
  return (
    turn.asked.length > 1 &&
    stoppedForMessage(turn).some(isRun) &&
    ![...turn.childStates.values()].some(isRun)
  );
}

export async function seeToWhatIsAsked(runtime: LeadAgent, session: ChatSession): Promise<void> {
  for (const { isDue, reminder, notice } of DUTIES) {
    const isLeft = () => !awaitsReply(runtime) && isDue(runtime);
    if (!isLeft()) continue;
    await addInstruction(runtime, session, reminder);
    // What the user has read already stands, whether or not the model answers once more.
    await letModelPresent(runtime, session, reminder);
    if (notice && isLeft()) await emitCoordinatorMessage(runtime, session, notice);
  }
  const { chat, turn } = runtime;
  chat.isChangeOpen = turn.asksForChange && !turn.hasChangedRecords && awaitsReply(runtime);
}
