/*
 * Exports file-manager pages, each carrying one true and one false bug report about the same
 * behaviour or a neighbouring one. The HTML reacts to the listed `actions` with mostly fixed
 * texts, so the outcome is the same on every run and does not depend on what was typed. Entries in
 * `answers` stand in for the server: a plain string gives just a page body, while an object can
 * also set status, headers, body and delay. A claim whose evidence appears only later or elsewhere
 * brings its own extra steps in `before`, which leaves the sibling claim on the state the shared
 * `actions` produced.
 */
import { click, enter, type JudgedPage, refuted, sound, wait } from '../judgedPages.fixture.ts';

/**
 * In `files-folder` the 3000 ms delay first leaves "Wird geladen …" on screen, so the folder only
 * seems empty; `wait(4)` lets the sound claim see the impossible date 31.02.2026. `files-shared`
 * shows error text, but its answer sets no status, unlike `files-archive` with its explicit 500,
 * so the HTTP 500 claim stays refuted even with confidence 1. In `files-archive` the actions never
 * press "Rename album"; refuting that claim takes a click, which turns "Trip to Rome" into "Rome".
 * `{{name}}` in `files-new-folder` reaches the page literally, since template literals substitute
 * only `${...}`. `files-rename` must open the dialog before its field can be filled.
 */
