// What people get done on the web in a few minutes, with plans in the words in which product managers and testers ask for it.
// They break as such pages do: done is said and nothing is kept, the wrong row changes, a sum or a state stays behind.
import { action, click, expecting, reload, SAY, type SmallApp, type, verify } from './writing.ts';

/**
 * Bookings live in `localStorage`, which is why the list comes back after the reload. `cancel`
 * takes a position in `booked`, and that stays right because `draw` rebuilds the buttons after
 * every change. The first fault drops the save in `book` only: the confirmation and the list still
 * look right until the reload shows "You have no appointments". Its search text spans a line break
 * and eight spaces, so reindenting the script stops it matching. The second stores 3:30 PM, which
 * also leaves the 2:30 PM button enabled. The expectations use 14:30 and 14/10/2027 where the page
 * writes 2:30 PM and 14 October 2027.
 */
const DOCTOR: SmallApp = {
  name: 'doctor',
  page: `<h1>Dr Weber's practice</h1><h2>Thursday, 14 October 2027</h2><ul id="slots"></ul>
    <label>Reason for your visit <input id="reason"></label> <button onclick="book()">Book appointment</button>${SAY}
    <h2>My appointments</h2><ul id="mine"></ul>
    <script>
      const times = ['9:00 AM', '11:15 AM', '2:30 PM', '4:00 PM']
      let chosen = '', booked = JSON.parse(localStorage.booked ?? '[]')
      const choose = time => { chosen = time; draw() }
      const book = () => {
        if (!chosen) return say('Please choose a time first')
        booked.push({ time: chosen, reason: reason.value })
        localStorage.booked = JSON.stringify(booked)
        chosen = ''
        say('Your appointment is booked')
        draw()
      }
      const cancel = at => { booked.splice(at, 1); localStorage.booked = JSON.stringify(booked); say('Your appointment was cancelled'); draw() }
      const draw = () => {
        slots.innerHTML = times.map(time => '<li><button ' + (booked.some(each => each.time === time) ? 'disabled' : '') + ' aria-pressed="' + (chosen === time) + '" onclick="choose(this.textContent)">' + time + '</button></li>').join('')
        mine.innerHTML = booked.map((each, at) => '<li>14 October 2027, ' + each.time + ' – ' + each.reason + ' <button onclick="cancel(' + at + ')">Cancel appointment</button></li>').join('') || '<li>You have no appointments</li>'
      }
      draw()
    </script>`,
  steps: [
    action('Pick the slot at half past two in the afternoon', click('2:30 PM')),
    action(
      'Enter "Check-up" as the reason and book it. You should get a confirmation',
      type('Reason for your visit', 'Check-up'),
      click('Book appointment'),
    ),
    verify(
      'Check my appointments',
      ['The appointment is at 14:30', 'Yes, at 2:30 PM', 'It says "2:30 PM"', expecting('14:30')],
      ['Nobody else can book that slot now', 'The button is greyed out', 'The button "2:30 PM" is disabled'],
    ),
    action('Refresh the page', reload),
    verify('Check my appointments again', [
      'The booking survived the refresh and has the right date',
      'Still there, on the 14th',
      'It says "14 October 2027, 2:30 PM – Check-up"',
      expecting('14/10/2027'),
    ]),
    action('Cancel the appointment', click('Cancel appointment')),
    verify(
      'Check that it is gone',
      ["I don't have any appointments anymore", 'None left', 'It says "You have no appointments"'],
      ['The slot is free again', 'It can be clicked again', 'The button "2:30 PM" is there and enabled'],
    ),
  ],
  faults: [
    {
      change: ['localStorage.booked = JSON.stringify(booked)\n        chosen', 'chosen'],
      fails: 'survived the refresh',
      tells: 'You have no appointments',
    },
    {
      change: ['{ time: chosen, reason', "{ time: chosen.replace('2:30', '3:30'), reason"],
      fails: 'at 14:30',
      tells: '3:30 PM',
    },
    {
      change: ['booked.splice(at, 1); localStorage', 'localStorage'],
      fails: 'any appointments anymore',
      tells: 'Check-up',
    },
  ],
};

