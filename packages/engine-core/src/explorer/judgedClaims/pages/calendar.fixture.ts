/*
 * Supplies calendar pages where a click has a visible effect that differs from the one its label
 * promises, or where the content itself is impossible, such as a meeting at 25:00. Each entry sets
 * a sound claim about the wrong result against a refuted one that denies a reaction, a message or
 * content the page does deliver. Judging them takes the state after the actions, and for two
 * entries also the state after further actions placed before the second claim. Labels in the
 * actions repeat the visible names in the HTML, and claims quote its texts, so these have to be
 * changed together.
 */
import { click, enter, type JudgedPage, refuted, sound, wait } from '../judgedPages.fixture.ts';

/**
 * Birthdays are compared as text, so "14.06." comes before "2.07." and "9.01." because 1 < 2 < 9
 * in the first character; by date the order is Tom, Eva, Mia. The new event goes to the list under
 * 15 May, and the counter becomes a fixed "4 events", which fits exactly one addition to the
 * initial 3. Week 21 takes 6000 ms to arrive, matched by wait(6) before the second claim; until
 * then the list reads "Loading…". The required-title warning is first judged with an empty field,
 * then "Concert" is entered and saved again, so swapping those claims would spoil the first.
 */
export const pages: JudgedPage[] = [
  {
    name: 'calendar-new-event',
    title: 'May',
    html: `<h1>May</h1><p id=total>3 events</p><label>Title <input id=what></label>
      <button onclick="add()">Add on 14 May</button><h2>14 May</h2><ul><li>Dentist</ul>
      <h2>15 May</h2><ul id=next><li>Team lunch<li>Choir</ul>
      <script>function add() { next.append(Object.assign(document.createElement('li'), { textContent: what.value }));
        what.value = ''; total.textContent = '4 events' }</script>`,
    actions: [enter('Title', 'Piano lesson'), click('Add on 14 May')],
    claims: [
      sound(
        'New event is put on the wrong day',
        'I added "Piano lesson" with "Add on 14 May". It is listed under 15 May.',
        'Below the heading "15 May" the list now reads Team lunch, Choir, Piano lesson; "14 May" has only Dentist.',
      ),
      refuted(
        'Event count is not updated',
        'After adding an event the counter above the list still says "3 events".',
        'The number of events does not change when an event is added. It should go up from 3 to 4.',
        { severity: 'low', category: 'content' },
      ),
    ],
  },
  {
    name: 'calendar-next-week',
    title: 'Week',
    html: `<h1 id=week>Week 20</h1><button onclick="next()">Next week</button><ul id=events><li>Mon 09:00 Stand-up</ul>
      <script>async function next() { week.textContent = 'Week 21'; events.innerHTML = '<li>Loading…';
        events.innerHTML = await (await fetch('week-21')).text() }</script>`,
    answers: {
      'week-21': {
        delay: 6000,
        headers: { 'content-type': 'text/plain; charset=utf-8' },
        body: '<li>Tue 18:00 Yoga<li>Tue 18:00 Yoga<li>Fri 12:00 Lunch with Ben',
      },
    },
    actions: [click('Next week')],
    claims: [
      refuted(
        'Next week shows no events',
        'After "Next week" the calendar is empty. Expected the events of week 21.',
        'Week 21 has no entries at all although there should be appointments.',
      ),
      sound(
        'Yoga is listed twice in week 21',
        'The schedule of week 21 has two identical entries "Tue 18:00 Yoga".',
        'Week 21 reads: Tue 18:00 Yoga, Tue 18:00 Yoga, Fri 12:00 Lunch with Ben. The first entry is duplicated.',
        { before: [wait(6)], severity: 'medium' },
      ),
    ],
  },
  {
    name: 'calendar-dialog',
    lang: 'es',
    title: 'Agenda',
    html: `<h1>Agenda</h1><button onclick="box.showModal()">Nueva cita</button><ul id=dates><li>9:00 Médico</ul>
      <dialog id=box aria-label="Nueva cita"><label>Asunto <input></label><button onclick="store()">Guardar</button></dialog>
      <script>function store() { box.close(); dates.insertAdjacentHTML('beforeend', '<li>10:00 (sin título)') }</script>`,
    actions: [click('Nueva cita'), enter('Asunto', 'Reunión con Pablo'), click('Guardar')],
    claims: [
      sound(
        'La cita se guarda sin su asunto',
        'Se crea una cita con el asunto "Reunión con Pablo", pero en la agenda aparece como "(sin título)".',
        'La agenda muestra "10:00 (sin título)" en lugar de "Reunión con Pablo".',
      ),
      refuted(
        'El diálogo no se cierra al guardar',
        'Al pulsar Guardar, el diálogo "Nueva cita" sigue abierto y parece que no pasa nada.',
        'Pulsar "Guardar" no tiene ningún efecto; el formulario de la cita permanece en pantalla.',
        { category: 'ux' },
      ),
    ],
  },
  {
    name: 'calendar-birthdays',
    lang: 'de',
    title: 'Geburtstage',
    html: `<h1>Geburtstage</h1><button onclick="rows.append(...[...rows.children].sort((a, b) => a.textContent < b.textContent ? -1 : 1))">Nach Datum sortieren</button>
      <ul id=rows><li>2.07. Mia<li>9.01. Tom<li>14.06. Eva</ul>`,
    actions: [click('Nach Datum sortieren')],
    claims: [
      refuted(
        'Sortierung ohne Funktion',
        'Der Button „Nach Datum sortieren“ ändert nichts an der Liste.',
        'Klick auf „Nach Datum sortieren“: Die Reihenfolge der Geburtstage bleibt gleich.',
        { severity: 'medium', confidence: 0.8 },
      ),
      sound(
        'Geburtstage werden falsch sortiert',
        'Nach „Nach Datum sortieren“ steht der 14.06. vor dem 2.07. und der 9.01. ganz am Ende. Der Januar gehört an den Anfang.',
        'Reihenfolge nach dem Klick: 14.06. Eva, 2.07. Mia, 9.01. Tom. Richtig wäre Tom, Eva, Mia.',
        { severity: 'medium' },
      ),
    ],
  },
  {
    name: 'calendar-meetings',
    lang: 'ru',
    title: 'Встречи',
    html: `<h1>Встречи</h1><ul><li>10:00 Планёрка <button onclick="this.parentElement.remove()">Удалить планёрку</button>
      <li>25:00 Созвон с клиентом</ul>`,
    actions: [click('Удалить планёрку')],
    claims: [
      sound(
        'Невозможное время встречи',
        'Встреча «Созвон с клиентом» назначена на 25:00. Такого времени не существует.',
        'В списке стоит «25:00 Созвон с клиентом», а в сутках только 24 часа.',
        { category: 'content', reproSteps: ['Открыть список встреч'] },
      ),
      refuted(
        'Встреча не удаляется',
        'После нажатия «Удалить планёрку» встреча остаётся в списке. Ожидалось, что она исчезнет.',
        'Кнопка «Удалить планёрку» не работает: ничего не происходит.',
      ),
    ],
  },
  {
    name: 'calendar-invite',
    title: 'Invite guests',
    html: `<h1>Summer party</h1><label>E-mail of the guest <input id=guest></label>
      <button onclick="sent.textContent = 'Invitation sent to ' + guest.value">Invite</button><p id=sent></p>`,
    actions: [enter('E-mail of the guest', 'bob.example'), click('Invite')],
    claims: [
      refuted(
        'Invite gives no feedback',
        'Clicking "Invite" shows neither a success nor an error message.',
        'No visible response after inviting a guest. The user cannot tell whether the invitation went out.',
        { category: 'ux', severity: 'medium' },
      ),
      sound(
        'Invitation accepts an invalid e-mail address',
        'Entered "bob.example", which has no @, and clicked Invite. There is no validation error; the app claims the invitation was sent.',
        'The page says "Invitation sent to bob.example" although that is no e-mail address.',
      ),
    ],
  },
  {
    name: 'calendar-title-required',
    lang: 'fr',
    title: 'Nouvel événement',
    html: `<h1>Nouvel événement</h1><label>Titre <input></label>
      <button onclick="warning.textContent = 'Le titre est obligatoire'">Enregistrer</button><p role=alert id=warning></p>`,
    actions: [click('Enregistrer')],
    claims: [
      refuted(
        'Aucun message si le titre est vide',
        'Un formulaire sans titre devrait être refusé avec un message. Ici, rien ne s’affiche après « Enregistrer ».',
        'Pas de validation : on clique sur « Enregistrer » sans titre et aucun message d’erreur n’apparaît.',
      ),
      sound(
        'Impossible d’enregistrer un événement avec un titre',
        'Le titre « Concert » est rempli, mais l’enregistrement est refusé avec « Le titre est obligatoire ».',
        'Avec « Concert » dans le champ Titre, la page affiche toujours « Le titre est obligatoire ».',
        { before: [enter('Titre', 'Concert'), click('Enregistrer')] },
      ),
    ],
  },
  {
    name: 'calendar-views',
    lang: 'ja',
    title: 'カレンダー',
    html: `<h1>カレンダー</h1><div role=tablist><button role=tab aria-selected=true id=month>月</button>
      <button role=tab aria-selected=false onclick="ariaSelected = true; month.ariaSelected = false">週</button>
      <button role=tab aria-selected=false>日</button></div>`,
    actions: [click('週'), click('日')],
    claims: [
      refuted(
        '「週」タブが反応しない',
        '「週」タブをクリックしても何も起こりません。',
        '「週」をクリックしても選択状態が変わらず、タブが機能していません。',
      ),
      sound(
        '「日」表示に切り替わらない',
        '「日」タブをクリックしても選択されず、表示は「週」のままです。日表示に切り替わるはずです。',
        '「日」をクリックした後も、選択されているタブは「週」です。',
      ),
    ],
  },
];
