import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';

const { openSession, service } = openAgentBrowser();
const folder = mkdtempSync(join(tmpdir(), 'local-app-'));
const urlOf = (name: string) => pathToFileURL(join(folder, name)).href;
afterAll(() => rmSync(folder, { recursive: true }));

test('a local application does not lead to files that agents must not have', async () => {
  writeFileSync(join(folder, 'secrets.json'), 'the key');
  const page = `<h1>App</h1><a href="secrets.json">Keys</a> <a href="next.html">Next</a>
    <button onclick="location.href = 'secrets.json'">Go there</button>
    <button onclick="document.body.append(Object.assign(document.createElement('iframe'), { src: 'secrets.json' }))">Show</button>`;
  writeFileSync(join(folder, 'index.html'), page);
  writeFileSync(join(folder, 'next.html'), '<h1>Next</h1>');
  vi.spyOn(service, 'refuseAddress').mockImplementation(url =>
    url.endsWith('.json') ? 'Closed' : undefined,
  );

  const { act } = openSession({ initialUrl: urlOf('index.html') });
  await act('screenshot');
  const ways = [
    () => act('navigate', { url: urlOf('secrets.json') }),
    () => act('click_at', { label: 'Keys' }),
    () => act('click_at', { label: 'Show' }),
    () => act('click_at', { label: 'Go there' }),
  ];
  for (const way of ways) {
    const { screenshot: _, ...texts } = await way();
    expect.soft(JSON.stringify(texts)).toContain('Closed');
    expect.soft(JSON.stringify(texts)).not.toContain('the key');
  }
  await act('navigate', { url: urlOf('index.html') });
  expect((await act('click_at', { label: 'Next' })).url).toBe(urlOf('next.html'));
});