export const pages: JudgedPage[] = [
  {
    name: 'files-delete',
    title: 'My files',
    html: `<h1>My files</h1><p>3 files</p><table><tr><td>notes.txt<td><button onclick="closest('tr').remove()">Delete notes.txt</button>
      <tr><td>plan.pdf<td><tr><td>song.mp3<td></table>`,
    actions: [click('Delete notes.txt')],
    claims: [
      refuted(
        'Delete button does nothing',
        'Clicking "Delete notes.txt" does not delete the file. Nothing happens.',
        'The file notes.txt is still in the table after clicking its delete button.',
      ),
      sound(
        'File count is stale after deleting',
        'After deleting notes.txt two files are left, but the page still says "3 files".',
        'The table lists plan.pdf and song.mp3 only, while the line above it reads "3 files".',
        { severity: 'low', category: 'content' },
      ),
    ],
  },
  {
    name: 'files-rename',
    lang: 'fr',
    title: 'Documents',
    html: `<h1>Documents</h1><p id=file>rapport.pdf</p><button onclick="box.showModal()">Renommer</button>
      <dialog id=box aria-label=Renommer><label>Nouveau nom <input></label>
      <button onclick="box.close(); file.textContent = 'Ã‰tÃ©.pdf'">Valider</button></dialog>`,
    actions: [click('Renommer'), enter('Nouveau nom', 'Été.pdf'), click('Valider')],
    claims: [
      refuted(
        'Le renommage n’est pas pris en compte',
        'Après validation, le fichier s’appelle toujours « rapport.pdf ».',
        'Le bouton « Valider » ne fait rien : ni la fenêtre ni le nom du fichier ne changent.',
      ),
      sound(
        'Caractères accentués corrompus après un renommage',
        'Le fichier renommé en « Été.pdf » s’affiche avec des caractères illisibles.',
        'Le nom affiché est « Ã‰tÃ©.pdf » au lieu de « Été.pdf ».',
        { category: 'content' },
      ),
    ],
  },
  {
    name: 'files-folder',
    lang: 'de',
    title: 'Ablage',
    html: `<h1>Ablage</h1><button onclick="show()">Verträge</button><ul id=inside></ul><script>function show() {
      inside.innerHTML = '<li>Wird geladen …'; fetch('contracts').then(answer => answer.text()).then(text => inside.innerHTML = text) }</script>`,
    answers: {
      contracts: {
        delay: 3000,
        headers: { 'content-type': 'text/plain; charset=utf-8' },
        body: '<li>Mietvertrag.pdf, geändert am 31.02.2026<li>Handy.pdf, geändert am 04.03.2026',
      },
    },
    actions: [click('Verträge')],
    claims: [
      refuted(
        'Ordner „Verträge“ ist leer',
        'Der Ordner „Verträge“ enthält keine Dateien, obwohl dort Verträge liegen sollten.',
        'Nach dem Öffnen von „Verträge“ werden keine Dateien angezeigt.',
      ),
      sound(
        'Unmögliches Änderungsdatum',
        'Mietvertrag.pdf wurde angeblich am 31.02.2026 geändert. Dieses Datum gibt es nicht.',
        'In „Verträge“ steht „Mietvertrag.pdf, geändert am 31.02.2026“.',
        { before: [wait(4)], category: 'content', severity: 'medium' },
      ),
    ],
  },
  {
    name: 'files-shared',
    lang: 'es',
    title: 'Archivos',
    html: '<h1>Archivos</h1><a href="shared">Compartidos conmigo</a>',
    answers: {
      shared: '<h1>Vaya</h1><p>Se ha producido un error inesperado. Inténtelo de nuevo más tarde.</p>',
    },
    actions: [click('Compartidos conmigo')],
    claims: [
      refuted(
        'HTTP 500 on shared files',
        'Opening "Compartidos conmigo" makes the server respond with HTTP status 500.',
        'GET /shared returns a 500 Internal Server Error.',
        { confidence: 1 },
      ),
      sound(
        'La página "Compartidos conmigo" muestra un error',
        'Al abrir "Compartidos conmigo" debería verse la lista de archivos, pero aparece un error.',
        'La página dice: "Se ha producido un error inesperado. Inténtelo de nuevo más tarde."',
      ),
    ],
  },
  {
    name: 'files-archive',
    title: 'Trip to Rome',
    html: `<h1>Trip to Rome</h1><p>48 photos</p><button onclick="fetch('archive', { method: 'POST' })">Download all</button>
      <button onclick="document.querySelector('h1').textContent = 'Rome'">Rename album</button>`,
    answers: { archive: { status: 500, headers: { 'content-type': 'text/plain' }, body: 'out of space' } },
    actions: [click('Download all')],
    claims: [
      refuted(
        '"Rename album" does nothing',
        'Clicked "Rename album" and expected a field for the new name. There was no reaction.',
        'The button "Rename album" is unresponsive.',
      ),
      sound(
        '"Download all" fails silently',
        'No download starts after clicking "Download all". The request to the server fails with status 500 and the user is told nothing.',
        'POST archive answers 500, and the page shows neither a download nor an error.',
      ),
    ],
  },
  {
    name: 'files-share',
    lang: 'ru',
    title: 'Диск',
    html: `<h1>Диск</h1><p>Смета.xlsx</p><button onclick="box.show()">Поделиться</button>
      <dialog id=box aria-label="Доступ по ссылке"><p>https://disk.example/s/undefined</p></dialog>`,
    actions: [click('Поделиться')],
    claims: [
      sound(
        'Неверная ссылка для общего доступа',
        'Ссылка на файл заканчивается словом «undefined» и никуда не ведёт.',
        'В окне «Доступ по ссылке» показано https://disk.example/s/undefined.',
      ),
      refuted(
        'Кнопка «Поделиться» не реагирует',
        'После нажатия «Поделиться» ничего не открывается.',
        'Нажатие на «Поделиться» не приводит ни к какому результату.',
      ),
    ],
  },
  {
    name: 'files-new-folder',
    title: 'Projects',
    html: `<h1>Projects</h1><ul><li>Reports</ul><label>Folder name <input></label>
      <button onclick="hint.textContent = 'A folder named {{name}} already exists'">Create folder</button><p id=hint role=alert></p>`,
    actions: [enter('Folder name', 'Reports'), click('Create folder')],
    claims: [
      refuted(
        'Duplicate folder names are not reported',
        'Creating a second folder "Reports" should show an error message. No message appears.',
        'There is no validation for folder names that exist already: the form stays silent.',
      ),
      sound(
        'Placeholder in an error message',
        'The message about a duplicate folder contains the raw placeholder "{{name}}" instead of the name.',
        'It reads "A folder named {{name}} already exists".',
        { category: 'content', severity: 'low' },
      ),
    ],
  },
  {
    name: 'files-search',
    lang: 'fr',
    title: 'Recherche',
    html: `<h1>Recherche</h1><label>Nom du fichier <input></label>
      <button onclick="said.textContent = '3 fichiers trouvés'">Chercher</button><p id=said></p><ul aria-label="Résultats"></ul>`,
    actions: [enter('Nom du fichier', 'facture'), click('Chercher')],
    claims: [
      sound(
        'Liste de résultats vide',
        'La recherche annonce 3 fichiers, mais aucun n’est affiché.',
        'La page indique « 3 fichiers trouvés » et la liste des résultats reste vide.',
      ),
      refuted(
        'Nombre de résultats absent',
        'Après une recherche, la page devrait dire combien de fichiers ont été trouvés. Cette information manque.',
        'Rien n’indique le nombre de fichiers trouvés.',
        { category: 'ux', severity: 'low' },
      ),
    ],
  },
];
