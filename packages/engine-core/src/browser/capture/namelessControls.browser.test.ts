/*
 * Drives a real browser in one session and checks which controls without a text reach the
 * snapshot, what they are called there, and that such a name or its ref is enough to act on them.
 * The tests write their markup straight into the body. Only the first one navigates, and the later
 * ones go on with the page that the session has open.
 */
import { expect, test } from 'vitest';
import { openAgentBrowser, refOf } from '../../../../../tests/stand/browserService.ts';

const { openSession, service } = openAgentBrowser();
const { act, sessionId } = openSession();

const ICON = 'display:inline-block;width:16px;height:16px;background:gold';
/**
 * The last two must stay out of the outline: "deco" is drawn but takes no focus, and "grip" takes
 * focus but draws nothing.
 */
const MAILS = `<ul style="cursor:pointer">${['Ada', 'Bo']
  .map(
    name =>
      `<li><b class="box">${name}</b> <i class="mail__star" style="${ICON}"></i> <span>Lunch?</span></li>`,
  )
  .join('')}</ul>
  <div id="track" style="width:300px"><span class="css-1x9qk-handle" tabindex="0" style="${ICON}"></span></div>
  <button><i title="Close the window" style="${ICON}"></i></button>
  <div data-testid="select"><i class="box" data-testid="cell" tabindex="0" style="${ICON}"></i></div>
  <i class="deco" style="${ICON}"></i>
  <i class="grip" tabindex="0" style="${ICON};background:none"></i><p></p>`;

test('what people click without a text is in the outline, and every name there works as a label', async () => {
  await act('navigate', { url: '/obstacles/toast' });
  await service.evaluate(
    sessionId,
    `document.body.innerHTML = ${JSON.stringify(MAILS)};
    for (const star of document.querySelectorAll('.mail__star'))
      star.addEventListener('click', () => { document.querySelector('p').textContent += 'star of ' + star.previousElementSibling.textContent });
    document.querySelector('button').onclick = () => { document.querySelector('p').textContent += ', closed' };`,
  );
  const { aiSnapshot = '' } = await act('snapshot');
  // The dot matches no line break, so the star has to stand on the very next line after the text
  // of its own row.
  expect(aiSnapshot).toMatch(/Ada Lunch\?\n.*generic "mail star" \[ref=i\d\] \[cursor=pointer\]/);
  expect(aiSnapshot).toContain('generic "select"');
  expect(aiSnapshot).not.toMatch(/deco|box|cell|grip/);
  // Both stars match, and the first is skipped. The click has to land in the row of Bo, which the
  // paragraph then proves.
  const [, second] = aiSnapshot.match(/(?<=mail star" \[ref=)i\d/g)!;
  await act('click_at', { ref: second });
  await act('click_at', { label: 'Close the window' });
  const read = () => service.evaluate(sessionId, "document.querySelector('p').textContent");
  expect(await read()).toBe('star of Bo, closed');
  const handle = refOf({ aiSnapshot } as never, '"handle"');
  expect((await act('hover_at', { label: 'handle' })).metadata?.error).toBeUndefined();
  expect((await act('hover_at', { ref: handle })).metadata?.error).toBeUndefined();
});

test('a button that a font draws is called by its title, and one with a sign tells it as well', async () => {
  const html = `<style>i::before { content: '\uf021' }</style><a href="/" title="Refresh"><i></i></a><button><i title="Delete"></i></button>
    <table><tr><td>RE-7<td><button title="Mark as [paid]">✓</button><button title="Cancel">✕</button><button title="3 more">3</button></table>`;
  await service.evaluate(sessionId, `document.body.innerHTML = ${JSON.stringify(html)}`);
  const { aiSnapshot } = await act('snapshot');
  expect(aiSnapshot).toMatch(/link "Refresh".*button "Delete"/s);
  // Brackets enclose states in an outline, so a title loses its own. "3 more" is left out, as
  // `[ref` must follow the name at once.
  expect(aiSnapshot).toMatch(
    /button "✓" \[title=Mark as paid \].*button "✕" \[title=Cancel\].*button "3" \[ref/s,
  );
});

test('a page that is busy loses none of them', async () => {
  // The timer blocks 200 of every 210 ms and is never cleared, so whatever runs on this page
  // afterwards is slowed too.
  await service.evaluate(
    sessionId,
    `document.body.innerHTML = ${JSON.stringify(MAILS)};
    document.querySelector('.mail__star').addEventListener('click', () => {});
    setInterval(() => { for (const end = Date.now() + 200; Date.now() < end; ); }, 210);`,
  );
  for (let look = 0; look < 4; look++) expect((await act('snapshot')).aiSnapshot).toContain('"mail star"');
});