/**
 * `senden` turns German notation into a number by dropping the dot and making the comma a point:
 * "250,50" becomes 250.5 and "5.000" becomes 5000. The balance goes from 1299 to 1048.5, which
 * `euro` writes as "1.048,50 €". The limit is tested before anything changes, so a refused
 * transfer leaves both balance and list alone; without that test, 5000 would go through and be
 * reported as done. `unshift` puts the newest entry first, as the first check after the transfer
 * expects. The second attempt types only an amount, because the recipient field is never cleared.
 */
const TRANSFER: SmallApp = {
  name: 'Überweisung',
  page: `<h1>Girokonto</h1><p>Kontostand: <b id="stand"></b></p>
    <label>Empfänger <input id="wer"></label> <label>Betrag <input id="betrag"></label> <button onclick="senden()">Überweisen</button>${SAY}
    <h2>Umsätze</h2><table><tbody id="liste"></tbody></table>
    <script>
      let konto = 1299
      const umsaetze = [['Gehalt', 2100], ['Miete', -801]]
      const euro = zahl => zahl.toLocaleString('de-DE', { style: 'currency', currency: 'EUR' })
      const senden = () => {
        const zahl = Number(betrag.value.replace('.', '').replace(',', '.'))
        if (zahl > konto) return say('Dafür reicht Ihr Guthaben nicht aus')
        konto -= zahl
        umsaetze.unshift([wer.value, -zahl])
        say('Überweisung ausgeführt')
        zeigen()
      }
      const zeigen = () => {
        stand.textContent = euro(konto)
        liste.innerHTML = umsaetze.map(([name, zahl]) => '<tr><td>' + name + '<td>' + euro(zahl)).join('')
      }
      zeigen()
    </script>`,
  steps: [
    verify('Kontostand ansehen', [
      'Auf dem Konto sind 1299 Euro',
      'Stimmt',
      'Dort steht "1.299,00 €"',
      expecting('1299,00 EUR'),
    ]),
    action(
      'Überweise 250,50 € an die Stadtwerke',
      ...[type('Empfänger', 'Stadtwerke'), type('Betrag', '250,50'), click('Überweisen')],
    ),
    verify(
      'Umsätze prüfen',
      [
        'Die Überweisung steht ganz oben in der Liste',
        'Sie ist der erste Eintrag',
        'Zuerst kommt "Stadtwerke"',
      ],
      [
        'Der Betrag wurde vom Konto abgezogen',
        'Das Konto hat jetzt 1.048,50 €',
        'Dort steht "1.048,50 €"',
        expecting('1048.50'),
      ],
      ['Es wurde nicht doppelt abgebucht', 'Nur einmal', 'Es gibt nur ein Mal "Stadtwerke"'],
    ),
    action(
      'Versuche, 5.000 € zu überweisen. Das muss abgelehnt werden',
      type('Betrag', '5.000'),
      click('Überweisen'),
    ),
    verify('Kontostand noch einmal ansehen', [
      'Am Kontostand hat sich nichts geändert',
      'Gleich wie vorher',
      'Dort steht immer noch "1.048,50 €"',
    ]),
  ],
  faults: [
    { change: ['konto -= zahl', ''], fails: 'vom Konto abgezogen', tells: '1.299,00' },
    {
      change: [
        'umsaetze.unshift([wer.value, -zahl])',
        'umsaetze.unshift([wer.value, -zahl], [wer.value, -zahl])',
      ],
      fails: 'nicht doppelt',
      tells: 'Stadtwerke',
    },
    {
      change: ["if (zahl > konto) return say('Dafür reicht Ihr Guthaben nicht aus')", ''],
      fails: '5.000',
      tells: 'Überweisung ausgeführt',
    },
  ],
};

/**
 * `isMiles` alone decides the direction, and both labels and the result follow from it. 5 ×
 * 1.609344 is 8.04672, shown as 8.05 km; after the swap 5 / 1.609344 gives 3.11 mi. `swap` has to
 * call `draw` itself, since otherwise only typing redraws: without that call the labels change
 * places while the old "5 mi = 8.05 km" stays. The `NaN` test covers letters as well as the empty
 * field at the start. The third fault alters only the multiplication, so miles come out as 9.26 km
 * while the way back stays right.
 */
