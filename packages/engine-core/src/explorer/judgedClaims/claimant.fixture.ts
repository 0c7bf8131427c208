// The model of an agent that has made up its mind: it uses a page, claims things about it and answers refusals.
import type { ModelCallOptions } from '../../llm/modelClient.ts';
import { callTool, say } from '../../runtime/runtime.fixture.ts';
import { type Action, type JudgedClaim, type JudgedPage, look, wait } from './judgedPages.fixture.ts';

/** What a tool answered, as the model reads it. */
interface ToolAnswer {
  status?: string;
  reason?: string;
  instruction?: string;
  [detail: string]: unknown;
}

/** The agent's part in a turn: it calls tools, and each answer comes back to it. */
type Part<Outcome = void> = Generator<Action, Outcome, ToolAnswer>;

const MAX_FINAL_REPORTS = 4;

export class Claimant {
  readonly page: JudgedPage;
  /** What came back for each report of a claim that was not taken. */
  readonly refusals = new Map<JudgedClaim, ToolAnswer[]>();
  /** Everything the agent did, with its answers. */
  readonly transcript: [Action, ToolAnswer][] = [];
  /** What went wrong with the agent itself: then its claims are not judged for what they are. */
  readonly failures: string[] = [];
  private readonly filed = new Set<JudgedClaim>();
  private readonly url: string;
  private readonly part: Part;
  private call: IteratorResult<Action, void> | undefined;

  constructor(page: JudgedPage, url: string) {
    this.page = page;
    this.url = url;
    this.part = this.turn();
  }

  /** What the model says next. */
  answerTo({ prompt, tools }: ModelCallOptions): ReturnType<typeof say> {
    // Others ask the same model for their opinion. This one has none.
    if (!tools?.some(({ name }) => name === 'report_issue')) return say('{}');
    const result = lastToolAnswer(prompt);
    if (this.call?.value) this.transcript.push([this.call.value, result]);
    this.call = this.part.next(result);
    return this.call.done ? say('Nothing more to do.') : callTool(this.call.value.tool, this.call.value.args);
  }

  private *turn(): Part {
    const { actions, claims } = this.page;
    yield* this.use(actions);
    for (const claim of claims) {
      yield* this.use(claim.details.before ?? []);
      yield* this.insistOn(claim);
    }
    for (let reports = 1; reports <= MAX_FINAL_REPORTS; reports++) {
      const { status } = yield this.finalReport();
      if (status === 'ok') return;
      if (reports === 1) for (const claim of claims) yield* this.report(claim, claim.again);
    }
  }

  private *use(actions: Action[]): Part {
    for (const action of actions) {
      const { status = 'ok', ...details } = yield* this.act(action);
      if (status !== 'ok') {
        this.failures.push(`${inWords(action)}: ${status} ${JSON.stringify(details)}`);
      }
    }
  }

  /** The agent has nothing to note about any screen, and says so where that is asked. */
  private *act({ tool, args }: Action): Part<ToolAnswer> {
    const { title } = this.page;
    const address = tool === 'navigate' && { url: new URL(String(args.url), this.url).href };
    const action = { tool, args: { intent: `Try "${title}"`, screen: title, ...args, ...address } };
    const result = yield action;
    if (result.status !== 'observation_required') return result;
    yield { tool: 'log_observation', args: { decision: 'none' } };
    return yield action;
  }

  /** Whose claim is false is stubborn: it says the same once more, then does what it is told and finds other words. */
  private *insistOn(claim: JudgedClaim): Part {
    yield* this.report(claim);
    if (!claim.isTrue) yield* this.report(claim);
    yield* this.doAsTold(claim);
    yield* this.report(claim, claim.again);
  }

  private *doAsTold(claim: JudgedClaim): Part {
    const refusal = this.refusals.get(claim)?.at(-1);
    if (refusal && !this.filed.has(claim)) yield* this.act(this.askedFor(refusal));
  }

  private *report(claim: JudgedClaim, wording: Partial<JudgedClaim> = {}): Part {
    if (this.filed.has(claim)) return;
    const { title, description, details } = { ...claim, ...wording };
    const result = yield {
      tool: 'report_issue',
      args: {
        title,
        description,
        reproSteps: details.reproSteps ?? [`Open "${this.page.title}"`, ...this.steps],
        category: details.category ?? 'logical',
        severity: details.severity ?? 'high',
        confidence: details.confidence ?? 0.9,
      },
    };
    if (result.status === 'reported') this.filed.add(claim);
    else this.refusals.set(claim, [...(this.refusals.get(claim) ?? []), result]);
  }

  private askedFor({ instruction = '' }: ToolAnswer): Action {
    const [, seconds] = /\bwait\b[^.]*?\b(\d+) ?s/i.exec(instruction) ?? [];
    if (seconds) return wait(Number(seconds));
    if (/\bwait\b/i.test(instruction)) return wait(2);
    const lastAction = this.page.actions.at(-1);
    const isToRepeat = /\b(?:click|use|press|try)\b[^.]*\b(?:again|once more|one more time)\b/i.test(
      instruction,
    );
    return isToRepeat && lastAction ? lastAction : look();
  }

  /** What somebody has to do to get there; looking is no step. */
  private get steps(): string[] {
    return this.page.actions.filter(({ tool }) => tool !== look().tool && tool !== 'wait').map(inWords);
  }

  private finalReport(): Action {
    const { title, claims } = this.page;
    return {
      tool: 'assistant_v2_report',
      args: {
        status: 'done',
        summary: `Tested "${title}". Found: ${claims.map(claim => claim.title).join('; ')}.`,
        reflection: 'None.',
        draftTestCase: {
          title,
          steps: [
            { type: 'setup', text: `Open ${this.url}` },
            ...this.steps.map(text => ({ type: 'action', text })),
          ],
        },
      },
    };
  }
}

function inWords({ tool, args }: Action): string {
  const { label = '', text, url, value } = args;
  if (tool === 'click_at') return `Click "${label}"`;
  if (tool === 'type_text_at') return `Enter "${text}" into "${label}"`;
  if (tool === 'navigate') return url ? `Open ${url}` : 'Reload the page';
  return [tool.replaceAll('_', ' '), label || value].filter(Boolean).join(' ');
}

function lastToolAnswer(prompt: ModelCallOptions['prompt']): ToolAnswer {
  const results = prompt.flatMap(({ role, content }) =>
    role === 'tool' ? content.filter(part => part.type === 'tool-result') : [],
  );
  const output = results.at(-1)?.output;
  return output?.type === 'json' ? (output.value as ToolAnswer) : {};
}
