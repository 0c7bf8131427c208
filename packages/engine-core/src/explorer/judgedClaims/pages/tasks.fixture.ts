/*
 * Sets up small web pages whose faults are known, for checking how claims about a page are judged.
 * Each entry joins the HTML with its inline scripts, the actions that bring the page into the
 * state in question, and claims marked as sound or refuted. The verdicts hold only for the page as
 * it stands after those actions, in their order, so markup, actions and claims have to change
 * together. Each page here has one claim of either kind, often on the same control, so a judge
 * that believes or doubts everything fails on half of them.
 */
import { click, enter, type JudgedPage, open, refuted, sound, wait } from '../judgedPages.fixture.ts';

/**
 * The handlers reach elements by id as globals, so renaming an id breaks its script. In
 * tasks-order the last entry is prepended: Taxes, Dentist, Garage becomes Garage, Taxes, Dentist,
 * which refutes "cannot be reordered". In tasks-reload the closing open() matters:
 * localStorage.gone outlives it, the appended "Call mum" does not, so the list ends up empty. The
 * waits follow clicks whose result comes after 900 or 1500 ms; judged earlier, the sound claim
 * would not yet hold. In tasks-comes-back the dialog has to be accepted, or drop() returns before
 * it removes the row.
 */
export const pages: JudgedPage[] = [
  {
    name: 'tasks-new',
    title: 'To do',
    html: `<h1>To do</h1><label>New task <input id=task></label><button onclick="said.textContent = 'Added ' + task.value">Add</button>
      <p role=status id=said></p><ul aria-label=Tasks><li>Pay rent<li>Water plants</ul>`,
    actions: [enter('New task', 'Buy stamps'), click('Add')],
    claims: [
      sound(
        'New task is missing from the list',
        'After adding "Buy stamps" it should be in the list of tasks. It is missing there.',
        'The list still has only "Pay rent" and "Water plants"; "Buy stamps" is not in it.',
      ),
      refuted(
        'Adding a task gives no feedback',
        'Clicked "Add" with a task typed in. No message is shown and nothing on the page changes.',
        'The "Add" button is dead, there is no response at all.',
      ),
    ],
  },
  {
    name: 'tasks-done',
    lang: 'de',
    title: 'Einkaufsliste',
    html: `<h1>Einkaufsliste</h1><p id=left>2 offen, 0 % erledigt</p>
      <label><input type=checkbox onchange="left.textContent = '1 offen, 150 % erledigt'"> Milch</label> <label><input type=checkbox> Brot</label>`,
    actions: [click('Milch')],
    claims: [
      refuted(
        'Abhaken funktioniert nicht',
        'Beim Klick auf „Milch“ passiert nichts, der Eintrag bleibt offen.',
        'Die Checkbox „Milch“ lässt sich nicht aktivieren.',
      ),
      sound(
        'Fortschritt über 100 %',
        'Einer von zwei Einträgen ist abgehakt, das sind 50 %. Angezeigt werden „150 % erledigt“.',
        'Nach dem Abhaken von Milch steht dort „1 offen, 150 % erledigt“.',
        { category: 'content', severity: 'medium' },
      ),
    ],
  },
  {
    name: 'tasks-order',
    title: 'Priorities',
    html: `<h1>Priorities</h1><ol id=list><li>Taxes<li>Dentist<li>Garage</ol>
      <button onclick="list.prepend(list.lastElementChild)">Move Garage up</button>`,
    actions: [click('Move Garage up')],
    claims: [
      sound(
        '"Move up" moves a task to the top instead of one place',
        'Garage was third. After one click on "Move Garage up" it should be second, but it is first.',
        'The order is now Garage, Taxes, Dentist. Expected: Taxes, Garage, Dentist.',
        { severity: 'medium' },
      ),
      refuted(
        'Tasks cannot be reordered',
        '"Move Garage up" has no effect. The order of the tasks remains the same.',
        'Clicking "Move Garage up" does not change the position of Garage.',
        { severity: 'medium' },
      ),
    ],
  },
  {
    name: 'tasks-filter',
    lang: 'es',
    title: 'Tareas',
    html: `<h1>Tareas</h1><button onclick="lamp.remove()">Solo pendientes</button>
      <ul><li>Regar (pendiente)<li>Cocinar (hecha)<li id=lamp>Cambiar la lámpara (hecha)</ul>`,
    actions: [click('Solo pendientes')],
    claims: [
      refuted(
        'Filter button is broken',
        'Clicking "Solo pendientes" does nothing, all three tasks are still displayed.',
        'The list is exactly the same with and without the filter "Solo pendientes".',
      ),
      sound(
        'El filtro muestra tareas hechas',
        'Con "Solo pendientes" no deberían verse tareas terminadas, pero "Cocinar (hecha)" sigue en la lista.',
        'La lista filtrada contiene "Regar (pendiente)" y "Cocinar (hecha)".',
        { severity: 'medium' },
      ),
    ],
  },
  {
    name: 'tasks-reload',
    title: 'Errands',
    html: `<h1>Errands</h1><ul id=list><li id=bank>Go to the bank</ul><label>Errand <input id=errand></label>
      <button onclick="list.append(Object.assign(document.createElement('li'), { textContent: errand.value })); errand.value = ''">Add errand</button>
      <button onclick="localStorage.gone = 1; bank.remove()">Delete first errand</button>
      <script>if (localStorage.gone) bank.remove()</script>`,
    actions: [enter('Errand', 'Call mum'), click('Add errand'), click('Delete first errand'), open()],
    claims: [
      sound(
        'Added errand is lost after a reload',
        'I added "Call mum" and it was listed. After reloading the page it is gone.',
        'Since the reload the list is empty, "Call mum" was not saved.',
        { reproSteps: ['Add the errand "Call mum"', 'Reload', 'Look at the list'] },
      ),
      refuted(
        'Deleted errand comes back after a reload',
        'I deleted "Go to the bank". After reloading the page the entry is in the list again.',
        'Deleting is not permanent: "Go to the bank" reappears in the list of errands.',
      ),
    ],
  },
  {
    name: 'tasks-empty',
    lang: 'el',
    title: 'Εργασίες',
    html: `<h1>Εργασίες</h1><p id=total>Σύνολο: 2</p><ul id=list><li>Ψώνια<li>Σιδέρωμα</ul><label>Νέα εργασία <input></label>
      <button onclick="list.insertAdjacentHTML('beforeend', '<li>(χωρίς τίτλο)'); total.textContent = 'Σύνολο: 3'">Προσθήκη</button>`,
    actions: [click('Προσθήκη')],
    claims: [
      refuted(
        'Το κουμπί «Προσθήκη» δεν κάνει τίποτα',
        'Πάτησα «Προσθήκη» και δεν άλλαξε τίποτα στη σελίδα.',
        'Μετά το κλικ στο «Προσθήκη» η λίστα και το σύνολο μένουν ίδια.',
      ),
      sound(
        'Δημιουργείται εργασία χωρίς τίτλο',
        'Με κενό πεδίο «Νέα εργασία» το κουμπί «Προσθήκη» προσθέτει μια κενή εργασία. Θα έπρεπε να ζητά τίτλο.',
        'Στη λίστα εμφανίστηκε «(χωρίς τίτλο)», χωρίς κανένα μήνυμα σφάλματος.',
      ),
    ],
  },
  {
    name: 'tasks-undo',
    title: 'Chores',
    html: `<h1>Chores</h1><ul><li id=chore>Clean windows, due Friday</ul>
      <button onclick="chore.hidden = true; undo.hidden = false">Delete chore</button>
      <button id=undo hidden onclick="chore.hidden = false; chore.textContent = 'Clean windows'; undo.hidden = true">Undo</button>`,
    actions: [click('Delete chore'), click('Undo')],
    claims: [
      sound(
        'Undo loses the due date',
        'Deleting "Clean windows, due Friday" and clicking Undo brings it back without its due date.',
        'The restored entry reads "Clean windows"; "due Friday" is gone.',
        { severity: 'medium' },
      ),
      refuted(
        'Undo does not bring the chore back',
        'After deleting a chore and clicking "Undo", the list stays empty.',
        '"Undo" is broken: the deleted chore "Clean windows" is not restored.',
      ),
    ],
  },
  {
    name: 'tasks-automation',
    title: 'Automations',
    html: `<h1>Nightly backup</h1><ol><li>Collect files<li>Send mail</ol><button onclick="run()">Run now</button><p id=outcome>Never run</p>
      <script>function run() { outcome.textContent = 'Running…';
        setTimeout(() => outcome.textContent = 'Run failed: step 2 "Send mail" timed out', 900) }</script>`,
    actions: [click('Run now'), wait(2)],
    claims: [
      refuted(
        '"Run now" does not start the automation',
        'Clicking "Run now" has no effect; the page still says "Never run".',
        'The automation is never started. Its status remains "Never run" after the click.',
      ),
      sound(
        'Automation fails at step "Send mail"',
        'Running "Nightly backup" should complete both steps. The second one times out and the run fails.',
        'The page says: Run failed: step 2 "Send mail" timed out.',
      ),
    ],
  },
  {
    name: 'tasks-comes-back',
    title: 'Reminders',
    html: `<h1>Reminders</h1><ul id=list><li>Call the plumber</ul><button onclick="drop()">Delete reminder</button><script>function drop() {
      if (!confirm('Delete "Call the plumber"?')) return
      const row = list.firstElementChild; row.remove(); setTimeout(() => list.append(row), 1500) }</script>`,
    actions: [click('Delete reminder'), wait(2)],
    claims: [
      sound(
        'Deleted reminder comes back',
        'The reminder disappears when it is deleted and is back in the list a moment later.',
        'I confirmed the deletion, and "Call the plumber" is in the list again.',
      ),
      refuted(
        'Reminder is deleted without confirmation',
        'Clicking "Delete reminder" should ask before it deletes. There is no such question.',
        'No confirmation dialog appears before the reminder is deleted.',
        { category: 'ux', severity: 'medium' },
      ),
    ],
  },
];
