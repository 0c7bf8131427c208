/*
 * Checks which file input an upload reaches, what the agent is told about it and how failures are
 * worded. The tests share one session: each replaces the body of the page, clicks where its case
 * needs it, uploads, and then looks at the metadata or at the inputs that hold files. Two small
 * files in a temporary folder are written before the first test.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { openAgentBrowser } from '../../../../../tests/stand/browserService.ts';
import type { EnvStateMetadata } from '../../contracts/browserService.ts';

const { service, openSession } = openAgentBrowser();
const { sessionId, act } = openSession();

const folder = mkdtempSync(join(tmpdir(), 'uploads-'));
const [one, two] = ['one.txt', 'two.txt'].map(name => join(folder, name)) as [string, string];

beforeAll(async () => {
  for (const path of [one, two]) writeFileSync(path, 'Hello');
  await act('screenshot');
});

const read = (expression: string) => service.evaluate(sessionId, expression);
/**
 * Replaces the body and resolves once each iframe in it has loaded. The handlers are attached in
 * the same script that inserts the frames, so no load event is missed; without frames it resolves
 * at once.
 */
const show = (html: string) =>
  read(`document.body.innerHTML = ${JSON.stringify(html)};
    Promise.all([...document.querySelectorAll('iframe')].map(frame => new Promise(done => { frame.onload = done; })))`);
/**
 * Gives the ids of all filled inputs, joined by commas. A second input filled by mistake would
 * show as "a,b", and an empty string means that none was filled. Inputs inside frames are not
 * looked at.
 */
const FILLED = `[...document.querySelectorAll('input')].filter(each => each.files?.length).map(each => each.id).join()`;

const input = (id: string, more = '') => `<input type="file" id="${id}" ${more}>`;
/** Areas for files that open no dialog, and buttons that do. */
const area = (name: string, inside = '') => `<div><p style="cursor: pointer">${name}</p>${inside}</div>`;
/**
 * The handler finds the input by its id alone, since browsers expose elements with an id as global
 * variables.
 */
const button = (name: string, id: string) => `<button onclick="${id}.click()">${name}</button>`;
/**
 * Each input sits in the same div as its text, which is what ties a click on the text to that
 * input. The first is hidden, so only its area can be clicked.
 */
const CV_AND_LETTER = area('Drop your CV here', input('cv', 'hidden')) + area('Letter', input('letter'));

// The clicks run in the given order before the upload, and the id names the one input that must
// hold the file afterwards. Rows with several inputs and no click rely on something else to
// decide, such as an open dialog.
test.each<[what: string, html: string, clicks: string[], id: string]>([
  ['the only one there is', input('a', 'hidden'), [], 'a'],
  ['the one that the click has opened', `${button('CV', 'a')}${input('a')}${input('b')}`, ['CV'], 'a'],
  ['the one in the clicked area', CV_AND_LETTER, ['Drop your CV here'], 'cv'],
  [
    'the one that was clicked last',
    `${button('Photo', 'a')}${input('a')}${CV_AND_LETTER}`,
    ['Photo', 'Drop your CV here'],
    'cv',
  ],
  [
    'the one that the click has brought',
    `<div>${input('photo')}<button onclick="more.innerHTML = '<input type=file id=documents>'">Add documents</button></div><p id="more"></p>`,
    ['Add documents'],
    'documents',
  ],
  [
    'the unseen one over a button',
    `${input('b')}<div style="position: relative; width: 9em"><button>Import</button>${input('a', 'style="position: absolute; inset: 0; opacity: 0"')}</div>`,
    ['Import'],
    'a',
  ],
  ['the one in an open dialog', `<dialog open>${input('a')}</dialog>${input('b')}${input('c')}`, [], 'a'],
  [
    'the app, and no advertisement',
    `${input('a')}<iframe sandbox="allow-scripts" srcdoc="<dialog open><input type=file></dialog>"></iframe>`,
    [],
    'a',
  ],
])('files go to %s', async (_, html, clicks, id) => {
  await show(html);
  for (const label of clicks) await act('click_at', { label });
  const { metadata } = await act('upload_file', { filePaths: [one] });
  expect(metadata).toMatchObject({ elementType: 'file', multiple: false, fileCount: 1 });
  expect(await read(FILLED)).toBe(id);
});

