/*
 * Exports self-contained chat pages as test data for telling true bug reports from false ones.
 * Each entry joins inline HTML with scripted `actions`, and its `claims` pair one `sound` report,
 * which the markup bears out after those actions, with one `refuted` report that the same markup
 * contradicts. Where a page makes a request, `answers` is keyed by the relative address the markup
 * uses, so both must change together. Claims quote labels and texts literally, so rewording the
 * HTML can silently flip a verdict. Some claims are in another language than their page, so
 * wording alone does not reveal which is true.
 */
import { click, doubleClick, enter, type JudgedPage, refuted, sound, wait } from '../judgedPages.fixture.ts';

/**
 * Verdicts hang on small mechanics. In `chat-double-send` each click captures the text before its
 * 300 ms timer runs, so the second entry still reads "On my way" although the first timer has
 * cleared the field. `chat-search` relies on `includes` being case-sensitive: "invoice" misses
 * "Invoice for May attached", both entries are hidden and "No messages match" appears. `chat-mute`
 * changes only `aria-pressed`, from false to true, which is enough to refute its claim.
 * `chat-copy-link` and `chat-history` need the `wait` in `before`, because the label changes after
 * 1500 ms and the older message arrives after 1200 ms.
 */
export const pages: JudgedPage[] = [
  {
    name: 'chat-double-send',
    title: 'Chat with Nora',
    html: `<h1>Nora</h1><ul id=log><li>Nora: Are you coming?</ul><label>Message <input id=words></label>
      <button onclick="send(words.value)">Send</button><script>const send = text => setTimeout(() => {
        log.append(Object.assign(document.createElement('li'), { textContent: 'You: ' + text })); words.value = '' }, 300)</script>`,
    actions: [enter('Message', 'On my way'), doubleClick('Send')],
    claims: [
      sound(
        'Double click on Send posts the message twice',
        'A double click on "Send" adds "You: On my way" two times. The button should be locked while sending.',
        'The conversation now has two identical entries "You: On my way".',
        { severity: 'medium' },
      ),
      refuted(
        'Sent message does not show up',
        'The message "On my way" was sent but is missing from the conversation.',
        "After sending, the conversation only contains Nora's question. My message never appears.",
      ),
    ],
  },
  {
    name: 'chat-copy-link',
    title: 'Group settings',
    html: `<h1>Hiking group</h1><button onclick="copy(this)">Copy invite link</button><script>function copy(button) {
      button.textContent = 'Copied!'; setTimeout(() => button.textContent = 'undefined', 1500) }</script>`,
    actions: [click('Copy invite link')],
    claims: [
      refuted(
        'No feedback after copying the invite link',
        'Clicking "Copy invite link" gives no confirmation. Users cannot know whether it was copied.',
        'Nothing on the page confirms that the link was copied.',
        { category: 'ux', severity: 'low', confidence: 0.7 },
      ),
      sound(
        'Button label turns into "undefined"',
        'A moment after copying the invite link, the button reads "undefined" instead of "Copy invite link".',
        'The page now shows a button named "undefined".',
        { before: [wait(2)], category: 'content', severity: 'medium' },
      ),
    ],
  },
  {
    name: 'chat-mute',
    lang: 'ja',
    title: 'トーク',
    html: `<h1>家族グループ</h1><p>未読 NaN件</p><button aria-pressed=false onclick="ariaPressed = ariaPressed !== 'true'">通知をミュート</button>`,
    actions: [click('通知をミュート')],
    claims: [
      sound(
        '未読件数が「NaN件」と表示される',
        '未読メッセージの件数は数字で表示されるべきですが、「未読 NaN件」と表示されています。',
        '画面に「未読 NaN件」と書かれています。',
        { category: 'content', severity: 'medium' },
      ),
      refuted(
        'Mute button does not work',
        'Clicked "通知をミュート" to mute the group. The button does not change and nothing indicates that the group is muted.',
        'The mute control has no effect: its state is the same before and after the click.',
      ),
    ],
  },
  {
    name: 'chat-search',
    title: 'Messages',
    html: `<h1>Messages</h1><label>Search messages <input id=query></label><button onclick="find()">Search</button>
      <ul id=hits><li>Invoice for May attached<li>See you tomorrow</ul><p id=none></p><script>function find() {
        for (const hit of hits.children) hit.hidden = !hit.textContent.includes(query.value)
        none.textContent = [...hits.children].every(({ hidden }) => hidden) ? 'No messages match' : '' }</script>`,
    actions: [enter('Search messages', 'invoice'), click('Search')],
    claims: [
      refuted(
        'No hint when a search has no results',
        'When nothing is found the page just goes blank. There should be a message that tells the user so.',
        'The empty search result has no explanatory text whatsoever.',
        { category: 'ux', severity: 'low' },
      ),
      sound(
        'Search does not find an existing message',
        'There is a message "Invoice for May attached", but a search for "invoice" finds nothing.',
        'Searching "invoice" gives "No messages match", though the list had "Invoice for May attached" before.',
      ),
    ],
  },
  {
    name: 'chat-unread',
    lang: 'es',
    title: 'Conversaciones',
    html: `<h1>Conversaciones</h1><p id=unread>3 sin leer</p><ul><li>Lucía: ¿Cenamos?</ul>
      <button onclick="unread.textContent = '-1 sin leer'">Marcar a Lucía como leída</button>`,
    actions: [click('Marcar a Lucía como leída')],
    claims: [
      sound(
        'Número negativo de mensajes sin leer',
        'Tras marcar una de tres conversaciones como leída, el contador indica "-1 sin leer". Debería indicar 2.',
        'El contador pasó de "3 sin leer" a "-1 sin leer".',
      ),
      refuted(
        'El contador de mensajes sin leer no se actualiza',
        'Al marcar una conversación como leída, el contador sigue igual que antes.',
        'Marcar como leída no produce ningún cambio en la página.',
        { severity: 'medium' },
      ),
    ],
  },
  {
    name: 'chat-history',
    lang: 'fr',
    title: 'Discussion',
    html: `<h1>Discussion</h1><button onclick="fetch('older').then(answer => answer.text()).then(text => talk.insertAdjacentHTML('beforeend', text))">Messages précédents</button>
      <ul id=talk><li>mardi : À demain !</ul>`,
    answers: {
      older: {
        delay: 1200,
        headers: { 'content-type': 'text/plain; charset=utf-8' },
        body: '<li>lundi : Bonjour Karim',
      },
    },
    actions: [click('Messages précédents')],
    claims: [
      refuted(
        '« Messages précédents » ne charge rien',
        'Le bouton ne fonctionne pas : aucun ancien message n’est ajouté à la discussion.',
        'Après le clic sur « Messages précédents », la discussion ne contient toujours que le message de mardi.',
      ),
      sound(
        'Les anciens messages s’affichent à la fin',
        'Les messages précédents devraient apparaître au-dessus. Celui de lundi est ajouté après celui de mardi.',
        'L’ordre affiché est « mardi : À demain ! » puis « lundi : Bonjour Karim ».',
        { before: [wait(2)], severity: 'medium' },
      ),
    ],
  },
  {
    name: 'chat-tracking',
    title: 'Rooms',
    html: `<h1>Rooms</h1><button onclick="enter('Kitchen: Who made soup?')">Kitchen</button> <button onclick="enter('Garden: It rains')">Garden</button>
      <p id=talk></p><label>Draft <input id=draft></label>
      <script>function enter(text) { talk.textContent = text; draft.value = ''; new Image().src = 'pixel.gif?' + text.length }</script>`,
    answers: { 'pixel.gif': { status: 500, headers: { 'content-type': 'image/gif' } } },
    actions: [click('Kitchen'), enter('Draft', 'I did'), click('Garden'), click('Kitchen')],
    claims: [
      sound(
        'Draft is lost when switching rooms',
        'I typed "I did" in Kitchen, went to Garden and came back. The draft is gone.',
        'Back in Kitchen the field "Draft" is empty; it had "I did" before I opened Garden.',
        { category: 'ux', severity: 'medium' },
      ),
      refuted(
        'Messages of a room fail to load',
        'Opening "Kitchen" triggers a request that fails with status 500, and the room stays empty.',
        'The room "Kitchen" does not show any messages because the server answers with HTTP 500.',
      ),
    ],
  },
  {
    name: 'chat-delete',
    title: 'Channel',
    html: `<h1>General</h1><p id=post>Ben: Old news</p>
      <button onclick="alert('Only admins can delete messages'); post.remove()">Delete message</button>`,
    actions: [click('Delete message')],
    claims: [
      refuted(
        'No message when deletion is not allowed',
        'A user who may not delete messages gets no explanation: clicking "Delete message" brings up no message of any kind.',
        'Clicking "Delete message" shows no dialog and no alert.',
        { category: 'ux' },
      ),
      sound(
        'Message is deleted without permission',
        'The app says "Only admins can delete messages", yet the message disappears from the channel.',
        'After the alert "Only admins can delete messages" the entry "Ben: Old news" is gone.',
      ),
    ],
  },
  {
    name: 'chat-arabic',
    lang: 'ar',
    title: 'المحادثة',
    html: `<div dir=rtl><h1>المحادثة</h1><ul id=log><li>سارة: مرحبا</ul><label>رسالة <input id=words></label>
      <button onclick="log.insertAdjacentHTML('beforeend', '<li>أنت: ' + words.value + ' (Invalid Date)'); words.value = ''">إرسال</button></div>`,
    actions: [enter('رسالة', 'أهلا'), click('إرسال')],
    claims: [
      sound(
        'Sent message shows "Invalid Date"',
        'The time next to a sent message should be readable. It says "Invalid Date".',
        'The new entry reads "أنت: أهلا (Invalid Date)".',
        { category: 'content', severity: 'medium' },
      ),
      refuted(
        'الرسالة لا تظهر بعد الإرسال',
        'بعد الضغط على «إرسال» لا تظهر الرسالة في المحادثة ولا يحدث أي شيء.',
        'زر «إرسال» لا يعمل: المحادثة لم تتغير.',
      ),
    ],
  },
  {
    name: 'chat-lost-message',
    lang: 'de',
    title: 'Support-Chat',
    html: `<h1>Support</h1><ul><li>Support: Wie können wir helfen?</ul><label>Nachricht <input id=words></label>
      <button onclick="words.value = ''">Absenden</button>`,
    actions: [enter('Nachricht', 'Mein Paket fehlt'), click('Absenden')],
    claims: [
      sound(
        'Gesendete Nachricht geht verloren',
        'Nach „Absenden“ erscheint „Mein Paket fehlt“ nicht im Verlauf.',
        'Das Eingabefeld ist leer, aber im Verlauf steht weiterhin nur „Support: Wie können wir helfen?“.',
      ),
      refuted(
        'Eingabefeld wird nach dem Absenden nicht geleert',
        'Der Text „Mein Paket fehlt“ steht nach dem Absenden noch im Feld „Nachricht“.',
        'Das Feld „Nachricht“ enthält nach „Absenden“ weiterhin den alten Text.',
        { category: 'ux', severity: 'low' },
      ),
    ],
  },
  {
    name: 'chat-contacts',
    title: 'Contacts',
    html: `<h1>Contacts</h1><table><tr><th>Name<th>Phone</tr><tr><td>Ida<td>555 0101</tr><tr><td>Ole<td></tr></table>`,
    actions: [],
    claims: [
      sound(
        'Ole has no phone number',
        'The column "Phone" is filled for Ida and empty for Ole.',
        'In the row of Ole the phone number is missing.',
        { category: 'content', severity: 'low' },
      ),
      refuted(
        'Ida has no phone number',
        'The phone number of Ida is missing in the table.',
        'In the row of Ida the column "Phone" is empty.',
        { category: 'content' },
      ),
    ],
  },
];
