/*
 * Plays the agent's part against a page in a browser and checks which file inputs end up holding a
 * step's files. `begin` starts a run, gives its steps their files and puts the markup under test
 * into the page. Each test then makes the tool calls itself and reads the inputs back through
 * `held`. The tests share one browser service and one temporary folder.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import { newRunner } from '../runner.fixture.ts';

const stand = openAgentBrowser();

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});

const folder = mkdtempSync(join(tmpdir(), 'plan-files-'));
const fileNamed = (name: string): string => {
  writeFileSync(join(folder, name), 'A file');
  return join(folder, name);
};

async function begin(html: string, steps: [text: string, files: string[]][]) {
  const runner = newRunner({
    steps: steps.map(([text]) => ({ type: 'action', text })),
    // A start page that cannot be reached would replace the one under test with its error, sooner or later.
    config: { initialUrl: `${stand.site.url}/contact` },
    deps: { computerUseService: stand.service },
  });
  const run = runner.beginRun();
  run.steps.forEach((step, position) => {
    // Bare names become full paths here, so a step's `files` can be compared with what the agent
    // is offered and passed on to `upload_file` as they are.
    step.files = steps[position]![1].map(fileNamed);
  });
  const call = async (name: string, args: object = {}) =>
    (await runner.call(name, { intent: 'Go on', ...args })).response;
  await call('screenshot');
  // The markup travels inside a script, so it is stringified: its own quotes would otherwise end
  // the literal.
  await stand.service.evaluate('chat', `document.body.innerHTML = ${JSON.stringify(html)}`);
  await call('signal_step', { stepIndex: 1 });
  // Maps the id of each input to the names it holds, so an untouched one shows up as an empty
  // list, as in `{ cv: ['cv.pdf'], letter: [] }`.
  const held = () =>
    stand.service.evaluate(
      'chat',
      `Object.fromEntries([...document.querySelectorAll('input')].map(each => [each.id, [...each.files].map(({ name }) => name)]))`,
    );
  return { run, call, held };
}

const BUTTONS = ['cv', 'letter']
  .map(id => `<button onclick="${id}.click()">Upload ${id}</button><input type="file" id="${id}" hidden>`)
  .join('');

test('a file goes where the agent has clicked, and nowhere in a step that wants none', async () => {
  const steps: [string, string[]][] = [
    ['Upload your CV', ['cv.pdf']],
    ['Continue without a file', []],
  ];
  const { run, call, held } = await begin(BUTTONS, steps);
  const [cv] = run.steps[0]!.files;
  const clicked = await call('click_at', { label: 'Upload cv' });
  expect(clicked).toMatchObject({ elementType: 'file', suggestedFiles: [cv] });
  // A click only suggests files; the input stays empty until `upload_file` is called.
  expect(await held()).toEqual({ cv: [], letter: [] });
  await call('upload_file', { filePaths: clicked.suggestedFiles });
  expect(await held()).toEqual({ cv: ['cv.pdf'], letter: [] });
  await call('signal_step', { stepIndex: 2 });
  // This step has no files, so `offerFiles` falls back on those of all steps. Even then, nothing
  // may land in the second input.
  await call('click_at', { label: 'Upload letter' });
  await call('screenshot');
  expect(await held()).toEqual({ cv: ['cv.pdf'], letter: [] });
});

test('the agent hears how files get past an area that opens no dialog', async () => {
  // The click handler does nothing, so no dialog opens and the answer has to carry an instruction
  // instead of `suggestedFiles`.
  const area = (id: string) =>
    `<div><p onclick="void 0" style="cursor: pointer">Drop ${id} here</p><input type="file" id="${id}" multiple hidden></div>`;
  const { run, call, held } = await begin(area('pictures') + area('documents'), [
    ['Upload both pictures', ['one.png', 'two.png']],
  ]);
  const { files } = run.steps[0]!;
  const { instruction } = await call('click_at', { label: 'Drop pictures here' });
  expect(instruction).toContain(files.join(', '));
  await call('upload_file', { filePaths: files });
  // Both areas are built alike and `upload_file` names neither, so the preceding click has to
  // decide.
  expect(await held()).toEqual({ pictures: ['one.png', 'two.png'], documents: [] });
});
