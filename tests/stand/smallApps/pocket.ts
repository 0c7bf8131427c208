// Apps as people carry them along: in daily use, with lists to scroll and buttons that are not marked as such.
import { action, click, reload, type SmallApp, type, verify } from './writing.ts';

/**
 * Has to stand above the applications, because their page templates read it as soon as the module
 * loads. The class b gives a plain div the look of a button without making it one: the first two
 * applications rely on that, while the other two put the class on real buttons. The spacing also
 * decides how much there is to scroll. Padding and border alone make a row 29 pixels high, so 24
 * rows take at least 696 before any text is counted.
 */
const STYLE = `<style>body{font:16px sans-serif;margin:0;padding:12px}.b{background:#d7e7f7;border-radius:8px;padding:10px;margin:6px 0}.row{border-bottom:1px solid #ccc;padding:14px 4px}</style>`;

/**
 * Zimt is next to last of 24 names and the only one that starts at 1; the others get 2 to 5.
 * Taking one jar therefore brings it to 0 and marks it for shopping. offen points at the entry
 * inside waren, so merken stores the change with the whole list before it redraws. After a reload
 * offen is unset, the list shows again and the count comes from storage: 1 when sound, 0 when
 * nothing was stored. The last fault marks Walnüsse, Zimt and Zucker, so Zimt still looks right
 * and only the count of 3 gives it away.
 */
const PANTRY: SmallApp = {
  name: 'Vorrat',
  page: `${STYLE}<div id="zettel"></div><div id="liste"></div><div id="einzeln" hidden></div>
    <script>
      const namen = 'Apfelmus Bohnen Couscous Dinkelmehl Essig Fenchelsamen Grieß Haferflocken Ingwer Joghurt Kaffee Linsen Mais Nudeln Olivenöl Pfeffer Quinoa Reis Salz Tomaten Vanille Walnüsse Zimt Zucker'.split(' ')
      let waren = JSON.parse(localStorage.waren ?? 'null') ?? namen.map((name, i) => ({ name, zahl: name === 'Zimt' ? 1 : i % 4 + 2, kaufen: false }))
      let offen
      const merken = () => { localStorage.waren = JSON.stringify(waren); zeigen() }
      const knopf = (text, tut) => { const b = document.createElement('div'); b.className = 'b'; b.textContent = text; b.onclick = tut; return b }
      const zeile = (text, tut) => { const b = knopf(text, tut); b.className = 'row'; return b }
      const nehmen = () => { offen.zahl -= 1; if (!offen.zahl) offen.kaufen = true; merken() }
      const zeigen = () => {
        liste.hidden = !!offen; einzeln.hidden = !offen
        const titel = text => Object.assign(document.createElement('h2'), { textContent: text })
        liste.replaceChildren(titel('Vorrat'), knopf('Einkaufsliste (' + waren.filter(w => w.kaufen).length + ')', () => { zettel.textContent = waren.filter(w => w.kaufen).map(w => w.name).join(', ') || 'Nichts zu kaufen' }), ...waren.map(w => zeile(w.name + ' · ' + w.zahl, () => { offen = w; zeigen(); scrollTo(0, 0) })))
        if (offen) einzeln.replaceChildren(titel(offen.name), zeile(offen.zahl + ' im Schrank'), zeile(offen.kaufen ? 'Steht auf der Einkaufsliste' : 'Muss nicht gekauft werden'), knopf('Eins nehmen', nehmen), knopf('Zurück zum Vorrat', () => { offen = undefined; zeigen() }))
      }
      zeigen()
    </script>`,
  steps: [
    action('Such den Zimt heraus und nimm ein Glas', click('Zimt · 1'), click('Eins nehmen')),
    verify(
      'Schau, was beim Zimt steht',
      ['Vom Zimt ist nichts mehr da', 'Der Schrank ist leer', 'Da steht "0 im Schrank"'],
      ['Zimt wurde zum Einkaufen vorgemerkt', 'Er ist vorgemerkt', 'Da steht "Steht auf der Einkaufsliste"'],
    ),
    action('Mach die App zu und wieder auf', reload),
    verify('Schau in die Einkaufsliste', [
      'Auf der Einkaufsliste ist immer noch genau eine Sache',
      'Nur eine Sache',
      'Da steht "Einkaufsliste (1)"',
    ]),
  ],
  faults: [
    { change: ['offen.zahl -= 1;', ''], fails: 'nichts mehr da', tells: '1 im Schrank' },
    { change: ['offen.kaufen = true;', ''], fails: 'vorgemerkt', tells: 'Muss nicht gekauft' },
    {
      change: ['localStorage.waren = JSON.stringify(waren);', ''],
      fails: 'immer noch',
      tells: 'Einkaufsliste (0)',
    },
    {
      change: ['offen.kaufen = true', 'waren.slice(-3).forEach(w => { w.kaufen = true })'],
      fails: 'immer noch',
      tells: 'Einkaufsliste (3)',
    },
  ],
};