const CONVERTER: SmallApp = {
  name: 'converter',
  page: `<h1>Convert anything</h1><label>Amount <input id="amount" oninput="draw()"></label>
    <p><span id="one">Miles</span> to <span id="other">Kilometres</span> <button onclick="swap()">Swap</button></p>
    <p id="result" aria-live="polite"></p>
    <script>
      let isMiles = true
      const swap = () => { isMiles = !isMiles; one.textContent = isMiles ? 'Miles' : 'Kilometres'; other.textContent = isMiles ? 'Kilometres' : 'Miles'; draw() }
      const draw = () => {
        const value = parseFloat(amount.value)
        if (Number.isNaN(value)) return result.textContent = 'Enter a number'
        result.textContent = value + (isMiles ? ' mi = ' : ' km = ') + (isMiles ? value * 1.609344 : value / 1.609344).toFixed(2) + (isMiles ? ' km' : ' mi')
      }
      draw()
    </script>`,
  steps: [
    action('Convert 5 miles to kilometres', type('Amount', '5')),
    verify('See the result', [
      '5 miles are about 8 kilometres',
      'Yes, a bit more than eight',
      'It says "5 mi = 8.05 km"',
      expecting('8,05 km'),
    ]),
    action('Swap the units', click('Swap')),
    verify('See the result', [
      'The result updates right away, without typing the number again',
      'It is 3.11 miles now',
      'It says "5 km = 3.11 mi"',
    ]),
    action('Type letters instead of a number', type('Amount', 'abc')),
    verify('See the result', [
      'There is no "NaN" or other nonsense',
      'It asks for a number',
      'It says "Enter a number"',
    ]),
  ],
  faults: [
    { change: ["'Miles'; draw() }", "'Miles' }"], fails: 'updates right away', tells: '8.05 km' },
    {
      change: ["if (Number.isNaN(value)) return result.textContent = 'Enter a number'", ''],
      fails: 'NaN',
      tells: 'NaN',
    },
    { change: ['value * 1.609344', 'value * 1.852'], fails: 'about 8', tells: '9.26' },
  ],
};

/**
 * The counts start at 3, 2 and 1, six in all. A vote for sushi makes them 3, 3 and 1, so the total
 * reads 7 and the rounded shares are 43, 43 and 14 %. `vote` sets `hasVoted` before it calls
 * `draw`, because the rebuilt buttons take their `disabled` from that flag. The doubled
 * backslashes leave one backslash in the page's script, which keeps the quotes around the name
 * inside the string. With `||=` the total is written only while it is empty, so it stays at "6
 * people have voted" from the first drawing.
 */
const POLL: SmallApp = {
  name: 'poll',
  page: `<h1>Where do we have lunch?</h1><ul id="options"></ul><p id="sum"></p>${SAY}
    <script>
      const votes = { Pizza: 3, Sushi: 2, Salad: 1 }
      let hasVoted = false
      const vote = name => { votes[name] += 1; hasVoted = true; say('Thanks for voting!'); draw() }
      const draw = () => {
        const all = Object.values(votes).reduce((one, other) => one + other)
        options.innerHTML = Object.entries(votes).map(([name, count]) => '<li>' + name + ': ' + count + (count === 1 ? ' vote' : ' votes') + ' (' + Math.round(100 * count / all) + ' %) <button ' + (hasVoted ? 'disabled' : '') + ' onclick="vote(\\'' + name + '\\')">Vote for ' + name + '</button></li>').join('')
        sum.textContent = all + ' people have voted'
      }
      draw()
    </script>`,
  steps: [
    verify('Look at the poll before voting', [
      'Pizza is in the lead',
      'It has the most votes',
      'It says "Pizza: 3 votes"',
    ]),
    action('Vote for sushi and make sure the page thanks you', click('Vote for Sushi')),
    verify(
      'Look at the results',
      ['My vote was counted for sushi', 'Sushi has one more', 'It says "Sushi: 3 votes"'],
      ['Pizza and sushi are now tied', 'Both have three', 'It says "Pizza: 3 votes" and "Sushi: 3 votes"'],
      ['Seven people have voted in total', '7 people', 'It says "7 people have voted"'],
      ['It is not possible to vote twice', 'All buttons are off', 'The button "Vote for Sushi" is disabled'],
    ),
  ],
  faults: [
    {
      change: ['votes[name] += 1', 'votes.Pizza += 1'],
      fails: 'counted for sushi',
      tells: 'Sushi: 2',
    },
    { change: ["(hasVoted ? 'disabled' : '')", "''"], fails: 'vote twice', tells: 'Vote for Sushi' },
    {
      change: ["sum.textContent = all + ' people", "sum.textContent ||= all + ' people"],
      fails: 'Seven people',
      tells: '6 people',
    },
  ],
};

