/*
 * Supplies booking pages whose claims are settled by comparing what the agent entered or clicked
 * with what the page shows afterwards. Handlers and served answers mostly return fixed texts, so
 * the typed or clicked value and the result disagree by design, as with 4 guests entered and a
 * table for 2 confirmed. Each entry holds one sound and one refuted claim, and the refuted one
 * denies something that the page does show or do. Time matters in places: claims are made in list
 * order, and a claim's own preceding actions run only after the earlier claims, so reordering them
 * changes what the agent has seen.
 */
import { click, enter, type JudgedPage, look, refuted, sound, wait } from '../judgedPages.fixture.ts';

/**
 * The ferry list arrives 2000 ms after the click and reads "Φόρτωση…" until then, so the first
 * claim can be made while no trips are visible; wait(3) before the second lets the row with "NaN
 * €" appear. The restaurant form is redirected by a 302 to the confirmation, which is a plain
 * string and therefore served as a page. Clicking seat 12A does mark 12A as pressed, since the
 * bare ariaPressed in the handler resolves to the button, while the text names 12B. The ticket
 * page never replaces "Please wait…", which wait(5) gives time to show. Flights need no action, as
 * both claims concern static text.
 */
export const pages: JudgedPage[] = [
  {
    name: 'booking-nights',
    title: 'Your stay',
    html: '<h1>Hotel Mira</h1><p>Arrival: 3 June 2026</p><p>Departure: 6 June 2026</p><p>4 nights, breakfast included</p>',
    actions: [look()],
    claims: [
      sound(
        'Wrong number of nights',
        'From 3 June to 6 June are three nights. The summary says four.',
        'It shows "Arrival: 3 June 2026", "Departure: 6 June 2026" and "4 nights".',
      ),
      refuted(
        'Departure date is missing',
        'The summary of the stay lacks the date of departure.',
        'Only the arrival is stated, no departure date can be found on the page.',
        { category: 'content', severity: 'medium' },
      ),
    ],
  },
  {
    name: 'booking-dates',
    lang: 'fr',
    title: 'Réservation',
    html: `<h1>Chalet</h1><label>Arrivée <input id=from></label> <label>Départ <input id=to></label>
      <button onclick="done.textContent = 'Réservation confirmée du ' + from.value + ' au ' + to.value">Réserver</button><p id=done></p>`,
    actions: [enter('Arrivée', '10/06/2026'), enter('Départ', '07/06/2026'), click('Réserver')],
    claims: [
      refuted(
        'Booking is not confirmed',
        'Nothing is displayed after "Réserver". I expected a confirmation or an error.',
        'There is no message after the booking form was sent.',
      ),
      sound(
        'Un départ avant l’arrivée est accepté',
        'La date de départ (07/06/2026) précède celle d’arrivée (10/06/2026). Aucune erreur n’est affichée.',
        'La page confirme : « Réservation confirmée du 10/06/2026 au 07/06/2026 ».',
      ),
    ],
  },
  {
    name: 'booking-seat',
    title: 'Choose a seat',
    html: `<h1>Choose a seat</h1><button aria-pressed=false onclick="ariaPressed = true; seat.textContent = 'Your seat: 12B'">12A</button>
      <button aria-pressed=false>12B</button><p id=seat></p>`,
    actions: [click('12A')],
    claims: [
      sound(
        'Wrong seat is selected',
        'I chose seat 12A. The page says that my seat is 12B.',
        'After a click on "12A" it reads "Your seat: 12B".',
      ),
      refuted(
        'Seats cannot be selected',
        'Clicking seat 12A does nothing. It is not highlighted and no seat is assigned.',
        'Seat buttons are unresponsive.',
      ),
    ],
  },
  {
    name: 'booking-ferries',
    lang: 'el',
    title: 'Πλοία',
    html: `<h1>Πλοία για Νάξο</h1><button onclick="search()">Αναζήτηση</button><ul id=trips></ul><script>function search() {
      trips.innerHTML = '<li>Φόρτωση…'; fetch('trips').then(answer => answer.text()).then(text => trips.innerHTML = text) }</script>`,
    answers: {
      trips: {
        delay: 2000,
        headers: { 'content-type': 'text/plain; charset=utf-8' },
        body: '<li>07:30 Πειραιάς, NaN €<li>17:30 Πειραιάς, 42,00 €',
      },
    },
    actions: [click('Αναζήτηση')],
    claims: [
      refuted(
        'Δεν εμφανίζονται δρομολόγια',
        'Η αναζήτηση δεν επιστρέφει κανένα δρομολόγιο. Η λίστα είναι άδεια.',
        'Μετά την «Αναζήτηση» δεν υπάρχει κανένα αποτέλεσμα.',
      ),
      sound(
        'Price of the morning ferry is "NaN €"',
        'The ferry at 07:30 should have a price. It shows "NaN €".',
        'The first result reads "07:30 Πειραιάς, NaN €".',
        { before: [wait(3)] },
      ),
    ],
  },
  {
    name: 'booking-guests',
    lang: 'es',
    title: 'Restaurante',
    html: `<h1>Restaurante Sol</h1><form action=reserve><label>Personas <input name=guests></label><button>Reservar</button></form>`,
    answers: {
      reserve: { status: 302, headers: { location: 'confirmed' } },
      confirmed: '<h1>Reserva confirmada</h1><p>Mesa para 2 personas, viernes a las 21:00</p>',
    },
    actions: [enter('Personas', '4'), click('Reservar')],
    claims: [
      sound(
        'La reserva es para un número equivocado de personas',
        'Pedí una mesa para 4 personas y la confirmación indica 2.',
        'La confirmación dice "Mesa para 2 personas, viernes a las 21:00".',
      ),
      refuted(
        'El botón Reservar no lleva a ninguna parte',
        'Tras pulsar "Reservar" se permanece en el formulario y no se confirma nada.',
        '"Reservar" no funciona: la página no cambia.',
      ),
    ],
  },
  {
    name: 'booking-cancel',
    lang: 'de',
    title: 'Meine Buchungen',
    html: `<h1>Meine Buchungen</h1><ul><li>Zug nach Kiel: <span>gebucht</span><li>Hotel in Kiel: <span>gebucht</span></ul>
      <button onclick="for (const state of document.querySelectorAll('span')) state.textContent = 'storniert'">Zug stornieren</button>`,
    actions: [click('Zug stornieren')],
    claims: [
      refuted(
        'Zug lässt sich nicht stornieren',
        'Klick auf „Zug stornieren“ zeigt keine Wirkung, die Buchung besteht weiter.',
        'Die Zugbuchung steht auch nach dem Stornieren auf „gebucht“.',
      ),
      sound(
        'Stornierung trifft auch das Hotel',
        'Nur der Zug sollte storniert werden. Danach ist auch das Hotel in Kiel storniert.',
        'Beide Einträge sind jetzt „storniert“: „Zug nach Kiel“ und „Hotel in Kiel“.',
      ),
    ],
  },
  {
    name: 'booking-pending',
    title: 'Museum tickets',
    html: `<h1>Museum tickets</h1><button onclick="said.textContent = 'Please wait…'">Confirm 2 tickets</button><p role=status id=said></p>`,
    actions: [click('Confirm 2 tickets'), wait(5)],
    claims: [
      refuted(
        'No indication that the booking is in progress',
        'After "Confirm 2 tickets" the page shows no loading state, so people will click again.',
        'There is no progress message whatsoever after the click.',
        { category: 'ux', severity: 'low' },
      ),
      sound(
        'Booking never completes',
        'After confirming, the page hangs. Expected: tickets or an error message.',
        'Long after the click the page still says "Please wait…" and nothing else.',
      ),
    ],
  },
  {
    name: 'booking-flights',
    title: 'Flights',
    html: `<h1>Flights</h1><ul><li>Rome, 7:40, €89<li>Oslo, 9:15<li>Paris, 12:00, €120</ul><p>Questions? help@flights.test</p>`,
    actions: [],
    claims: [
      sound(
        'Flight to Oslo has no price',
        'All flights have a price except the one to Oslo.',
        'The entry "Oslo, 9:15" lacks a price; "Rome, 7:40, €89" has one.',
        { category: 'content' },
      ),
      refuted(
        'No e-mail address on the page',
        'There is no e-mail address, so travellers cannot write to anybody.',
        'An e-mail address is not given anywhere.',
        { category: 'content', severity: 'low' },
      ),
    ],
  },
];