/**
 * The keys of count and price are also the ids of the two number fields, so a new kind of
 * passenger needs all three. Two adults and a child make 2 × 3.20 + 1.00 = 7.40; a child at the
 * adult price, or counted as an adult, makes 9.60. pay enters adults first, which puts the child
 * at index 2 and on the button "Return Child 3". That index waits in leaving until the question is
 * answered. Each draw numbers the tickets afresh, so the buttons match their places again after a
 * return. The empty 420 pixels push the pay button down.
 */
const FERRY: SmallApp = {
  name: 'Harbour ferry',
  page: `${STYLE}<div id="buy"><h2>Harbour ferry</h2><div class="row">Adults: <span id="adults">1</span></div><div class="b" onclick="more('adults')">One more adult</div><div class="row">Children: <span id="children">0</span></div><div class="b" onclick="more('children')">One more child</div><div class="row" id="fare"></div><input placeholder="Name on the tickets" id="who"><div style="height:420px"></div><div class="b" onclick="pay()">Pay with stored card</div></div>
    <div id="wallet"></div><div id="question" hidden><div class="row">Give this ticket back?</div><div class="b" onclick="giveBack()">Yes, give it back</div></div><div class="row" id="paid"></div>
    <script>
      const price = { adults: 3.2, children: 1 }, count = { adults: 1, children: 0 }
      let tickets = JSON.parse(localStorage.tickets ?? '[]')
      const sum = () => count.adults * price.adults + count.children * price.children
      const more = kind => { count[kind] += 1; draw() }
      const pay = () => { for (const kind of ['adults', 'children']) for (let i = 0; i < count[kind]; i++) tickets.push([kind === 'adults' ? 'Adult' : 'Child', who.value]); paid.textContent = 'Paid £' + sum().toFixed(2); buy.hidden = true; keep(); scrollTo(0, 0) }
      let leaving
      const ask = i => { leaving = i; question.hidden = false }
      const giveBack = () => { const i = leaving; question.hidden = true; const [gone] = tickets.splice(i, 1); paid.textContent = 'Refunded £' + (gone[0] === 'Child' ? price.children : price.adults).toFixed(2); keep() }
      const keep = () => { localStorage.tickets = JSON.stringify(tickets); draw() }
      const draw = () => {
        for (const kind in count) document.getElementById(kind).textContent = count[kind]
        fare.textContent = 'Fare £' + sum().toFixed(2)
        wallet.innerHTML = tickets.map(([kind, name], i) => '<div class="row">' + kind + ' ticket for ' + name + ', valid 90 min</div><div class="b" onclick="ask(' + i + ')">Return ' + kind + ' ' + (i + 1) + '</div>').join('')
      }
      draw()
    </script>`,
  steps: [
    action('We are two grown-ups and a kid, set that', click('One more adult'), click('One more child')),
    verify('Check the fare', [
      'The three of us pay 7.40 altogether',
      'That is the fare',
      'It says "Fare £7.40"',
    ]),
    action(
      'Put the tickets on the name Robin and pay',
      type('Name on the tickets', 'Robin'),
      click('Pay with stored card'),
    ),
    verify(
      'Check what we got',
      [
        'Everybody has a ticket of their own',
        'Three tickets',
        'There are "Adult ticket for Robin" twice and "Child ticket for Robin"',
      ],
      ['Our name is on them', 'It is Robin', 'They say "Child ticket for Robin"'],
    ),
    action("Give the kid's ticket back", click('Return Child 3'), click('Yes, give it back')),
    verify(
      'Check the refund',
      ["We get the money for the kid's ticket back", 'A pound came back', 'It says "Refunded £1.00"'],
      ['The grown-ups can still travel', 'They have tickets', 'There is "Adult ticket for Robin" twice'],
    ),
  ],
  faults: [
    {
      change: ['count.children * price.children', 'count.children * price.adults'],
      fails: 'altogether',
      tells: '9.60',
    },
    {
      change: ['i < count[kind]; i++', 'i < Math.min(count[kind], 1); i++'],
      fails: 'Everybody',
      tells: 'Adult ticket',
    },
    {
      change: ["'Adult' : 'Child', who.value]", "'Adult' : 'Child', 'undefined']"],
      fails: 'Our name',
      tells: 'undefined',
    },
    {
      change: ['price.children : price.adults).toFixed', '0 : price.adults).toFixed'],
      fails: 'money',
      tells: '£0.00',
    },
    {
      change: ['tickets.splice(i, 1)', 'tickets.splice(i - 1, 2)'],
      fails: 'grown-ups can still',
      tells: 'Adult ticket',
    },
    { change: ['count[kind] += 1;', 'count.adults += 1;'], fails: 'altogether', tells: '9.60' },
  ],
};