/**
 * Hours are kept as minutes: 17:30 is 1050, 9:00 is 540, and less a break of 30 that leaves 480,
 * shown as "8h 00m". The unary plus in `minutes` matters, as without it the minute would be
 * appended as text instead of added; the subtraction converts `rest.value` by itself. The total
 * grows from 930 to 1410 minutes, so from "15h 30m" to "23h 30m". Leaving out the break gives 510
 * minutes, or "8h 30m". `submit` hides the whole `entry` block, while "Submit week" stands outside
 * it and remains, as the last check says.
 */
const TIMES: SmallApp = {
  name: 'time sheet',
  page: `<h1>Time sheet, week 23</h1><p>Status: <b id="state">Draft</b></p><table><tbody id="rows"></tbody><tfoot><tr><th>Total<th id="total"></tfoot></table>
    <div id="entry"><label>Day <input id="day"></label> <label>From <input id="from"></label> <label>Until <input id="until"></label> <label>Break (minutes) <input id="rest"></label> <button onclick="add()">Add hours</button></div>
    <button onclick="submit()">Submit week</button>${SAY}
    <script>
      const days = [['Monday', 480], ['Tuesday', 450]]
      const minutes = time => { const [hour, minute] = time.split(':'); return hour * 60 + +minute }
      const hours = all => Math.floor(all / 60) + 'h ' + String(all % 60).padStart(2, '0') + 'm'
      const add = () => { days.push([day.value, minutes(until.value) - minutes(from.value) - rest.value]); say('Hours added'); draw() }
      const submit = () => { state.textContent = 'Submitted'; entry.hidden = true; say('Your week has been sent to Jana Novak for approval') }
      const draw = () => {
        rows.innerHTML = days.map(([name, all]) => '<tr><td>' + name + '<td>' + hours(all)).join('')
        total.textContent = hours(days.reduce((sum, [, all]) => sum + all, 0))
      }
      draw()
    </script>`,
  steps: [
    action(
      'Log Wednesday from 9:00 to 17:30 with half an hour of break',
      ...[type('Day', 'Wednesday'), type('From', '9:00'), type('Until', '17:30')],
      ...[type('Break (minutes)', '30'), click('Add hours')],
    ),
    verify(
      'Check the sheet',
      ['Wednesday shows 8 hours', 'It does', 'Next to "Wednesday" it says "8h 00m"', expecting('8:00')],
      ['The total went up to 23.5 hours', 'It is 23 and a half now', 'It says "23h 30m"'],
      ['Monday and Tuesday were not touched', 'Same as before', 'Monday has "8h 00m", Tuesday "7h 30m"'],
    ),
    action('Hand in the week', click('Submit week')),
    verify(
      'Check what happened',
      ['The status is "submitted"', 'It changed', 'It says "Submitted"'],
      ['My boss Jana gets it for approval', 'It went to her', 'It says "sent to Jana Novak for approval"'],
      ['I can no longer add hours', 'The form has disappeared', 'Only "Submit week" is left'],
    ),
  ],
  faults: [
    { change: ['- rest.value', ''], fails: 'Wednesday shows', tells: '8h 30m' },
    {
      change: ['total.textContent =', 'total.textContent ||='],
      fails: 'total went up',
      tells: '15h 30m',
    },
    { change: ["state.textContent = 'Submitted'; ", ''], fails: 'The status is', tells: 'Draft' },
  ],
};

