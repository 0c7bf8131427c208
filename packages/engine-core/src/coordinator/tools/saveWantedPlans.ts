// "Test this and save it as a plan": nobody has to press the button on the card, and no model has to remember it.
import type { ChatSession } from '@zorvanta/shared-types';
import type { FindingsMessageArgs, TestedArea } from '../../contracts/checkpoints.ts';
import { messageOf } from '../../errors/errorText.ts';
import { cardsOf } from '../chat/cards.ts';
import { emitCoordinatorMessage } from '../conversation/notices.ts';
import { collectPriorDraftSteps, holdsDraft } from '../findings/drafts.ts';
import { hasItsPlan, wantsPlan } from '../hearing/askedFor.ts';
import type { LeadAgent } from '../lead.ts';
import { distinctName } from '../project/areaNames.ts';
import type { CoordinatorTurn } from '../turn.ts';
import { savePlan } from './saveTestPlan.ts';

/** Those on the card that somebody has carried out. It shows them as saved, and what the model has saved by itself, too. */
export async function saveWantedPlans(runtime: LeadAgent, session: ChatSession): Promise<void> {
  const { turn, baseDeps, sessionId } = runtime;
  const card = latestCard(turn);
  if (!card) return;
  const byModel = [...turn.savedPlans];
  // The model may have saved what was meant, or ask for it. Or it only says so.
  const isLeft = turn.savesEarlier && byModel.length === 0 && !turn.isPaused;
  const isWanted = turn.cardToComplete ? wantsPlan(runtime) : isLeft;
  const saved: Record<string, string> = {};
  let obstacle = 'Nobody has carried out its steps.';
  for (const [place, area] of card.areas.entries()) {
    const { draft_steps: draft = [], is_untried } = area;
    const others = collectPriorDraftSteps(card.areas.filter(other => other !== area));
    const known = byModel.find(({ steps }) => holdsDraft(steps, draft, others));
    if (known) saved[place] = known.id;
    if (known || card.saved[place] || !isWanted || draft.length === 0 || is_untried) continue;
    const { planId, error } = await saveDraft(runtime, session, area, card.areas);
    if (planId) saved[place] = planId;
    else obstacle = error;
  }
  if (Object.keys(saved).length === 0) {
    if (!isWanted || byModel.length > 0 || Object.keys(card.saved).length > 0) return;
    const text = `I have saved no test plan. ${obstacle}`;
    return emitCoordinatorMessage(runtime, session, text);
  }
  if (turn.cardToComplete?.record.notTested.length === 0) await hasItsPlan(runtime);
  const message = await baseDeps.chatRepo.changeMessage(sessionId, card.id, stored => {
    const args = stored.actionArgs as unknown as FindingsMessageArgs;
    const savedPlanIdsByIndex = { ...saved, ...args.savedPlanIdsByIndex };
    return { ...stored, actionArgs: { ...args, savedPlanIdsByIndex } };
  });
  if (message) runtime.emit('message:added', { sessionId, message });
}

interface LatestCard {
  id: string;
  areas: readonly TestedArea[];
  /** Ids of plans, by the place of their area. */
  saved: Readonly<Record<string, string>>;
}

/** "Save that as a plan" is about one of an earlier turn. */
function latestCard({ cardToComplete, messages }: CoordinatorTurn): LatestCard | undefined {
  if (cardToComplete) return { id: cardToComplete.id, areas: cardToComplete.record.areas, saved: {} };
  const message = messages.findLast(each => cardsOf([each], 'findings')[0]);
  const [card] = message ? cardsOf([message], 'findings') : [];
  return card && { id: message!.id, areas: card.data.tested_areas, saved: card.savedPlanIdsByIndex ?? {} };
}

async function saveDraft(
  runtime: LeadAgent,
  session: ChatSession,
  { name, draft_title = name, draft_steps = [] }: TestedArea,
  areas: readonly TestedArea[],
): Promise<{ planId?: string; error: string }> {
  try {
    const plans = (await runtime.baseDeps.testPlanV2Repo?.list?.(session.projectId)) ?? [];
    const title = distinctName(
      draft_title,
      plans.map(plan => ({ label: plan.title })),
    );
    const others = areas.map(area => area.name).filter(other => other !== name);
    // The card shows all that they upload.
    const steps = draft_steps.map(({ area: _, fileAssets = [], ...step }) => ({ ...step, fileAssets }));
    const { planId, error } = (await savePlan(runtime, session, { title, steps }, others)).response;
    return { ...(typeof planId === 'string' && { planId }), error: error ?? '' };
  } catch (error) {
    return { error: messageOf(error) };
  }
}