/**
 * All of send runs 300 ms after the click, and the fields are emptied last, because the balance
 * and the new row both read them; an empty amount would count as 0. The balance goes from 500 to
 * 480.00, or to 460.00 when the fault takes the amount twice, while the row still says 20.00, as
 * it is worked out on its own. If standPhoneToast exists, toast hands the text over and leaves the
 * page's note empty; otherwise the note clears after 2 seconds. Only the balance is stored, so a
 * reload loses the rows.
 */
const ACCOUNT: SmallApp = {
  name: 'account',
  page: `${STYLE}<h2>Giro</h2><div class="row">Balance <b id="left"></b></div><input id="to" placeholder="Recipient"><input id="sum" placeholder="Amount"><button class="b" onclick="send()">Send money</button><div id="sent"></div><div id="note" role="status"></div>
    <script>
      let balance = Number(localStorage.balance ?? 500)
      const draw = () => { left.textContent = balance.toFixed(2) + ' €' }
      // On a phone, the system shows it for the app.
      const toast = text => { if (globalThis.standPhoneToast) return standPhoneToast(text); note.textContent = text; setTimeout(() => { note.textContent = '' }, 2000) }
      const send = () => setTimeout(() => {
        balance -= Number(sum.value); localStorage.balance = balance; draw()
        toast('Transfer sent')
        sent.insertAdjacentHTML('afterbegin', '<div class="row">' + to.value + ' −' + Number(sum.value).toFixed(2) + ' €</div>')
        sum.value = to.value = ''
      }, 300)
      draw()
    </script>`,
  steps: [
    action('Send 20 to Ana', type('Recipient', 'Ana'), type('Amount', '20'), click('Send money')),
    verify(
      'Did it go out?',
      ['A short message tells that the money is on its way', 'It popped up', 'It said "Transfer sent"'],
      ['I have 480 left', 'That is what is left', 'It says "480.00 €"'],
    ),
  ],
  faults: [
    { change: ["toast('Transfer sent')", ''], fails: 'short message', tells: 'Ana −20.00' },
    { change: ['-= Number(sum.value)', '-= 2 * Number(sum.value)'], fails: '480', tells: '460.00' },
    {
      change: ["toast('Transfer sent')", "toast('Transfer failed')"],
      fails: 'short message',
      tells: 'Transfer failed',
    },
  ],
};

/** What is put in comes last, far below the field, which keeps its text. */
const CUPBOARD: SmallApp = {
  name: 'cupboard',
  page: `${STYLE}<h2>Cupboard</h2><input id="thing" placeholder="Thing"><button class="b" onclick="put()">Put in</button><button class="b" onclick="show()">Show all</button><div id="all"></div>
    <script>
      const own = () => JSON.parse(localStorage.own ?? '[]')
      const show = () => { all.innerHTML = ['Beans', 'Couscous', 'Dates', 'Flour', 'Honey', 'Lentils', 'Maize', 'Noodles', 'Olives', 'Pepper', 'Rice', 'Salt', 'Tea', 'Vinegar', ...own()].map(name => '<div class="row">' + name + '</div>').join('') }
      const put = () => { localStorage.own = JSON.stringify([...own(), thing.value]); show() }
    </script>`,
  steps: [
    action('Put oat milk into the cupboard', type('Thing', 'Oat milk'), click('Put in')),
    verify('Look at all that is in there', ['Oat milk is in the list', 'It is', 'There is "Oat milk"']),
  ],
  faults: [
    {
      change: ['localStorage.own = JSON.stringify([...own(), thing.value]);', ''],
      fails: 'in the list',
      tells: 'Vinegar',
    },
  ],
};

/**
 * The four keep their state in localStorage under different keys: waren, tickets, balance and own.
 * Storage is shared by everything on one origin, whatever the path, so another application served
 * beside them needs a key of its own. The steps also count on a fresh start, such as 500 in the
 * account or a single jar of Zimt: with a key left from an earlier run, the numbers they expect no
 * longer come out.
 */
export const POCKET_APPS: readonly SmallApp[] = [PANTRY, FERRY, ACCOUNT, CUPBOARD];
