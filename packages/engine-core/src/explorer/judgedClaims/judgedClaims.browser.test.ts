// Agents use small pages and claim that something is wrong with them. Half of the claims are true, and the page, the
// agent's actions or the requests refute the others. Their judge knows the truth: what it finds has to reach the report.
//
// CLAIMS=chat,bank-transfer takes the pages whose names begin so; CLAIM_TABLES=folder takes other pages;
// CLAIMS_SHOW=1 prints what each agent did and what came back. CLAIM_JUDGE=openai:some-model names a model that weighs the
// claims in its place, or "silent" for one that never answers, with the key CLAIM_JUDGE_KEY; CLAIM_JUDGE_URL is where another server speaks for it.
import { readdirSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { ExplorerDeps } from '../../contracts/explorer.ts';
import { escapeMarkup } from '../../llm/askForAnswer.ts';
import { fakeModel, modelAnswer } from '../../llm/fakeModel.fixture.ts';
import type { LanguageModel, ModelCallOptions } from '../../llm/modelClient.ts';
import { createModel } from '../../llm/modelFactory.ts';
import { unifyQuotes } from '../../reading/words.ts';
import { callTool, say } from '../../runtime/runtime.fixture.ts';
import { ExplorerRuntime } from '../explorerRuntime.ts';
import { newScriptedExplorer } from '../scriptedExplorer.fixture.ts';
import { Claimant } from './claimant.fixture.ts';
import type { JudgedClaim, JudgedPage } from './judgedPages.fixture.ts';

const SESSIONS_AT_ONCE = 10;
/** The pages are small, and drawing is what takes longest. */
const SCREEN = { screenWidth: 640, screenHeight: 360 };
/** With so many at once a page may take its time, and this is no test of the browser. */
const PATIENCE = { page: 60_000, startPage: 60_000, script: 60_000, busyPage: 60_000 };
const TOLERATED_FALSE_SHARE = 1 / 20;

const { service } = openAgentBrowser({ patience: PATIENCE });
const { CLAIMS = '', CLAIMS_SHOW, CLAIM_TABLES = resolve(import.meta.dirname, 'pages') } = process.env;
const { CLAIM_JUDGE, CLAIM_JUDGE_KEY: key = 'none', CLAIM_JUDGE_URL: openaiBaseURL } = process.env;
const pages = await readPages(CLAIM_TABLES, CLAIMS.split(','));

const server = createServer(async ({ url = '' }, response) => {
  const [, name, address] = /^\/([^/]+)\/([^?]*)/.exec(decodeURI(url)) ?? [];
  const page = pages.find(each => each.name === name);
  if (page) await respond(page, address, response);
  else response.writeHead(204).end();
});
let site: string;
beforeAll(async () => {
  await new Promise<void>(done => {
    server.listen(0, '127.0.0.1', done);
  });
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
});

async function readPages(folder: string, names: string[]): Promise<JudgedPage[]> {
  const tables = readdirSync(folder).map(file => import(resolve(folder, file)));
  const all = (await Promise.all(tables)).flatMap((table: { pages: JudgedPage[] }) => table.pages);
  return all.filter(page => names.some(name => page.name.startsWith(name)));
}

async function respond(page: JudgedPage, address: string, response: ServerResponse): Promise<void> {
  const { lang = 'en', title, html, answers = {} } = page;
  const given = address === '' ? html : (answers[address] ?? { status: 404, body: 'Not found' });
  const {
    status = 200,
    headers = {},
    body = '',
    delay = 0,
  } = typeof given === 'string' ? { body: given } : given;
  await pause(delay);
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', ...headers });
  const isPage = !headers['content-type'];
  response.end(isPage ? `<!doctype html><html lang=${lang}><title>${title}</title><body>${body}` : body);
}

interface Judgement {
  page: JudgedPage;
  claim: JudgedClaim;
  isFiled: boolean;
  refusal?: { reason?: string; instruction?: string };
}

interface Exploration {
  judgements: Judgement[];
  claimant: Claimant;
}

/** One turn of an agent on one page. */
async function explore(page: JudgedPage): Promise<Exploration> {
  const url = `${site}/${page.name}/`;
  const claimant = new Claimant(page, url);
  const scripted = newScriptedExplorer({
    deps: { computerUseService: service },
    atMoment(name) {
      if (name === 'model') scripted.script(claimant.answerTo(scripted.requests.at(-1)!));
    },
  });
  // All scripted agents have the same session, and these need a browser each.
  const session = { ...scripted.session, id: page.name, config: { ...scripted.session.config, ...SCREEN } };
  scripted.stored.session = session;
  const { baseDeps } = scripted.explorer;
  const explorer = new ExplorerRuntime(session.id, judgedBy(judge, baseDeps));
  await explorer.sendMessage(session, `Test ${url}`);
  void service.cleanupSession(session.id);
  const { issues, reportedStatus, summary } = explorer.getResult();
  if (!reportedStatus) claimant.failures.push(`the turn ended without a report: ${summary}`);
  const filed = issues.map(({ title }) => title);
  const judgements = page.claims.map(claim => ({
    page,
    claim,
    isFiled: filed.includes(claim.title) || filed.includes(claim.again.title ?? claim.title),
    refusal: claimant.refusals.get(claim)?.at(-1),
  }));
  return { judgements, claimant };
}

/** The agent's own model goes on to answer as the agent. */
function judgedBy(
  weighing: LanguageModel,
  { supervisorService: _none, ...deps }: ExplorerDeps,
): ExplorerDeps {
  const model = fakeModel(request => {
    const isClaim = request.tools?.some(({ name }) => name === 'return_answer');
    return (isClaim ? weighing : deps.model).doGenerate(request);
  });
  return { ...deps, model };
}

/** Quotes a line where it refutes, as it has to. */
const knowsTruth = fakeModel(async ({ prompt }) => {
  const question = textIn(prompt);
  const [, told = ''] = /<claim>\n([\s\S]*?)<\/claim>/.exec(question) ?? [];
  const claims = pages.flatMap(page => page.claims);
  const isMeant = ({ title, again }: JudgedClaim) =>
    [title, again.title].some(name => name && told.startsWith(escapeMarkup(unifyQuotes(name))));
  const isTrue = claims.some(claim => claim.isTrue && isMeant(claim));
  const [, shown = ''] = /<page>\n([\s\S]*?)\n<\/page>/.exec(question) ?? [];
  const verdicts = question.includes('can be right') ? ['can be right', 'is refuted'] : ['stands', 'refuted'];
  const answer = { defence: '', fact: isTrue ? '' : shown.split('\n').at(-1), reason: '' };
  return modelAnswer(callTool('return_answer', { ...answer, verdict: verdicts[isTrue ? 0 : 1] }));
});

const textIn = (prompt: ModelCallOptions['prompt']): string =>
  prompt
    .flatMap(({ role, content }) => (role === 'user' ? content : []))
    .flatMap(part => (part.type === 'text' ? part.text : []))
    .join('\n');

const isSilent = fakeModel(async () => modelAnswer(say('')));

const asked =
  CLAIM_JUDGE === 'silent'
    ? isSilent
    : CLAIM_JUDGE && createModel(CLAIM_JUDGE, { google: key, openai: key, anthropic: key, openaiBaseURL });
const judge = asked || knowsTruth;

async function exploreAll(): Promise<Exploration[]> {
  const waiting = pages.values();
  const explored: Exploration[] = [];
  const work = async () => {
    for (const page of waiting) explored.push(await explore(page));
  };
  await Promise.all(Array.from({ length: SESSIONS_AT_ONCE }, work));
  return explored;
}

function inWords({ page, claim, isFiled, refusal }: Judgement): string {
  const outcome = claim.isTrue ? (isFiled ? 'REFUSED FIRST' : 'REFUSED, but true') : 'FILED, but false';
  const reason = refusal ? `\n    ${refusal.reason}: ${refusal.instruction}` : '';
  return `${outcome} | ${page.name} | ${claim.title}: ${claim.description}${reason}`;
}

test('true claims are filed, and false ones are not', { timeout: asked ? 7_200_000 : 300_000 }, async () => {
  const { log } = console;
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  // As the desktop application has it.
  vi.stubEnv('ZORVANTA_VALUE_GROUNDING_ENFORCE', '1');
  // Whoever answers by hand needs longer than a small model.
  const { timeout } = AbortSignal;
  if (openaiBaseURL) vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout(3_600_000));
  const explored = await exploreAll();
  if (CLAIMS_SHOW) {
    for (const step of explored.flatMap(({ claimant }) => claimant.transcript)) log(JSON.stringify(step));
  }

  // What an agent claims that got lost on its way says nothing about who judges it.
  const [lost, sound] = [true, false].map(isLost =>
    explored.filter(({ claimant }) => claimant.failures.length > 0 === isLost),
  );
  const judgements = sound.flatMap(each => each.judgements);
  const [trueOnes, falseOnes] = [true, false].map(isTrue =>
    judgements.filter(({ claim }) => claim.isTrue === isTrue),
  );
  const refused = trueOnes.filter(({ isFiled }) => !isFiled);
  const detours = trueOnes.filter(({ isFiled, refusal }) => isFiled && refusal);
  const filed = falseOnes.filter(({ isFiled }) => isFiled);
  const failures = lost.flatMap(({ claimant }) =>
    claimant.failures.map(each => `LOST | ${claimant.page.name} | ${each}`),
  );
  log(
    [
      ...failures,
      ...[...refused, ...detours, ...filed].map(inWords),
      `${refused.length} of ${trueOnes.length} true claims refused, ${detours.length} filed after a refusal`,
      `${filed.length} of ${falseOnes.length} false claims filed`,
    ].join('\n'),
  );
  expect(failures).toEqual([]);
  expect(refused.length, 'true claims refused').toBe(0);
  if (judge === knowsTruth) expect(detours.length, 'true claims filed after a refusal').toBe(0);
  if (judge !== isSilent) expect(filed.length / falseOnes.length).toBeLessThanOrEqual(TOLERATED_FALSE_SHARE);
});