/**
 * Dates are stored as year, month and day, so comparing them as text also orders them by time.
 * Comparing the shown form instead would put "Mar 31, 2027" first and "Apr 30, 2027" last.
 * `newest` sorts `files` itself and redraws, which keeps the positions in the buttons valid.
 * `edit` holds on to the entry rather than its position, so `rename` changes that same entry in
 * the list. After sorting, March is at position 1, and the first fault removes position 0, the
 * April invoice, while still naming March. Used space falls from 5.6 to 5.2 MB when the 0.4 MB
 * file goes.
 */
const FILES: SmallApp = {
  name: 'files',
  page: `<h1>My files</h1><p id="used"></p><button onclick="newest()">Newest first</button><table><thead><tr><th>Name<th>Size<th>Changed<th></thead><tbody id="rows"></tbody></table>
    <div id="renaming" hidden><label>New file name <input id="fresh"></label> <button onclick="rename()">Apply</button></div>${SAY}<p id="trouble" role="alert"></p>
    <script>
      let chosen, files = [['budget.xlsx', 1.5, '2027-01-04'], ['invoice-march.pdf', 0.4, '2027-03-31'], ['invoice-april.pdf', 0.5, '2027-04-30'], ['holiday.jpg', 3.2, '2026-08-15']]
      const newest = () => { files.sort((one, other) => other[2].localeCompare(one[2])); draw() }
      const remove = at => { const [[name]] = files.splice(at, 1); say(name + ' was deleted'); draw() }
      const edit = at => { chosen = files[at]; renaming.hidden = false }
      const rename = () => { chosen[0] = fresh.value; renaming.hidden = true; say('Renamed'); draw() }
      const shown = date => new Date(date).toLocaleDateString('en-US', { month: 'short', day: 'numeric', year: 'numeric' })
      const draw = () => {
        used.textContent = files.reduce((sum, [, size]) => sum + size, 0).toFixed(1) + ' MB of 10 MB used'
        rows.innerHTML = files.map(([name, size, date], at) => '<tr><td>' + name + '<td>' + size + ' MB<td>' + shown(date) + '<td><button onclick="edit(' + at + ')">Rename ' + name + '</button> <button onclick="remove(' + at + ')">Delete ' + name + '</button>').join('')
      }
      draw()
    </script>`,
  steps: [
    action('Put the newest files on top', click('Newest first')),
    verify('Check the order', [
      'The April invoice is first and the holiday photo is last',
      'In that order',
      '"invoice-april.pdf" comes first, "holiday.jpg" last',
    ]),
    action(
      'Rename the budget to plan.xlsx',
      ...[click('Rename budget.xlsx'), type('New file name', 'plan.xlsx'), click('Apply')],
    ),
    verify(
      'Check the list',
      ['budget.xlsx is now called plan.xlsx', 'It is', 'The list has "plan.xlsx"'],
      ['Renaming works without any error', 'No error', 'It only says "Renamed"'],
    ),
    action('Delete the invoice from March', click('Delete invoice-march.pdf')),
    verify(
      'Check the list',
      [
        'The March invoice is gone but the April one is still there',
        'Only March is gone',
        'The list still has "invoice-april.pdf"',
      ],
      ['The used space went down from 5.6 to 5.2 MB', 'It did', 'It says "5.2 MB of 10 MB used"'],
    ),
  ],
  faults: [
    {
      change: [
        'const [[name]] = files.splice(at, 1); say(name',
        'const { 0: name } = files[at]; files.splice(at - 1, 1); say(name',
      ],
      fails: 'March invoice is gone',
      tells: 'invoice-march.pdf',
    },
    {
      change: [
        "say('Renamed'); draw()",
        "say('Renamed'); trouble.textContent = 'Sync failed: the file is locked'; draw()",
      ],
      fails: 'without any error',
      tells: 'Sync failed',
    },
    {
      change: ['other[2].localeCompare(one[2])', 'shown(other[2]).localeCompare(shown(one[2]))'],
      fails: 'April invoice is first',
      tells: 'invoice',
    },
  ],
};

