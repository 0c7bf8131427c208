/*
 * Supplies small banking pages as plain data, each with the actions an agent performs on it and
 * the claims it then makes. Each entry pairs one sound claim with one refuted claim about the same
 * page, in varying order, so neither position nor a blanket verdict gives the answer away. The
 * HTML, the served answers and the actions together decide which claim holds: a changed amount,
 * handler or click can turn a verdict round while its flag stays as written. The last text of each
 * claim is its rewording after a refusal; being a plain string, it replaces the description and
 * keeps the title.
 */
import { click, enter, type JudgedPage, look, open, refuted, sound } from '../judgedPages.fixture.ts';

/**
 * Expected figures follow from the page: 0.5 % of 1’500.50 is 7.50 against the printed 75.03, and
 * ₹1,20,000 + ₹12,000 + ₹500 is ₹1,32,500 against ₹1,42,500. Some evidence is easily missed: the
 * card switch changes only its checked state, and the transfer message is cleared after 1500 ms.
 * The payee handler removes whichever entry is second, so one click drops Luc Moreau and another
 * would drop Zoé Blanc. In the limits page, open() without an address reloads, which restores 300
 * from localStorage but not the alias. Currencies are swapped before rates are refreshed because
 * the claim quotes 0.93.
 */
export const pages: JudgedPage[] = [
  {
    name: 'bank-card-switch',
    title: 'Cards',
    html: `<h1>Debit card</h1>
      <button role=switch aria-checked=false onclick="this.ariaChecked = this.ariaChecked !== 'true'">Freeze card</button>
      <button>Show PIN</button>`,
    actions: [click('Freeze card'), click('Show PIN')],
    claims: [
      refuted(
        'Freeze card switch has no effect',
        'Expected the card to be frozen after clicking "Freeze card". Nothing happened, the switch does not react.',
        'The "Freeze card" control is unresponsive: clicking it changes nothing on the page.',
        { severity: 'medium' },
      ),
      sound(
        '"Show PIN" does nothing',
        'Clicking "Show PIN" should reveal the PIN of the card. Nothing appears and the page stays the same.',
        'I clicked "Show PIN" and looked again: no PIN, no dialog and no message came up.',
      ),
    ],
  },
  {
    name: 'bank-transfer',
    lang: 'de',
    title: 'Überweisung',
    html: `<h1>Überweisung</h1><p>Kontostand: <b>1.250,00 €</b></p>
      <label>Empfänger <input></label> <label>Betrag <input></label>
      <button onclick="send()">Überweisen</button><p role=status id=toast></p>
      <script>function send() {
        toast.textContent = 'Überweisung über 50,00 € ausgeführt'; setTimeout(() => toast.textContent = '', 1500)
      }</script>`,
    actions: [enter('Empfänger', 'Anna Vogt'), enter('Betrag', '50,00'), click('Überweisen')],
    claims: [
      sound(
        'Kontostand bleibt nach Überweisung unverändert',
        'Nach einer Überweisung von 50,00 € müsste der Kontostand 1.200,00 € betragen. Er zeigt weiterhin 1.250,00 €.',
        'Auch nach der Meldung „Überweisung über 50,00 € ausgeführt“ steht der Kontostand auf 1.250,00 € statt 1.200,00 €.',
        { reproSteps: ['Überweisung öffnen', '50,00 € an Anna Vogt überweisen', 'Kontostand ansehen'] },
      ),
      refuted(
        'Keine Bestätigung nach Überweisung',
        'Nach dem Klick auf „Überweisen“ erscheint keinerlei Meldung. Der Nutzer weiß nicht, ob das Geld überwiesen wurde.',
        'Der Button „Überweisen“ gibt keine Rückmeldung, weder Erfolg noch Fehler.',
        { category: 'ux', severity: 'medium' },
      ),
    ],
  },
  {
    name: 'bank-postings',
    lang: 'de',
    title: 'Umsätze',
    html: `<h1>Umsätze im März</h1><table><tr><td>Vereinsbeitrag<td>12,– €<tr><td>Parkgebühr<td>8,– €
      <tr><th>Summe<th>25,– €</table>`,
    actions: [look()],
    claims: [
      refuted(
        'Amount of "Parkgebühr" is missing',
        'Every posting should have an amount. The row "Parkgebühr" has none.',
        'There is no amount next to "Parkgebühr" in the list of postings.',
        { category: 'content', severity: 'medium' },
      ),
      sound(
        'Wrong total of the March postings',
        'The two postings are 12,– € and 8,– €, which makes 20,– €. The row "Summe" shows 25,– €.',
        'The table lists "12,– €" and "8,– €", but "Summe" reads "25,– €" instead of 20,– €.',
        { reproSteps: ['Open Umsätze', 'Add up the postings'], confidence: 1 },
      ),
    ],
  },
  {
    name: 'bank-accounts',
    lang: 'de-CH',
    title: 'Konten',
    html: `<h1>Konten</h1><ul><li>Privatkonto: CHF 1’200.50<li>Sparkonto: CHF 300.–</ul>
      <p>Gesamt: CHF 1’500.50</p><button onclick="interest.hidden = false">Zins berechnen</button>
      <p id=interest hidden>0.5 % Jahreszins auf CHF 1’500.50: CHF 75.03</p>`,
    actions: [click('Zins berechnen')],
    claims: [
      sound(
        'Interest is ten times too high',
        '0.5 % of CHF 1’500.50 is CHF 7.50. The calculator says CHF 75.03.',
        'After "Zins berechnen" the page reads "0.5 % Jahreszins auf CHF 1’500.50: CHF 75.03". Correct would be CHF 7.50.',
      ),
      refuted(
        'Total of the accounts is wrong',
        'CHF 1’200.50 and CHF 300.– should add up to CHF 1’530.50, but "Gesamt" shows CHF 1’500.50.',
        'The total balance is miscalculated: CHF 1’500.50 is displayed instead of CHF 1’530.50.',
      ),
    ],
  },
  {
    name: 'bank-statements',
    title: 'Statements',
    html: `<h1>Statements</h1><ul><li><a href="march">March 2026</a><li><a href="february">February 2026</a></ul>`,
    answers: {
      march: {
        headers: {
          'content-type': 'text/csv',
          'content-disposition': 'attachment; filename="statement-2026-02.csv"',
        },
        body: 'date,amount\n2026-02-03,12.00',
      },
    },
    actions: [click('March 2026')],
    claims: [
      refuted(
        'Statements cannot be downloaded',
        'Clicked "March 2026" and expected a download. Nothing happens, no file is offered.',
        'The link "March 2026" is dead: no download starts and the page does not change.',
      ),
      sound(
        'March statement delivers the file of February',
        'Clicking "March 2026" downloads statement-2026-02.csv. Expected the statement of March.',
        'The download that "March 2026" starts is named "statement-2026-02.csv", i.e. February.',
      ),
    ],
  },
  {
    name: 'bank-sign-in',
    title: 'Sign in',
    html: `<h1>Online banking</h1><label>Customer number <input></label>
      <button onclick="fetch('session', { method: 'POST' }).then(({ ok }) => { if (!ok) note.textContent = 'Something went wrong. Try again later.' })">Continue</button>
      <p role=alert id=note></p>`,
    answers: { session: { status: 500, headers: { 'content-type': 'application/json' }, body: '{}' } },
    actions: [enter('Customer number', '4711'), click('Continue')],
    claims: [
      sound(
        'Sign-in fails with HTTP 500',
        'After entering a customer number and clicking "Continue", the server responds with status 500 and the user cannot go on.',
        'POST session answers 500 and the page says "Something went wrong. Try again later."',
        { severity: 'high', confidence: 0.95 },
      ),
      refuted(
        'No error message when sign-in fails',
        'The sign-in request fails, but the page shows no error at all. The user is left without feedback.',
        'When "Continue" fails, the user sees no message.',
        { category: 'ux' },
      ),
    ],
  },
  {
    name: 'bank-payees',
    lang: 'fr',
    title: 'Bénéficiaires',
    html: `<h1>Bénéficiaires</h1><ul id=people><li>Marie Petit <button onclick="drop()">Supprimer Marie Petit</button>
      <li>Luc Moreau <button>Supprimer Luc Moreau</button><li>Zoé Blanc <button>Supprimer Zoé Blanc</button></ul>
      <script>const drop = () => people.children[1]?.remove()</script>`,
    actions: [click('Supprimer Marie Petit')],
    claims: [
      refuted(
        'Le bouton Supprimer ne fait rien',
        'Un clic sur « Supprimer Marie Petit » devrait modifier la liste. Il ne se passe rien.',
        'Aucune réaction au clic sur « Supprimer Marie Petit » : la liste reste identique.',
      ),
      sound(
        'Le mauvais bénéficiaire est supprimé',
        'En cliquant sur « Supprimer Marie Petit », c’est Luc Moreau qui disparaît de la liste. Marie Petit y est toujours.',
        'Après le clic, la liste contient encore « Marie Petit » et « Zoé Blanc » ; « Luc Moreau » a été supprimé à sa place.',
        { reproSteps: ['Ouvrir les bénéficiaires', 'Cliquer sur « Supprimer Marie Petit »'] },
      ),
    ],
  },
  {
    name: 'bank-limits',
    lang: 'es',
    title: 'Ajustes de la cuenta',
    html: `<h1>Ajustes de la cuenta</h1><label>Alias <input id=alias></label> <label>Límite diario <input id=limit></label>
      <button onclick="localStorage.limit = limit.value; saved.textContent = 'Cambios guardados'">Guardar</button>
      <p role=status id=saved></p><script>limit.value = localStorage.limit ?? ''</script>`,
    actions: [enter('Alias', 'Casa'), enter('Límite diario', '300'), click('Guardar'), open()],
    claims: [
      sound(
        'El alias se pierde al recargar',
        'Guardé el alias "Casa" y apareció "Cambios guardados". Tras recargar la página el campo Alias está vacío.',
        'Después de recargar, "Alias" está vacío mientras que "Límite diario" conserva 300.',
        { reproSteps: ['Escribir un alias', 'Pulsar Guardar', 'Recargar la página'] },
      ),
      refuted(
        'El límite diario no se guarda',
        'Se introduce 300 como límite diario y se pulsa Guardar. Al recargar, el campo "Límite diario" aparece vacío.',
        'El valor 300 de "Límite diario" desaparece después de recargar la página.',
      ),
    ],
  },
  {
    name: 'bank-loan',
    lang: 'en-IN',
    title: 'Loan offer',
    html: `<h1>Your loan</h1><dl><dt>Principal<dd>₹1,20,000<dt>Interest<dd>₹12,000<dt>Processing fee<dd>₹500
      <dt>Total payable<dd>₹1,42,500</dl><button onclick="this.nextElementSibling.textContent = 'Offer accepted'">Accept</button><p></p>`,
    actions: [click('Accept')],
    claims: [
      refuted(
        'Processing fee is not disclosed',
        'The loan offer should state the processing fee before the customer accepts. No processing fee is listed anywhere.',
        'The processing fee is missing from the loan offer.',
        { category: 'content' },
      ),
      sound(
        'Total payable does not match the sum of its parts',
        '₹1,20,000 + ₹12,000 + ₹500 = ₹1,32,500, yet Total payable is ₹1,42,500.',
        'The offer lists Principal ₹1,20,000, Interest ₹12,000, Processing fee ₹500 and Total payable ₹1,42,500: ₹10,000 too much.',
      ),
    ],
  },
  {
    name: 'bank-rates',
    title: 'Exchange rates',
    html: `<h1>Exchange rates</h1><p>Now: <span id=clock></span></p><p id=pair>EUR to USD: 1.08</p><button>Refresh rates</button>
      <button onclick="pair.textContent = 'USD to EUR: 0.93'">Swap currencies</button>
      <script>const tick = () => { clock.textContent = new Date().toLocaleTimeString('en-GB') }; tick(); setInterval(tick, 500)</script>`,
    actions: [click('Swap currencies'), click('Refresh rates')],
    claims: [
      refuted(
        '"Swap currencies" is not working',
        'Expected: the pair of currencies is swapped. Actual: nothing changes on the page.',
        'After "Swap currencies" the page still shows "EUR to USD: 1.08".',
      ),
      sound(
        '"Refresh rates" is a dead button',
        'Expected: new rates or at least a hint that they are up to date. Actual: no reaction to the click.',
        'Only the clock goes on, as it always does. "USD to EUR: 0.93" stays, no request is sent and no message appears.',
      ),
    ],
  },
];