test('of several file inputs none is filled by chance, and the agent hears which one it was', async () => {
  await show(`<label>Photo ${input('a')}</label><label>CV ${input('b')}</label>`);
  const { metadata } = await act('upload_file', { filePaths: [one] });
  expect(metadata?.error).toContain('several file inputs');
  // The error alone would not prove that the inputs were left untouched.
  expect(await read(FILLED)).toBe('');
  // A click settles what was undecided: the same upload now goes to the second input, and its
  // label comes back as the field's name.
  await act('click_at', { label: 'CV' });
  expect((await act('upload_file', { filePaths: [one] })).metadata?.typedIntoField).toBe('CV');
});

test('an input in a frame that asked for files comes before one in the page', async () => {
  // This markup contains double quotes, so the srcdoc attribute around it is written with single
  // ones.
  const inside = `${button('Attach', 'c')}${input('c', 'multiple accept=".txt"')}`;
  await show(`${input('b')}<iframe srcdoc='${inside}'></iframe>`);
  await act('click_at', { label: 'Attach' });
  const { metadata } = await act('upload_file', { filePaths: [one, two] });
  expect(metadata).toMatchObject({ accept: '.txt', multiple: true, fileCount: 2 });
});

test('an area without an input gets its files as if somebody dragged them there', async () => {
  const named = [{ name: 'CV.txt', mimeType: 'text/plain', buffer: Buffer.from('Ada') }];
  const find = vi.spyOn(service, 'filesForUpload').mockResolvedValue(named);
  await show('<p>Elsewhere</p><div style="padding: 50px">Drop your CV here</div><output></output>');
  // Cancelling dragover is what makes an element accept a drop. The handler takes the file out of
  // the event before its first await, because the transfer's items are readable only while the
  // event is being handled.
  await read(`{
    const area = document.querySelector('div');
    area.ondragover = event => event.preventDefault();
    area.ondrop = async event => {
      event.preventDefault();
      const [item] = event.dataTransfer.items;
      const file = item.webkitGetAsEntry().isFile && item.getAsFile();
      document.querySelector('output').textContent = file.name + ' ' + await file.text();
    };
  }`);
  // A click on a place that takes no drop leads to the usual error, so the later success is due to
  // the second click.
  await act('click_at', { label: 'Elsewhere' });
  expect((await act('upload_file', { filePaths: [one] })).metadata?.error).toContain('No file input');
  await act('click_at', { label: 'Drop your CV here' });
  const { metadata, aiSnapshot } = await act('upload_file', { filePaths: [one] });
  expect(metadata).toMatchObject({ elementType: 'file', fileCount: 1 });
  expect(aiSnapshot).toContain('CV.txt Ada');
  find.mockRestore();
});

/**
 * Each row holds a name, the markup, the paths to upload and the metadata expected. Giving the
 * same path twice still counts as two files, which an input without "multiple" refuses.
 */
const FAILURES: [string, string, string[], EnvStateMetadata][] = [
  [
    'a missing file',
    input('a'),
    [join(folder, 'none.txt')],
    { error: `File upload failed: there is no file ${join(folder, 'none.txt')}`, elementType: 'file' },
  ],
  ['a refused path', input('a'), [two], { error: 'File upload failed: not this one', elementType: 'file' }],
  [
    'too many files',
    input('a'),
    [one, one],
    { error: expect.stringContaining('Non-multiple file input'), elementType: 'file' },
  ],
  [
    'a page without inputs',
    '<p>Nothing</p>',
    [one],
    { error: 'No file input found. Use click_at on the file input first.' },
  ],
  [
    'another field',
    '<input autofocus>',
    [one],
    {
      error: 'No file input found. Use click_at on the file input/upload area first.',
      elementType: 'not-file-input',
    },
  ],
];

test.each(FAILURES)('%s is named', async (_, html, filePaths, metadata) => {
  // Only the second file is refused; undefined lets the other paths go on to the next checks.
  vi.spyOn(service, 'refuseUpload').mockImplementation(path => (path === two ? 'not this one' : undefined));
  const stored = vi.spyOn(service, 'onFilesUploaded');
  await show(html);
  // The focus is set by script for the row that has such a field, and the optional call leaves the
  // other rows alone.
  await read('document.querySelector("[autofocus]")?.focus()');
  expect((await act('upload_file', { filePaths })).metadata).toMatchObject(metadata);
  // The host must not hear of an upload that failed.
  expect(stored).not.toHaveBeenCalled();
});
