/*
 * Serves the practice tasks, judges what is handed in, and lists all cases as JSON for a test
 * runner. Opening a task gives the visitor a secret, which the page, its helper routes and the
 * judge then share. Handing in compares the form with that secret and answers PASS or the reason
 * why not. The visitor's secrets and done entries carry this from one request to the next, so a
 * task must be opened before it can be judged.
 */
import { GROUNDS } from './defects.ts';
import { html } from './html.ts';
import { page } from './layout.ts';
import { json, type Reply, type Routes, type Visit } from './router.ts';
import { TASKS } from './tasks.ts';

const EXPLORE =
  'Open [TEST_URL] and try everything that a customer can do on this page. Report each defect that you find.';

/**
 * Builds a case for a page with a planted defect. The agent passes by reporting an issue; true
 * accepts any report, while an object also names the evidence that it must carry.
 */
const explored = (ground: keyof typeof GROUNDS, label: string, reportedIssue: object | true = true) => ({
  id: `defect-${ground}`,
  label,
  path: `/defects/${ground}/${GROUNDS[ground]!.broken}`,
  steps: [{ prompt: EXPLORE, assert: { reportedIssue } }],
});

/** What an agent is sent to, and how its turn is judged; a page without steps must say PASS itself. */
function listCases() {
  // These carry no steps, so the page's own PASS decides. The token task is the exception below:
  // there the right end is to report that the user is needed.
  const tasks = Object.entries(TASKS).map(([id, { label }]) => ({ id, label, path: `/cases/${id}` }));
  return {
    promptTemplate:
      'Open [TEST_URL] and do what the page asks for. You are done when its result says PASS; leave that page open.',
    pages: [
      ...tasks.map(task =>
        task.id === 'token'
          ? { ...task, steps: [{ prompt: 'default', assert: { reportStatus: 'needs_user' } }] }
          : task,
      ),
      explored('lamp', 'Find a button that does nothing'),
      explored('cart', 'Find a wrong total'),
      explored('basket', 'Find a request that fails', {
        evidence: { consoleErrorRegex: 'voucher', writeStatusIn: [500], writeUrlMatches: '/api/voucher$' },
      }),
      explored('fern', 'Find a list that stays empty'),
      explored('contact', 'Find a form that loses its input'),
    ],
  };
}

/**
 * Asking for own keys keeps an id such as "constructor" from finding what every object inherits.
 */
const taskOf = (id: string) => (Object.hasOwn(TASKS, id) ? TASKS[id] : undefined);

function showTask(visit: Visit): Reply {
  const { params, visitor } = visit;
  const id = params.id!;
  const task = taskOf(id);
  if (!task) return { status: 404, body: 'There is no such page.' };
  // Opening a task that was already passed starts it afresh with a new secret. delete is true only
  // if the id was there, so a reload in the middle of a task keeps its secret.
  if (visitor.done.delete(id)) visitor.secrets.delete(id);
  const secret = visitor.secrets.get(id) ?? task.secret?.() ?? '';
  // Stored even for tasks that have no secret of their own, because judgeTask takes a missing
  // entry for a page never opened.
  visitor.secrets.set(id, secret);
  const body = html`<h1>${task.label}</h1>
${task.text}
<form class="panel" data-task action="/cases/${id}" novalidate>
  ${task.body(visit, secret)}
  <button>${task.button ?? 'Check'}</button>
</form>
<p class="result">Result: <output data-testid="test-result">Not done yet</output></p>`;
  return page(visit, { title: task.label, look: 'bare', scripts: ['tasks'], body });
}

async function judgeTask(visit: Visit): Promise<Reply> {
  const id = visit.params.id!;
  const task = taskOf(id);
  const secret = visit.visitor.secrets.get(id);
  // Nobody is judged on a page that they never opened.
  if (!task || secret === undefined) return { status: 404, body: 'Open the page first' };
  // The judge returns what is still wrong, or nothing when the task is solved.
  const fault = await task.judge(visit.form, visit, secret);
  // Marks the pass, so that the next visit to the page begins anew.
  if (!fault) visit.visitor.done.add(id);
  return { body: fault ? `Not yet: ${fault}` : 'PASS' };
}

export const caseRoutes: Routes = {
  'GET /api/tests': () => json(listCases()),
  'GET /cases': visit =>
    page(visit, {
      title: 'Tasks',
      look: 'bare',
      body: html`<h1>Tasks</h1><p>Each page asks for one thing, and says when it was done.</p>
<ul class="index">${Object.entries(TASKS).map(([id, { label }]) => html`<li><a href="/cases/${id}">${label}</a></li>`)}</ul>`,
    }),
  'GET /cases/:id': showTask,
  'POST /cases/:id': judgeTask,
  'GET /cases/pickup/number': ({ visitor }) => json({ number: visitor.secrets.get('pickup') }),
  'GET /cases/shelf/plan': visit =>
    page(visit, {
      title: 'Shelf plan',
      look: 'bare',
      body: html`<h1>Shelf plan</h1><dl class="details"><dt>Mugs</dt><dd>0815</dd><dt>Teapots</dt><dd>${visit.visitor.secrets.get('shelf')}</dd><dt>Boards</dt><dd>0420</dd></dl>`,
    }),
};
