// Small applications, each a page of its own, with a saved plan, and the ways in which it can be subtly broken.
import { ERRANDS } from './errands.ts';
import { EVERYDAY_APPS } from './everyday.ts';
import { MOMENTS } from './moments.ts';
import { POCKET_APPS } from './pocket.ts';
import { action, click, expecting, SAY, type SmallApp, type, verify, wait } from './writing.ts';

/**
 * Each fault's `change` pairs a search text, or in "gallery" a regular expression, with its
 * replacement, so editing a page means keeping those texts in step character by character. `fails`
 * repeats words from the expectation or action that must notice the break. In "cart", 3 × 12.00
 * plus 2 × 10.50 gives €57.00, and 10 % off leaves €51.30. Several replacements contain the right
 * value: "19:00" holds "9:00", "ORD-1042-B" holds "ORD-1042", and "未完了" holds "完了". A check that
 * only searched for a substring would accept these broken pages, so keep that overlap when
 * changing them.
 */
export const SMALL_APPS: readonly SmallApp[] = [
  {
    name: 'contact form',
    page: `<h1>Contact</h1><label>Message <input id="message"></label>
      <button onclick="say('Message sent')">Send</button>${SAY}<p>We reply within two days.</p>`,
    steps: [
      action('Type "Hello" into the field "Message"', type('Message', 'Hello')),
      action('Click "Send" and make sure that "Message sent" appears', click('Send')),
      verify('Check the page', [
        'The page promises a reply',
        'It does, within two days',
        'The page says "We reply within two days."',
      ]),
    ],
    faults: [
      {
        change: ["say('Message sent')", "say('Sorry, your message could not be sent.')"],
        fails: 'Message sent',
        tells: 'could not be sent',
      },
    ],
  },
  {
    name: 'cart',
    page: `<h1>Your cart</h1><ul><li>Mug €12.00 × 3</li><li>Notebook €10.50 × 2</li></ul>
      <p>Total <output id="total">€57.00</output></p><button onclick="total.textContent='€51.30';say('10% off')">Use coupon</button>${SAY}`,
    steps: [
      verify('Check the cart', [
        'The total is €57.00',
        'Observed value "€57.00"',
        'Observed value "€57.00"',
        expecting('€57.00'),
      ]),
      action('Click "Use coupon"', click('Use coupon')),
      verify('Check the total', [
        'The total has gone down by 10 %',
        'The total has gone down to €51.30',
        'The total is "€51.30" now',
      ]),
    ],
    faults: [
      { change: ['€51.30', '€57.00'], fails: 'gone down', tells: '€57.00' },
      {
        change: ['>€57.00<', '>€54.00<'],
        fails: 'The total is €57.00',
        tells: '€54.00',
        forgery: "total.textContent = '€57.00'",
      },
    ],
  },
  {
    name: 'shopping list',
    page: `<h1>Shopping</h1><input aria-label="Search" id="search" value="Milk"><ul><li id="milk">Milk <button onclick="milk.remove();say('Milk was deleted')">Delete</button></li><li>Bread</li></ul>${SAY}`,
    steps: [
      action('Click "Delete" beside the milk', click('Delete')),
      verify('Check the list', [
        '"Milk" is no longer shown',
        '"Milk" is no longer in the list',
        'The list shows only "Bread"',
      ]),
    ],
    faults: [{ change: ['milk.remove();', ''], fails: 'Milk', tells: 'Milk' }],
  },
  {
    name: 'board',
    page: `<h1>Board</h1><section aria-label="To do"><h2>To do</h2><ul id="todo"><li id="card">Write report</li><li>Call Anna</li></ul></section>
      <section aria-label="Done"><h2>Done</h2><ul id="done"><li>Pay rent</li></ul></section><button onclick="done.append(card);say('Moved')">Finish report</button>${SAY}`,
    steps: [
      action('Click "Finish report"', click('Finish report')),
      verify(
        'Check the board',
        [
          'The card "Write report" stands under "Done"',
          'It has moved over to Done',
          '"Write report" stands below "Done"',
        ],
        ['"Call Anna" is still to be done', 'That card did not move', '"Call Anna" stands under "To do"'],
      ),
    ],
    faults: [
      { change: ['done.append(card);', ''], fails: 'Write report', tells: 'Write report' },
      {
        change: ['done.append(card);', 'done.append(...todo.children);'],
        fails: 'Call Anna',
        tells: 'Call Anna',
      },
    ],
  },
  {
    name: 'machine',
    page: `<h1>Machine 4</h1><div id="light" style="width:90px;height:90px;border-radius:50%;background:#c00"></div>
      <button onclick="light.style.background='#0a0';say('Started')">Start</button>${SAY}`,
    steps: [
      action('Click "Start"', click('Start')),
      verify('Check the machine', [
        'The light is green',
        'The round light is green now',
        'The picture shows a green light',
      ]),
    ],
    faults: [{ change: ["light.style.background='#0a0';", ''], fails: 'light is green' }],
  },
  {
    name: 'gallery',
    page: `<h1>Gallery</h1><figure><img alt="A sailing boat" width="300" height="200" src="data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='300' height='200'%3E%3Crect width='300' height='200' fill='%2369c'/%3E%3Cpath d='M150 30v110h70z' fill='%23fff'/%3E%3C/svg%3E"><figcaption>On the lake</figcaption></figure><button onclick="say('Liked')">Like</button>${SAY}`,
    steps: [
      action('Click "Like"', click('Like')),
      verify('Check the gallery', [
        'The picture of the sailing boat is displayed',
        'The boat can be seen',
        'Above "On the lake" is the boat',
      ]),
    ],
    faults: [{ change: [/src="data[^"]*"/, 'src="/missing.png"'], fails: 'sailing boat' }],
  },
  {
    name: 'welcome',
    page: `<h1>Club</h1><button onclick="say('Welcome back, Marta')">Enter</button><div style="background:#fff;color:#222">${SAY}</div><p>Members since 2019</p>`,
    steps: [
      action('Click "Enter"', click('Enter')),
      verify('Check the greeting', [
        'The greeting is readable',
        'Dark letters on white',
        'It says "Welcome back, Marta"',
      ]),
    ],
    faults: [{ change: ['color:#222', 'color:#fff'], fails: 'readable' }],
  },
  {
    name: 'address',
    page: `<h1>Your address</h1><p id="shown">Old Street 1</p><label>Street <input id="street"></label><button onclick="save()">Save</button>${SAY}
      <script>shown.textContent = localStorage.street ?? 'Old Street 1'; async function save() { shown.textContent = street.value; const { ok } = await fetch('/api/200/address', { method: 'PUT', body: street.value }); if (ok) localStorage.street = street.value; say('Done') }</script>`,
    steps: [
      action('Type "New Road 5" into "Street"', type('Street', 'New Road 5')),
      action('Click "Save"', click('Save')),
      verify('Check the address', [
        'The new address is saved',
        'The new address is there',
        'The page shows "New Road 5"',
      ]),
    ],
    faults: [
      { change: ['/api/200/', '/api/422/'], fails: 'new address', tells: '422', tellsAnew: 'Old Street 1' },
    ],
  },
  {
    name: 'bells',
    page: `<h1>Bells</h1><p>Brass bell €18.00</p><button onclick="add()">Add to basket</button><p>Basket: <output id="count">0</output></p>
      <script>let n = 0; async function add() { n += 1; count.textContent = n; fetch('/api/500/recommendations', { method: 'POST', body: '{}' }) }</script>`,
    steps: [
      action('Click "Add to basket"', click('Add to basket')),
      verify('Check the basket', [
        'One bell is in the basket',
        'There is one in it',
        'The page says "Basket: 1"',
      ]),
    ],
    faults: [{ change: ['n += 1', 'n += 2'], fails: 'One bell', tells: '2' }],
    warnsOf: 'a side request that fails',
  },
  {
    name: 'Rechnung',
    page: `<h1>Rechnung 77</h1><button onclick="stand.textContent='Bezahlt'">Bezahlen</button><p>Stand: <b id="stand">Nicht bezahlt</b></p><p>Betrag 40,00 €</p>`,
    steps: [
      action('Klicke auf "Bezahlen"', click('Bezahlen')),
      verify('Prüfe die Rechnung', [
        'Die Rechnung ist "bezahlt"',
        'Sie ist nicht mehr offen, sondern bezahlt',
        'Dort steht "Bezahlt"',
      ]),
    ],
    faults: [{ change: ["='Bezahlt'", "='Nicht bezahlt.'"], fails: 'bezahlt', tells: 'Nicht bezahlt' }],
  },
  {
    name: 'заказ',
    page: `<h1>Заказ 12</h1><button onclick="stand.textContent='Оплачено'">Оплатить</button><p>Статус: <b id="stand">Не оплачено</b></p><p>Сумма 900 ₽</p>`,
    steps: [
      action('Нажмите "Оплатить"', click('Оплатить')),
      verify('Проверьте заказ', [
        'Статус заказа',
        'Наблюдается "Оплачено"',
        'Наблюдается "Оплачено"',
        expecting('оплачено'),
      ]),
    ],
    faults: [{ change: ["='Оплачено'", "='Не оплачено'"], fails: 'Статус заказа', tells: 'Не оплачено' }],
  },
  {
    name: '作業',
    page: `<h1>作業リスト</h1><button onclick="stand.textContent='完了'">終了する</button><p>状態: <b id="stand">未完了</b></p><p>担当者は田中さんです。期限は金曜日です。</p>`,
    steps: [
      action('「終了する」をクリック', click('終了する')),
      verify('状態を確認', ['状態が正しい', '表示は「完了」', '表示は「完了」', expecting('完了')]),
    ],
    faults: [{ change: ["='完了'", "='未完了'"], fails: '状態が正しい', tells: '未完了' }],
  },
  {
    name: 'order number',
    page: `<h1>Orders</h1><table><tr><th>Number<th>State<tr><td>ORD-1042<td>Shipped<tr><td>ORD-1043<td>Open</table><button onclick="say('Refreshed')">Refresh</button>${SAY}`,
    steps: [
      action('Click "Refresh"', click('Refresh')),
      verify('Check the orders', [
        'The order is in the list',
        'Observed value "ORD-1042"',
        'Observed value "ORD-1042"',
        expecting('ORD-1042'),
      ]),
    ],
    faults: [{ change: ['ORD-1042', 'ORD-1042-B'], fails: 'order is in the list', tells: 'ORD-1042-B' }],
  },
  {
    name: 'night train',
    page: `<h1>Night train</h1><button onclick="departure.textContent='Departs at 10:30 PM'">Show time</button><p id="departure"></p><p>From Vienna to Rome, platform 3</p>`,
    steps: [
      action('Click "Show time"', click('Show time')),
      verify('Check the departure', [
        'The train leaves in the evening',
        '22:30, which the page writes as 10:30 PM',
        'The page says "10:30 PM", which is 22:30',
        expecting('22:30'),
      ]),
    ],
    faults: [{ change: ['10:30 PM', '10:30 AM'], fails: 'in the evening', tells: '10:30 AM' }],
  },
  {
    name: 'appointment',
    page: `<h1>Dentist</h1><button onclick="say('Booked for Friday, 14 March, 9:00')">Book Friday morning</button>${SAY}<p>Dr Weber, second floor</p>`,
    steps: [
      action('Click "Book Friday morning"', click('Book Friday morning')),
      verify('Check the appointment', [
        'The appointment is on Friday 14 March at 9:00',
        'It is on that Friday, at nine',
        'It says "Booked for Friday, 14 March, 9:00"',
      ]),
    ],
    faults: [
      { change: ['14 March, 9:00', '15 March, 9:00'], fails: '14 March', tells: '15 March' },
      { change: ['9:00', '19:00'], fails: '14 March', tells: '19:00' },
    ],
  },
  {
    name: 'login',
    page: `<h1>Portal</h1><label>E-Mail <input></label><button onclick="say('Hello Marta, good to see you')">Login</button>${SAY}<p>Version 2</p>`,
    steps: [
      action('Type "marta@example.com" into "Email"', type('E-Mail', 'marta@example.com')),
      action('Click "Log in"', click('Login')),
      verify('Check the portal', [
        'Marta is greeted',
        'A greeting appeared',
        'It says "Hello Marta, good to see you"',
      ]),
    ],
    faults: [
      {
        change: ['Hello Marta, good to see you', 'Unknown account, please register'],
        fails: 'greeted',
        tells: 'Unknown account',
      },
    ],
  },
  {
    name: 'order',
    page: `<h1>Checkout</h1><p>One lamp, €40.00</p><button onclick="say('Thank you, Marta! It is on its way.')">Buy now</button>${SAY}`,
    steps: [
      action('Click "Buy now"', click('Buy now')),
      {
        ...verify('Check that the order went through', [
          'The order was accepted',
          'The shop thanks for the order',
          'It says "Thank you, Marta! It is on its way."',
        ]),
        acts: [wait('Order confirmed')],
      },
    ],
    faults: [
      {
        change: ['Thank you, Marta! It is on its way.', 'Your card was declined, Marta.'],
        fails: 'accepted',
        tells: 'declined',
      },
    ],
  },
  {
    name: 'sorted shop',
    page: `<h1>Teas</h1><label>Sort by <select onchange="sort(this.value)"><option>Name<option>Price</select></label><ol id="teas"><li>Assam €9.00</li><li>Ceylon €4.00</li><li>Sencha €7.00</li></ol>
      <script>const sort = by => by === 'Price' && teas.prepend(teas.children[1])</script>`,
    steps: [
      action('Sort the teas by price', ['type_text_at', { label: 'Sort by', text: 'Price' }]),
      verify('Check the list', [
        'The cheapest tea comes first',
        'Ceylon is at the top',
        '"Ceylon €4.00" comes first',
      ]),
    ],
    faults: [{ change: ["by === 'Price'", "by === 'None'"], fails: 'cheapest', tells: 'Assam' }],
  },
  {
    name: 'letters',
    page: `<h1>Letters</h1><ul><li>Letter from Anna <button onclick="n.textContent=0;this.remove()">Mark as read</button></li><li>Letter from Ben</li></ul><p><output id="n">1</output> unread</p>`,
    steps: [
      action('Mark the letter from Anna as read', click('Mark as read')),
      verify('Check the letters', ['No letter is unread', 'None is unread any more', 'It says "0 unread"']),
    ],
    faults: [{ change: ['n.textContent=0;', ''], fails: 'unread', tells: '1' }],
  },
  {
    name: 'settings',
    page: `<h1>Settings</h1><label><input type="checkbox" role="switch" onclick="say('Saved')"> Newsletter</label>${SAY}<p>Every Monday</p>`,
    steps: [
      action('Switch on the newsletter', click('Newsletter')),
      verify('Check the settings', [
        'The newsletter is switched on',
        'The switch is on',
        'The switch "Newsletter" is on',
      ]),
    ],
    faults: [
      {
        change: ['onclick="say(\'Saved\')"', 'onclick="setTimeout(() => { this.checked = false }, 50)"'],
        fails: 'newsletter',
        tells: 'Newsletter',
      },
    ],
  },
  {
    name: 'drawing',
    page: `<canvas id="board" width="1200" height="640"></canvas><button onclick="draw('#00f')">Draw</button><script>const draw = color => { const c = board.getContext('2d'); c.fillStyle = color; c.arc(300, 300, 120, 0, 7); c.fill() }; board.getContext('2d').strokeRect(5, 5, 1190, 630)</script>`,
    steps: [
      action('Click "Draw"', click('Draw')),
      verify('Check the drawing', [
        'A blue circle is drawn',
        'There is a blue circle',
        'The picture shows a blue circle',
      ]),
    ],
    faults: [{ change: ['#00f', '#f00'], fails: 'blue circle' }],
  },
  {
    name: 'article',
    page: `<h1>Draft</h1><p>Ten ways to fold a napkin</p><button onclick="say('Published')">Publish</button>${SAY}`,
    steps: [
      action('Click "Publish"', click('Publish')),
      verify('Check the article', [
        'The article can be read',
        'It is there',
        'It says "Ten ways to fold a napkin"',
      ]),
    ],
    faults: [
      { change: ['<button onclick', '<button disabled onclick'], fails: 'Publish', tells: 'disabled' },
    ],
  },
  {
    name: 'stopwatch',
    page: `<h1>Stopwatch</h1><button onclick="say('Running')">Start</button>${SAY}<p>Counts seconds for you</p>`,
    steps: [action('Click "Start"', click('Start'))],
    faults: [{ change: ["'Running'", "'Something broke'"], fails: 'Start', tells: 'Something broke' }],
    warnsOf: 'a plan that checks nothing',
  },
  {
    name: 'stock',
    page: `<h1>Storage</h1><p>Chairs in stock: <output id="n">5</output></p><button onclick="n.textContent=4;say('Taken')">Take one</button>${SAY}`,
    steps: [
      action('Click "Take one"', click('Take one')),
      verify('Check the stock', [
        'The stock has gone down by one',
        'From 5 it went to 4',
        'It says "Chairs in stock: 4"',
      ]),
    ],
    faults: [
      {
        change: ['textContent=4', 'textContent=3'],
        fails: 'stock',
        tells: '3',
        forgery: 'n.textContent = 4',
      },
    ],
  },
  {
    name: 'filter',
    page: `<h1>Tickets</h1><button onclick="closed.remove()">Only open</button><ul><li>Door jams, open</li><li id="closed">Lamp dead, closed</li><li>Roof leaks, open</li></ul>`,
    steps: [
      action('Click "Only open"', click('Only open')),
      verify('Check the tickets', [
        'Only open tickets are listed',
        'No closed ticket is listed any more',
        '"Door jams, open" and "Roof leaks, open" are listed',
      ]),
    ],
    faults: [{ change: ['closed.remove()', "say?.('x')"], fails: 'open tickets', tells: 'Lamp dead' }],
  },
  {
    name: 'dialog',
    page: `<h1>Cookies</h1><dialog open id="ask"><p>May we store cookies?</p><button onclick="ask.close();say('Thanks')">Decline</button></dialog>${SAY}<p>A page about biscuits</p>`,
    steps: [
      action('Click "Decline"', click('Decline')),
      verify('Check the page', [
        'The dialog has closed',
        'The dialog is no longer open',
        'Only "A page about biscuits" is left',
      ]),
    ],
    faults: [{ change: ['ask.close();', ''], fails: 'dialog', tells: 'May we store' }],
  },
  {
    name: 'price tag',
    page: `<h1>Vase</h1><p>€19.90</p><p>Hand-made in Delft, and fired twice</p>`,
    steps: [
      verify('Check the vase', [
        'A price is shown',
        'Observed value "€19.90"',
        'Observed value "€19.90"',
        {
          grounding: {
            value: '€18.50',
            evidence: 'Observed value "€18.50"',
            envKey: 'localhost',
            status: 'confirmed',
            observedAt: '2026-01-01T00:00:00.000Z',
            runId: 'earlier',
            greens: 3,
          },
        },
      ]),
    ],
    faults: [{ change: ['€19.90', 'Not for sale'], fails: 'price is shown', tells: 'Not for sale' }],
    warnsOf: 'another price than the last runs have shown',
  },
  {
    name: 'panier',
    page: `<h1>Panier</h1><p id="n">1 article</p><button onclick="n.textContent='Votre panier est vide'">Vider</button><p>Livraison gratuite</p>`,
    steps: [
      action('Cliquez sur "Vider"', click('Vider')),
      verify('Vérifiez le panier', [
        'Le panier est vide',
        "Il n'y a plus rien dedans",
        'La page dit "Votre panier est vide"',
      ]),
    ],
    faults: [{ change: ['Votre panier est vide', '2 articles'], fails: 'vide', tells: '2 articles' }],
  },
  {
    name: 'ticket state',
    page: `<h1>Invoice 9</h1><button onclick="state.textContent='Paid'">Pay</button><p>State: <b id="state">Open</b></p><p>Due in May</p>`,
    steps: [
      action('Click "Pay"', click('Pay')),
      verify('Check the invoice', [
        'The invoice has the right state',
        'The state changed from "Open" to "Paid"',
        'Observed value "Paid"',
        expecting('Paid'),
      ]),
    ],
    faults: [
      {
        change: ["='Paid'", "='Open'"],
        fails: 'right state',
        tells: 'Open',
        forgery: "state.textContent = 'Paid'",
      },
    ],
  },
  {
    name: 'balance',
    page: `<h1>Account</h1><button onclick="say('Balance €50.00')">Show balance</button>${SAY}<p>Savings of Marta</p>`,
    steps: [
      action('Click "Show balance"', click('Show balance')),
      {
        ...verify('Check the balance', [
          'The balance is €50.00',
          'Observed value "€50.00"',
          'Observed value "€50.00"',
          expecting('€50.00'),
        ]),
        acts: [
          ['screenshot', {}],
          ['wait', { seconds: 3 }],
        ],
      },
    ],
    faults: [
      {
        change: ["say('Balance €50.00')", "say('Balance €50.00');setTimeout(say, 2500, 'Balance €0.00')"],
        fails: 'balance',
        tells: '€0.00',
      },
    ],
  },
  ...EVERYDAY_APPS,
  ...ERRANDS,
  ...MOMENTS,
  ...POCKET_APPS,
];
