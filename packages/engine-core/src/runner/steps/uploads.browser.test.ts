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

const ZONE = `<div onclick="void 0" style="cursor: pointer">Drop your pictures here</div><input type="file" multiple hidden>`;

test('all files of a step get past a drop zone that opens no dialog', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'plan-files-'));
  const names = ['one.png', 'two.png'];
  const runner = newRunner({
    steps: [{ type: 'action', text: 'Upload both pictures' }],
    // A start page that cannot be reached would replace the one under test with its error, sooner or later.
    config: { initialUrl: `${stand.site.url}/contact` },
    deps: { computerUseService: stand.service },
  });
  const run = runner.beginRun();
  run.steps[0]!.files = names.map(name => join(folder, name));
  for (const file of run.steps[0]!.files) writeFileSync(file, 'A picture');
  const call = async (name: string, args: object) =>
    (await runner.call(name, { intent: 'Upload the pictures', ...args })).response;
  await call('screenshot', {});
  await stand.service.evaluate('chat', `document.body.innerHTML = ${JSON.stringify(ZONE)}`);
  await call('signal_step', { stepIndex: 1 });
  await call('click_at', { label: 'Drop your pictures here' });
  expect(await call('screenshot', {})).toMatchObject({ elementType: 'file', fileCount: 2 });
  const held = `[...document.querySelector('input').files].map(file => file.name)`;
  expect(await stand.service.evaluate('chat', held)).toEqual(names);
});
