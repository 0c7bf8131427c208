// Calls the tools that `inPage/` keeps in the documents under test.
import { readFileSync } from 'node:fs';
import type { BrowserContext, ElementHandle, Frame, Page } from 'playwright-core';
import type { PageTools } from '../inPage/index.ts';
import { withLimit } from './limits.ts';

type ToolName = keyof PageTools;
type Tool<Name extends ToolName> = PageTools[Name] extends (...args: infer Args) => infer Answer
  ? { args: Args; answer: Awaited<Answer> }
  : never;
type ElementTool<Name extends ToolName> = Tool<Name>['args'] extends [element?: infer _, ...rest: infer Rest]
  ? Rest
  : never;

const ANSWER_LIMIT_MS = 5_000;

let script: string | undefined;

/** The bundle of `inPage/`; `scripts/inPageBuild.ts` makes it. */
function pageToolsScript(): string {
  script ??= readFileSync(new URL('../../dist/inPage.js', import.meta.url), 'utf8');
  return script;
}

export async function installPageTools(context: BrowserContext): Promise<void> {
  await context.addInitScript({ content: pageToolsScript() });
}

interface ToolCall {
  name: string;
  args: unknown[];
}
type PageWithTools = { zorvantaPageTools?: Record<string, (...args: unknown[]) => unknown> };

// These two run in the page. They answer nothing where the tools are missing, so that they can be installed.
const callTool = async ({ name, args }: ToolCall) => {
  const { zorvantaPageTools: tools } = globalThis as PageWithTools;
  return tools && { answer: await tools[name]!(...args) };
};
const callElementTool = async (element: unknown, { name, args }: ToolCall) => {
  const { zorvantaPageTools: tools } = globalThis as PageWithTools;
  return tools && { answer: await tools[name]!(element, ...args) };
};

/** Asks a tool in the main document of a page, or in one of its frames. */
export async function askPage<Name extends ToolName>(
  page: Page | Frame,
  name: Name,
  ...args: Tool<Name>['args']
): Promise<Tool<Name>['answer']> {
  const ask = () => page.evaluate(callTool, { name, args });
  return inTime(name, ask, async () => page);
}

/** Asks a tool whose first parameter is an element, or one without any in the document that the element belongs to. */
export async function askElement<Name extends ToolName>(
  element: ElementHandle,
  name: Name,
  ...args: ElementTool<Name>
): Promise<Tool<Name>['answer']> {
  const ask = () => element.evaluate(callElementTool, { name, args });
  return inTime(name, ask, () => element.ownerFrame());
}

async function inTime<Name extends ToolName>(
  name: Name,
  ask: () => Promise<{ answer: unknown } | undefined>,
  findDocument: () => Promise<Page | Frame | null>,
): Promise<Tool<Name>['answer']> {
  const work = async () => {
    const reply = await ask();
    if (reply) return reply;
    // The document is older than the tools' script.
    await (await findDocument())?.evaluate(pageToolsScript());
    return ask();
  };
  const reply = await withLimit(`page tool ${name}`, ANSWER_LIMIT_MS, work());
  if (!reply) throw new Error(`The page has no tool ${name}.`);
  return reply.answer as Tool<Name>['answer'];
}