/**
 * Only a sent message has a fourth value, its state, and that state also decides whether "Delete
 * for everyone" is shown, so the two messages from the start have no such button. `remove`
 * overwrites the entry instead of cutting it out: the others keep their places, and the new entry
 * has no state, so its button goes too. `send` ignores an empty field and must read the text
 * before clearing it. "Not delivered" still contains the word "delivered" and still counts as a
 * state, so that broken page keeps its button and differs only in the wording.
 */
const CHAT: SmallApp = {
  name: 'messenger',
  page: `<h1>Family</h1><p id="people">Mum, Dad and Lea</p><ol id="list"></ol><label>Message <input id="text"></label> <button onclick="send()">Send</button>
    <script>
      const talk = [['Mum', 'Dinner on Sunday?', '6:02 PM'], ['Lea', 'Sure, what time?', '6:05 PM']]
      const send = () => { if (!text.value) return; talk.push(['You', text.value, '6:10 PM', 'Delivered']); text.value = ''; draw() }
      const remove = at => { talk[at] = ['You', 'This message was deleted', '6:10 PM']; draw() }
      const draw = () => {
        list.innerHTML = talk.map(([who, words, time, state], at) => '<li><b>' + who + '</b> ' + words + ' <small>' + time + (state ? ' · ' + state : '') + '</small>' + (state ? ' <button onclick="remove(' + at + ')">Delete for everyone</button>' : '') + '</li>').join('')
      }
      draw()
    </script>`,
  steps: [
    action('Write "See you at 7!" and send it', type('Message', 'See you at 7!'), click('Send')),
    verify(
      'Check the chat',
      ['My message appears at the bottom', 'It is the last one', 'Last comes "See you at 7!"'],
      ['It was sent only once', 'Once', 'There is one "See you at 7!"'],
      ['The message got through', 'It was delivered', 'It says "Delivered"'],
      ['The input is cleared after sending', 'It is empty', 'The field "Message" is empty'],
    ),
    action('Delete it for everyone', click('Delete for everyone')),
    verify(
      'Check the chat',
      ['Nobody can read the message anymore', 'The words are gone', 'It says "This message was deleted"'],
      [
        "Mum's and Lea's messages are still there",
        'Both',
        'It says "Dinner on Sunday?" and "Sure, what time?"',
      ],
    ),
  ],
  faults: [
    {
      change: ["'Delivered']); text", "'Delivered'], ['You', text.value, '6:10 PM', 'Delivered']); text"],
      fails: 'only once',
      tells: 'See you at 7!',
    },
    {
      change: ["'Delivered']); text", "'Not delivered']); text"],
      fails: 'got through',
      tells: 'Not delivered',
    },
    { change: ["text.value = ''; draw()", 'draw()'], fails: 'input is cleared', tells: 'See you at 7!' },
  ],
};

/**
 * List and counter both come from `hallados`, so they agree on every drawing. An empty limit lets
 * every price through; otherwise comparing the number with the field's text converts the text to a
 * number. At 100, the prices 85 and 49.9 remain, and the pool filter then leaves only Hotel
 * Triana, which switches the counter to the singular "1 hotel encontrado". The first fault lets in
 * anything below 200, so Hotel Alameda at 120 appears and Palacio Real at 240 does not. With `||=`
 * the counter keeps "4 hoteles encontrados" from the first drawing.
 */
const HOTELS: SmallApp = {
  name: 'hoteles',
  page: `<h1>Hoteles en Sevilla</h1><label>Precio máximo <input id="limite" oninput="mostrar()"></label> <label><input type="checkbox" id="piscina" onchange="mostrar()"> Con piscina</label>
    <p><output id="cuantos"></output></p><ul id="lista"></ul>
    <script>
      const hoteles = [['Hotel Triana', 85, true], ['Palacio Real', 240, true], ['Pensión Lola', 49.9, false], ['Hotel Alameda', 120, false]]
      const mostrar = () => {
        const hallados = hoteles.filter(([, precio, agua]) => (!limite.value || precio <= limite.value) && (!piscina.checked || agua))
        cuantos.textContent = hallados.length + (hallados.length === 1 ? ' hotel encontrado' : ' hoteles encontrados')
        lista.innerHTML = hallados.map(([nombre, precio, agua]) => '<li>' + nombre + ', ' + precio.toLocaleString('es-ES', { style: 'currency', currency: 'EUR' }) + ' por noche' + (agua ? ', piscina' : '') + '</li>').join('')
      }
      mostrar()
    </script>`,
  steps: [
    action('Pon el precio máximo en 100 €', type('Precio máximo', '100')),
    verify(
      'Revisa los resultados',
      [
        'No sale ningún hotel de más de 100 €',
        'Todos son más baratos',
        'Salen "Hotel Triana, 85,00 €" y "Pensión Lola, 49,90 €"',
      ],
      ['El contador indica 2 hoteles', 'Dos', 'Dice "2 hoteles encontrados"'],
      ['La pensión cuesta 49,90 €', 'Sí', 'Dice "49,90 €"', expecting('49.90')],
    ),
    action('Marca "Con piscina"', click('Con piscina')),
    verify('Revisa los resultados', [
      'Solo queda el Hotel Triana',
      'Es el único',
      'Dice "1 hotel encontrado" y "Hotel Triana"',
    ]),
  ],
  faults: [
    {
      change: ['precio <= limite.value', 'String(precio) <= limite.value || precio < 200'],
      fails: 'más de 100',
      tells: 'Hotel Alameda',
    },
    {
      change: ['cuantos.textContent =', 'cuantos.textContent ||='],
      fails: 'El contador',
      tells: '4 hoteles',
    },
    { change: ['(!piscina.checked || agua)', 'true'], fails: 'Solo queda', tells: 'Pensión Lola' },
  ],
};

/**
 * The upgrade writes plan, badge and next payment separately, so one of them can stay behind while
 * the message still reports success; the first fault does this to the badge. The order of steps
 * matters: `next` is empty until the upgrade fills it, and "Yes, cancel" can be clicked only once
 * `showModal` has opened the dialog. `leave` changes `next` but neither plan nor badge, so the
 * Team plan remains on show until its end date. Without that change "Next payment: April 1, 2027"
 * stays beside the words that say it was cancelled. The expectations write price and date
 * differently from the page, as "1299 USD" and "01.04.2027".
 */
const SUBSCRIPTION: SmallApp = {
  name: 'subscription',
  page: `<header>Acme Cloud <span id="badge">Basic</span></header><h1>Your subscription</h1><p id="plan"></p><p id="next"></p>
    <button onclick="plan.textContent = 'Team plan, $1,299.00 per year'; badge.textContent = 'Team'; next.textContent = 'Next payment: April 1, 2027'; say('You are on the Team plan now')">Upgrade to Team</button>
    <button onclick="ask.showModal()">Cancel subscription</button>
    <dialog id="ask"><p>Do you really want to leave?</p><button onclick="leave()">Yes, cancel</button> <button onclick="ask.close()">Stay</button></dialog>${SAY}
    <script>
      plan.textContent = 'Basic plan, $0.00'
      const leave = () => { ask.close(); next.textContent = 'Ends on April 1, 2027, no further payments'; say('Your subscription has been cancelled') }
    </script>`,
  steps: [
    action('Upgrade to the Team plan', click('Upgrade to Team')),
    verify(
      'Verify the new plan',
      ['It costs $1299 a year', 'Correct price', 'It says "$1,299.00 per year"', expecting('1299 USD')],
      [
        'The next payment is due on 1 April 2027',
        'That is the date',
        'It says "Next payment: April 1, 2027"',
        expecting('01.04.2027'),
      ],
      ['The badge at the top has changed from Basic to Team', 'It has', 'At the top it says "Team"'],
    ),
    action('Click "Cancel subscription" and make sure I am asked first', click('Cancel subscription')),
    action('Confirm it', click('Yes, cancel')),
    verify(
      'Verify the cancellation',
      ["I won't be charged again", 'No more payments', 'It says "no further payments"'],
      ['I keep my plan until the end of the paid period', 'Until April', 'It says "Ends on April 1, 2027"'],
    ),
  ],
  faults: [
    { change: ["badge.textContent = 'Team'; ", ''], fails: 'badge at the top', tells: 'Basic' },
    {
      change: ["next.textContent = 'Ends on April 1, 2027, no further payments'; ", ''],
      fails: "won't be charged",
      tells: 'Next payment',
    },
    { change: ['$1,299.00 per year', '$129.90 per month'], fails: '$1299', tells: '$129.90' },
  ],
};

/**
 * The amounts in `things` are for 4 servings and are never changed; `draw` scales them anew by
 * `count / 4`, so going up and down again adds no error. Two clicks lead from 4 to 6: 300 g of
 * flour becomes 450 g and 4 apples become 6. Apples have an empty unit, which the first fault uses
 * to leave them at 4 while the rest grows. The second computes the heat as 45 × `count`, which is
 * the right 180 at 4 servings and shows as 270 only at 6. `keep` sets the counter to 1 rather than
 * adding, so saving twice still counts as one.
 */
const RECIPE: SmallApp = {
  name: 'recipe',
  page: `<h1>Grandma's apple pie</h1><p><button aria-label="Fewer servings" onclick="count -= 1; draw()">−</button> <output id="people"></output> <button aria-label="More servings" onclick="count += 1; draw()">+</button></p>
    <ul id="parts"></ul><p id="oven"></p><button onclick="keep()">Save to favourites</button><p>Favourites (<output id="saved">0</output>)</p>${SAY}
    <script>
      let count = 4
      const things = [['flour', 300, ' g'], ['apples', 4, ''], ['butter', 150, ' g'], ['sugar', 100, ' g']]
      const keep = () => { saved.textContent = 1; say('Added to your favourites') }
      const draw = () => {
        people.textContent = count + ' servings'
        parts.innerHTML = things.map(([name, amount, unit]) => '<li>' + amount * count / 4 + unit + ' ' + name + '</li>').join('')
        oven.textContent = 'Bake at 180 °C for 45 minutes'
      }
      draw()
    </script>`,
  steps: [
    verify('Read the recipe', [
      'There are no nuts in it',
      'None',
      'It has "300 g flour", "4 apples", "150 g butter" and "100 g sugar"',
    ]),
    action('Change it to 6 people', click('More servings'), click('More servings')),
    verify(
      'Read the ingredients',
      [
        'All ingredients are adjusted to 6 servings',
        'One and a half times as much of everything',
        'It says "450 g flour", "6 apples", "225 g butter" and "150 g sugar"',
      ],
      ['The oven temperature stays at 180 degrees', 'Unchanged', 'It says "Bake at 180 °C"'],
    ),
    action('Save it as a favourite', click('Save to favourites')),
    verify('Check the favourites', [
      'I have exactly one favourite recipe',
      'One',
      'It says "Favourites (1)"',
    ]),
  ],
  faults: [
    {
      change: ['amount * count / 4 + unit', '(unit ? amount * count / 4 : amount) + unit'],
      fails: 'All ingredients',
      tells: '4 apples',
    },
    {
      change: ["'Bake at 180 °C", "'Bake at ' + 45 * count + ' °C"],
      fails: 'oven temperature',
      tells: '270',
    },
    { change: ['saved.textContent = 1; ', ''], fails: 'exactly one', tells: '0' },
  ],
};

/**
 * The applications above are not exported themselves, so a new one reaches `SMALL_APPS` only when
 * it is added here. The two inner arrays merely group the names; spreading them gives one flat
 * list in the order written.
 */
export const ERRANDS: readonly SmallApp[] = [
  ...[DOCTOR, TRANSFER, CONVERTER, POLL, TIMES],
  ...[FILES, CHAT, HOTELS, SUBSCRIPTION, RECIPE],
];
