// Applications of every day, with checks in the words of somebody who has never read a rule of this system. Each check has
// its own way to be broken.
import { action, click, reload, SAY, type SmallApp, type, verify } from './writing.ts';

/**
 * The page keeps tasks as pairs of text and 0 or 1, and `keep` stores them before it redraws, so
 * adding, ticking, renaming and deleting survive a reload, while the All and Done buttons only
 * redraw. Steps build on each other and need empty storage at the start: two tasks plus "Buy milk"
 * make three, ticking "Call mum" leaves 2 to do, and deleting "Pay rent" leaves two. The first
 * string of a `change` has to match the page text to the letter, and `fails` is a piece of a
 * check's first sentence, so reword them together. The crossing-out fault has no `tells`, because
 * the words on the page stay the same.
 */
const TASKS: SmallApp = {
  name: 'to-do list',
  page: `<h1>My tasks</h1><label>New task <input id="text"></label> <button onclick="add()">Add</button>
    <p><output id="left"></output> left to do</p>
    <button onclick="only = false; draw()">All</button> <button onclick="only = true; draw()">Done</button>
    <ul id="list"></ul><div id="renaming" hidden><label>New name <input id="fresh"></label> <button onclick="rename()">Save name</button></div>${SAY}
    <script>
      let only = false, chosen, tasks = JSON.parse(localStorage.tasks ?? '[["Call mum",0],["Pay rent",0]]')
      const keep = () => { localStorage.tasks = JSON.stringify(tasks); draw() }
      const add = () => { if (!text.value.trim()) return say('Please write something first'); tasks.push([text.value, 0]); text.value = ''; keep() }
      const tick = task => { task[1] = 1 - task[1]; keep() }
      const remove = task => { tasks.splice(tasks.indexOf(task), 1); keep() }
      const rename = () => { chosen[0] = fresh.value; renaming.hidden = true; keep() }
      const button = (label, does) => Object.assign(document.createElement('button'), { textContent: label, onclick: does })
      const draw = () => {
        left.textContent = tasks.filter(([, done]) => !done).length
        list.replaceChildren(...tasks.filter(([, done]) => !only || done).map(task => {
          const item = document.createElement('li'), box = Object.assign(document.createElement('input'), { type: 'checkbox', checked: !!task[1], ariaLabel: 'Tick ' + task[0], onclick: () => tick(task) })
          const words = document.createElement(task[1] ? 's' : 'span')
          words.textContent = task[0]
          item.append(box, words, button('Rename ' + task[0], () => { chosen = task; renaming.hidden = false }), button('Delete ' + task[0], () => remove(task)))
          return item
        }))
      }
      draw()
    </script>`,
  steps: [
    action('Add "Buy milk"', type('New task', 'Buy milk'), click('Add')),
    verify(
      'Look at the list',
      ['The new task shows up in the list', 'There it is', 'The list has "Buy milk"'],
      ['The new task comes last', 'It is the last one', '"Buy milk" is the last one'],
      ['"Buy milk" isn\'t in the list twice', 'Only once', 'The list has one "Buy milk"'],
    ),
    action('Reload the page', reload),
    verify('Look again', [
      'My task is still there after reloading',
      'Nothing has been lost',
      'The list still has "Buy milk"',
    ]),
    action('Tick off "Call mum"', click('Tick Call mum')),
    verify(
      'Look at the list',
      ['The ticked task is crossed out', 'There is a line through it', '"Call mum" is crossed out'],
      ['There are two tasks left to do', 'Two are left', 'It says "2 left to do"'],
    ),
    action(
      'Rename it to "Call dad"',
      click('Rename Call mum'),
      type('New name', 'Call dad'),
      click('Save name'),
    ),
    verify('Look at it', [
      'It keeps its tick when I rename it',
      'Still ticked',
      'The box of "Call dad" is ticked',
    ]),
    action('Open the finished ones', click('Done')),
    verify('Look at the list', [
      'Done lists finished tasks and nothing else',
      'There is only the finished one',
      'Only "Call dad" is listed',
    ]),
    action('Go back to all tasks and press "Add" without typing anything', click('All'), click('Add')),
    verify('See what happens', [
      "You can't add an empty task",
      'It asks for some words',
      'It says "Please write something first"',
    ]),
    action('Delete "Pay rent"', click('Delete Pay rent')),
    verify('Look at the list', [
      'Only that task is gone, the other ones are still there',
      'The others are still there',
      '"Call dad" and "Buy milk" are left',
    ]),
  ],
  faults: [
    { change: ['tasks.push([text.value, 0]);', ''], fails: 'shows up', tells: 'Pay rent' },
    { change: ['tasks.push(', 'tasks.unshift('], fails: 'comes last', tells: 'Buy milk' },
    {
      change: ['tasks.push([text.value, 0])', 'tasks.push([text.value, 0], [text.value, 0])'],
      fails: 'twice',
      tells: 'Buy milk',
    },
    {
      change: ['localStorage.tasks = JSON.stringify(tasks);', ''],
      fails: 'after reloading',
      tells: 'Pay rent',
    },
    { change: ["task[1] ? 's' : 'span'", "'span'"], fails: 'crossed out' },
    {
      change: ['tasks.filter(([, done]) => !done).length', 'tasks.length'],
      fails: 'two tasks left',
      tells: '3',
    },
    {
      change: ['chosen[0] = fresh.value;', 'chosen[0] = fresh.value; chosen[1] = 0;'],
      fails: 'keeps its tick',
      tells: 'Call dad',
    },
    { change: ['!only || done', 'true'], fails: 'finished tasks', tells: 'Pay rent' },
    {
      change: ["if (!text.value.trim()) return say('Please write something first');", ''],
      fails: 'empty task',
      tells: 'Delete',
    },
    {
      change: ['tasks.indexOf(task), 1', 'tasks.indexOf(task), 2'],
      fails: 'Only that task',
      tells: 'Call dad',
    },
  ],
};

/**
 * Everything here lives in script variables, so a reload step would empty the cart. The sums
 * depend on the order of steps: 2 mugs at 12.50 make €25.00, SPRING takes off 10% and gives
 * €22.50, and three more make 5 mugs, 62.50 before the code, which is above 50 and ships free.
 * `filter` returns a new array, so sorting `found` leaves `goods` in its own order. The sorting
 * fault compares prices as text, where "12.5" comes before "4", so the mug ends up ahead of the
 * candle. The thank-you fault removes just the order number, so that check has to look for both
 * halves.
 */
const SHOP: SmallApp = {
  name: 'shop',
  page: `<h1>Home &amp; Light</h1><p>Cart: <output id="count">0</output></p>
    <label>Search <input id="search" oninput="draw()"></label> <button onclick="byPrice = true; draw()">Sort by price</button> <button onclick="isOpen = !isOpen; draw()">Open the cart</button>
    <ul id="shelf"></ul><section id="cart" hidden aria-label="Cart"><ul id="rows"></ul><p id="shipping"></p><p id="total"></p><label>Code <input id="code"></label> <button onclick="off = code.value === 'SPRING' ? 0.1 : 0; draw()">Use code</button> <button onclick="pay()">Pay</button></section>${SAY}
    <script>
      const goods = [['Table lamp', 59, 0], ['Mug', 12.5, 9], ['Floor lamp', 149, 2], ['Candle', 4, 9]]
      let byPrice = false, isOpen = false, off = 0, mugs = 0
      const euros = sum => '€' + sum.toFixed(2)
      const add = amount => { mugs += amount; draw() }
      const pay = () => { say('Thank you! Your order number is 4711.'); mugs = 0; draw() }
      const draw = () => {
        const found = goods.filter(([name]) => name.toLowerCase().includes(search.value.toLowerCase()))
        if (byPrice) found.sort((one, other) => one[1] - other[1])
        shelf.innerHTML = found.map(([name, price, stock]) => '<li>' + name + ' ' + euros(price) + (stock ? '' : ' (sold out)') + ' <button ' + (stock ? '' : 'disabled') + ' onclick="add(1)">Add ' + name + '</button></li>').join('')
        count.textContent = mugs
        cart.hidden = !isOpen
        rows.innerHTML = mugs ? '<li>Mug × ' + mugs + ' <button onclick="add(3)">Three more</button></li>' : '<li>Your cart is empty</li>'
        shipping.textContent = 'Shipping: ' + (mugs * 12.5 > 50 ? 'free' : '€4.90')
        total.textContent = 'Products: ' + euros(mugs * 12.5 * (1 - off))
      }
      draw()
    </script>`,
  steps: [
    verify('Look at the lamps', [
      "A sold out lamp can't be ordered",
      'Its button is off',
      'The button "Add Table lamp" is disabled',
    ]),
    action('Sort by price', click('Sort by price')),
    verify('Look at the order', [
      'The cheapest one comes first',
      'The candle is at the top',
      '"Candle €4.00" comes first',
    ]),
    action('Search for "lamp"', type('Search', 'lamp')),
    verify('Look at what is found', [
      'I only get lamps',
      'Two of them',
      '"Table lamp" and "Floor lamp" are listed',
    ]),
    action('Search for "mug" and put one into the cart', type('Search', 'mug'), click('Add Mug')),
    verify('Look at the top', [
      'The number on the cart goes up by one',
      'From none to one',
      'It says "Cart: 1"',
    ]),
    action('Take another mug and open the cart', click('Add Mug'), click('Open the cart')),
    verify(
      'Look at the cart',
      ['The cart shows 2 mugs', 'There are two', 'It says "Mug × 2"'],
      ['Together they cost 25 euros', 'That is the sum', 'It says "Products: €25.00"'],
    ),
    action('Enter the code SPRING', type('Code', 'SPRING'), click('Use code')),
    verify('Look at the price', [
      'The code takes 10% off the price',
      'It is cheaper now',
      'It says "Products: €22.50"',
    ]),
    action('Take three more mugs', click('Three more')),
    verify('Look at the shipping', [
      'Shipping is free for more than 50 euros',
      'It costs nothing',
      'It says "Shipping: free"',
    ]),
    action('Pay', click('Pay')),
    verify(
      'See what happens',
      ['I see a thank-you with an order number', 'Both are there', 'It says "Your order number is 4711."'],
      ['The cart is empty again', 'Nothing is left in it', 'It says "Your cart is empty"'],
    ),
  ],
  faults: [
    { change: ["(stock ? '' : 'disabled')", "''"], fails: 'sold out', tells: 'sold out' },
    {
      change: ['one[1] - other[1]', "('' + one[1]).localeCompare(other[1])"],
      fails: 'cheapest',
      tells: 'Mug',
    },
    {
      change: [
        'const found = goods.filter(([name]) => name',
        "const found = goods.filter(([name]) => (name === 'Candle' ? 'Lamp candle' : name)",
      ],
      fails: 'only get lamps',
      tells: 'Candle',
    },
    { change: ['count.textContent = mugs', 'count.textContent = 0'], fails: 'goes up', tells: '0' },
    { change: ["'<li>Mug × ' + mugs", "'<li>Mug × 1'"], fails: '2 mugs', tells: 'Mug × 1' },
    { change: ['euros(mugs * 12.5 *', 'euros(12.5 *'], fails: 'Together', tells: '€12.50' },
    { change: ["'SPRING' ? 0.1", "'SPRING' ? 0"], fails: '10% off', tells: '€25.00' },
    { change: ["? 'free'", "? '€4.90'"], fails: 'Shipping is free', tells: 'Shipping: €4.90' },
    { change: ['Your order number is 4711.', ''], fails: 'thank-you', tells: 'Thank you!' },
    { change: ['mugs = 0; draw()', 'draw()'], fails: 'empty again', tells: 'Mug × 5' },
  ],
};

/**
 * Today is fixed at 10 March 2027, as months count from 0, so the checks don't depend on the
 * clock. `(getDay() + 6) % 7` gives the blank cells before the first: none for March 2027, one for
 * February 2028, which starts on a Tuesday. Day 0 of the following month is the last day of this
 * one, hence 29. Times are compared as text, which works for two-digit hours such as "14:30".
 * `create` leaves the fields filled, and later steps rely on it by typing only what differs. An
 * overlap warns but still adds the meeting, so "Hiring" remains once "Budget", the first entry, is
 * deleted.
 */
const CALENDAR: SmallApp = {
  name: 'calendar',
  page: `<style>.today { background: #ffd54a } td { border: 1px solid #ccc; padding: 4px }</style>
    <h1>Calendar</h1><h2 id="title"></h2><button onclick="month = new Date(2028, 1, 1); draw()">Go to February 2028</button>
    <table><thead><tr><th>Mon<th>Tue<th>Wed<th>Thu<th>Fri<th>Sat<th>Sun</thead><tbody id="days"></tbody></table>
    <h2>This week</h2><ul id="week"></ul>
    <label>What <input id="what"></label> <label>Day <input id="day"></label> <label>From <input id="from"></label> <label>To <input id="to"></label>
    <button onclick="create()">Create</button> <button onclick="plans[0].day = 'Thursday'; keep()">Move to Thursday</button> <button onclick="isWeekly = true; draw()">Repeat every Tuesday</button> <button onclick="plans.splice(0, 1); keep()">Delete the first one</button>${SAY}
    <script>
      const today = new Date(2027, 2, 10)
      let month = new Date(2027, 2, 1), isWeekly = false, plans = JSON.parse(localStorage.plans ?? '[]')
      const keep = () => { localStorage.plans = JSON.stringify(plans); draw() }
      const create = () => {
        const next = { what: what.value, day: day.value, from: from.value, to: to.value }
        if (next.to < next.from) return say('The end has to come after the start')
        const other = plans.find(each => each.day === next.day && each.from < next.to && next.from < each.to)
        say(other ? 'Careful: this overlaps with ' + other.what : 'Created')
        plans.push(next)
        keep()
      }
      const draw = () => {
        title.textContent = month.toLocaleDateString('en', { month: 'long', year: 'numeric' })
        const length = new Date(month.getFullYear(), month.getMonth() + 1, 0).getDate()
        const cells = Array((month.getDay() + 6) % 7).fill('<td></td>')
        for (let date = 1; date <= length; date += 1) {
          const isToday = month.getMonth() === today.getMonth() && date === today.getDate()
          const isTuesday = cells.length % 7 === 1
          cells.push('<td class="' + (isToday ? 'today' : '') + '">' + date + (isWeekly && isTuesday ? ' Yoga' : '') + '</td>')
        }
        days.innerHTML = cells.map((cell, index) => (index % 7 ? '' : '<tr>') + cell).join('')
        week.innerHTML = plans.map(each => '<li>' + each.day + ' ' + each.from + '–' + each.to + ' ' + each.what + '</li>').join('') || '<li>Nothing planned</li>'
      }
      draw()
    </script>`,
  steps: [
    verify(
      'Look at March 2027',
      ['The week starts on a Monday', 'Monday is the first column', 'The first column is "Mon"'],
      ['Today stands out from the other days', 'The tenth is yellow', 'The picture shows "10" in yellow'],
    ),
    action('Repeat yoga every Tuesday', click('Repeat every Tuesday')),
    verify('Look at the month', [
      "It's there every Tuesday of the month",
      'Five times',
      'It says "Yoga" on 2, 9, 16, 23 and 30',
    ]),
    action('Open February 2028', click('Go to February 2028')),
    verify('Look at the month', ['February has 29 days', 'It is a leap year', 'The last day is "29"']),
    action(
      'Create a meeting on Friday from 14:30 to 15:30',
      ...[type('What', 'Budget'), type('Day', 'Friday'), type('From', '14:30'), type('To', '15:30')],
      click('Create'),
    ),
    verify(
      'Look at the week',
      [
        'The meeting is on Friday at half past two',
        'That is when it is',
        'It says "Friday 14:30–15:30 Budget"',
      ],
      ['It takes an hour', 'One hour', 'It says "14:30–15:30"'],
    ),
    action('Create a second one at the same time', type('What', 'Hiring'), click('Create')),
    verify('See what happens', [
      'I get a warning that the two overlap',
      'It warns me',
      'It says "Careful: this overlaps with Budget"',
    ]),
    action('Try one that ends before it starts', type('To', '13:00'), click('Create')),
    verify('See what happens', [
      "A meeting can't end before it starts",
      'It is refused',
      'It says "The end has to come after the start"',
    ]),
    action('Move the first one to Thursday', click('Move to Thursday')),
    verify('Look at the week', [
      'The meeting is on Thursday now, not on Friday anymore',
      'It has moved',
      'It says "Thursday 14:30–15:30 Budget"',
    ]),
    action('Delete it and reload the page', click('Delete the first one'), reload),
    verify('Look at the week', [
      "The deleted meeting doesn't come back",
      'It is still gone',
      'Only "Hiring" is left',
    ]),
  ],
  faults: [
    {
      change: [
        '<th>Mon<th>Tue<th>Wed<th>Thu<th>Fri<th>Sat<th>Sun',
        '<th>Sun<th>Mon<th>Tue<th>Wed<th>Thu<th>Fri<th>Sat',
      ],
      fails: 'on a Monday',
      tells: 'Sun',
    },
    { change: ['background: #ffd54a', ''], fails: 'stands out' },
    {
      change: ['isWeekly && isTuesday', 'isWeekly && isTuesday && date !== 16'],
      fails: 'there every Tuesday',
      tells: '16',
    },
    {
      change: ['+ 1, 0).getDate()', '+ 1, 0).getDate() - (month.getMonth() === 1)'],
      fails: '29 days',
      tells: '28',
    },
    {
      change: ['from: from.value', "from: from.value.replace('14:30', '13:30')"],
      fails: 'half past two',
      tells: '13:30',
    },
    {
      change: ['to: to.value }', "to: to.value.replace('15:30', '14:45') }"],
      fails: 'an hour',
      tells: '14:45',
    },
    {
      change: ["other ? 'Careful: this overlaps with ' + other.what : 'Created'", "'Created'"],
      fails: 'overlap',
      tells: 'Created',
    },
    {
      change: ["if (next.to < next.from) return say('The end has to come after the start')", ''],
      fails: 'end before',
      tells: '13:00',
    },
    {
      change: ["plans[0].day = 'Thursday'", "plans.push({ ...plans[0], day: 'Thursday' })"],
      fails: 'not on Friday',
      tells: 'Friday 14:30',
    },
    {
      change: ['plans.splice(0, 1); keep()', 'plans.splice(0, 1); draw()'],
      fails: 'come back',
      tells: 'Budget',
    },
  ],
};

/**
 * `me` holds the saved values and the fields hold a draft: only `keep` copies the draft into `me`
 * and stores it, so Cancel can bring back "Grace" after "Alan" was typed. Dark mode, German and
 * the mail switches are never stored, which is why their steps come after the reload. The password
 * step leaves the old password empty, and an empty string counts as false, so the request for it
 * appears. In the Cancel fault the search text includes `say('')`, because `own.value = me.name`
 * alone also stands in `show`. The dark mode fault changes no words, so it has no `tells`.
 */
const SETTINGS: SmallApp = {
  name: 'profile settings',
  page: `<body><header>Hello <b id="hello"></b></header><h1 id="heading">Settings</h1>
    <label>Your name <input id="own"></label> <label>Website <input id="site"></label>
    <button id="save" onclick="keep()">Save</button> <button id="cancel" onclick="own.value = me.name; say('')">Cancel</button>
    <p>Profile: <a id="link">Website</a></p>
    <fieldset><legend>Mails</legend><label><input type="checkbox" id="news" checked onchange="told()"> Newsletter</label> <label><input type="checkbox" id="tips" checked> Tips</label> <label><input type="checkbox" id="bills" checked> Invoices</label></fieldset>
    <p id="subscribed">You get the newsletter</p>
    <button onclick="document.body.style.cssText = 'background:#111;color:#eee'">Dark mode</button> <button onclick="german()">Deutsch</button>
    <h2 id="secret">Password</h2><label id="oldLabel">Old password <input id="old" type="password"></label> <label>New password <input id="fresh" type="password"></label> <button id="change" onclick="say(old.value ? 'Changed' : 'Please enter your old password first')">Change password</button>${SAY}
    <script>
      const me = JSON.parse(localStorage.me ?? '{"name":"Ada","site":""}')
      const show = () => { hello.textContent = me.name; own.value = me.name; site.value = me.site; link.href = me.site || '#' }
      const keep = () => { Object.assign(me, { name: own.value, site: site.value }); localStorage.me = JSON.stringify(me); show(); say('Your changes were saved') }
      const told = () => { subscribed.textContent = news.checked ? 'You get the newsletter' : 'You do not get the newsletter' }
      const german = () => { heading.textContent = 'Einstellungen'; save.textContent = 'Speichern'; cancel.textContent = 'Abbrechen'; secret.textContent = 'Passwort' }
      show()
    </script></body>`,
  steps: [
    action(
      'Call yourself Grace, enter the website https://acme.example and save',
      ...[type('Your name', 'Grace'), type('Website', 'https://acme.example'), click('Save')],
    ),
    verify(
      'Look at the page',
      ['It tells me that my changes were saved', 'It does', 'It says "Your changes were saved"'],
      ['The top corner greets me with my new name', 'Hello Grace', 'It says "Hello Grace"'],
      [
        'My profile links to https://acme.example',
        'The link goes there',
        'The link leads to "https://acme.example"',
      ],
    ),
    action('Reload the page', reload),
    verify('Look again', [
      'My settings are the same after a reload',
      'Nothing has changed',
      'It still says "Grace"',
    ]),
    action('Change the name to Alan, but press Cancel', type('Your name', 'Alan'), click('Cancel')),
    verify('Look at the name', [
      'Cancel throws my changes away',
      'It is Grace again',
      'The field says "Grace"',
    ]),
    action('Switch the newsletter off', click('Newsletter')),
    verify(
      'Look at the mails',
      ['I no longer get the newsletter', 'It is off', 'It says "You do not get the newsletter"'],
      ['All the other switches stay as they were', 'They are still on', '"Tips" and "Invoices" are on'],
    ),
    action(
      'Try to change the password without the old one',
      type('New password', 'hunter22'),
      click('Change password'),
    ),
    verify('See what happens', [
      'It wants my old password first',
      'It asks for it',
      'It says "Please enter your old password first"',
    ]),
    action('Switch on the dark mode', click('Dark mode')),
    verify('Look at the page', ['The page turns dark', 'Almost black', 'The picture shows a dark page']),
    action('Choose German', click('Deutsch')),
    verify('Look at the buttons', [
      'The heading and the buttons beside it are in German',
      'They are',
      'It says "Einstellungen", "Speichern" and "Abbrechen"',
    ]),
  ],
  faults: [
    {
      change: ["say('Your changes were saved')", "say('Your changes could not be saved')"],
      fails: 'tells me',
      tells: 'could not be saved',
    },
    {
      change: ['hello.textContent = me.name', "hello.textContent = 'Ada'"],
      fails: 'top corner',
      tells: 'Ada',
    },
    {
      change: ['link.href = me.site', "link.href = me.site && 'http://localhost/x'"],
      fails: 'My profile links',
      tells: 'http://localhost/x',
    },
    { change: ['localStorage.me = JSON.stringify(me);', ''], fails: 'after a reload', tells: 'Ada' },
    { change: ["own.value = me.name; say('')", "say('')"], fails: 'throws my changes away', tells: 'Alan' },
    {
      change: ["'You do not get the newsletter'", "'You get the newsletter'"],
      fails: 'no longer get',
      tells: 'You get the newsletter',
    },
    {
      change: ['onchange="told()"', 'onchange="told(); tips.checked = false"'],
      fails: 'other switches',
      tells: 'Tips',
    },
    {
      change: ["old.value ? 'Changed' : 'Please enter your old password first'", "'Changed'"],
      fails: 'old password',
      tells: 'Changed',
    },
    { change: ["document.body.style.cssText = 'background:#111;color:#eee'", ''], fails: 'turns dark' },
    { change: ["cancel.textContent = 'Abbrechen';", ''], fails: 'in German', tells: 'Cancel' },
  ],
};

/**
 * The fields sit in a `div` on purpose of the script: inside a real form element, `submit()` in
 * the button's handler would find the form's own method first. The heading has the id "top", but a
 * bare `top` is always the browser's topmost window, so the script fetches the heading through its
 * document. Send only needs name, email and password to be non-empty, so "ada" and "short" get
 * through to `submit`. There the email is checked before the length, so the first try complains
 * about the email alone and the second about the 5 characters of "short"; "long enough" has 11 and
 * passes. The phone is never looked at.
 */
const FORM: SmallApp = {
  name: 'application form',
  page: `<style>.bad { color: #c00 }</style><h1 id="top">Apply</h1><div id="form">
    <p><label>Name <input id="who" oninput="check()"></label></p>
    <p><label>Email <input id="mail" oninput="check()"></label><span id="complaint" class="bad"></span></p>
    <p><label>Phone <input id="phone"></label></p>
    <p><label>Password <input id="word" oninput="check()"></label></p>
    <button id="send" disabled onclick="submit()">Send</button></div>${SAY}
    <script>
      const isFilled = () => who.value && mail.value && word.value
      const check = () => { send.disabled = !isFilled(); if (mail.value.includes('@')) complaint.textContent = '' }
      const submit = () => {
        if (!mail.value.includes('@')) { complaint.textContent = 'This is not an email address'; return }
        if (word.value.length < 8) return say('The password needs 8 characters')
        form.hidden = true
        top.document.getElementById('top').textContent = 'Thank you for applying'
        say('We have received: ' + who.value + ', ' + mail.value)
      }
    </script>`,
  steps: [
    verify('Look at the empty form', [
      "The Send button is greyed out until I've filled in everything",
      'It is off',
      'The button "Send" is disabled',
    ]),
    action(
      'Fill in a wrong email address and send',
      ...[type('Name', 'Ada Lovelace'), type('Email', 'ada'), type('Password', 'short'), click('Send')],
    ),
    verify(
      'See what happens',
      ['The form complains about the email', 'It does', 'It says "This is not an email address"'],
      [
        "There's a red message right beside the email field",
        'In red',
        'Beside "Email" stands "This is not an email address"',
      ],
      ['What I typed is still there', 'Nothing has been emptied', 'The field still says "Ada Lovelace"'],
    ),
    action('Correct the email address', type('Email', 'ada@x.test')),
    verify('Look at the message', [
      'The complaint goes away once the email is right',
      'It has gone',
      'Nothing stands beside "Email"',
    ]),
    action('Send it with a short password', click('Send')),
    verify('See what happens', [
      "Passwords under 8 characters aren't accepted",
      'It is refused',
      'It says "The password needs 8 characters"',
    ]),
    action(
      'Take a longer one, leave the phone number empty and send',
      type('Password', 'long enough'),
      click('Send'),
    ),
    verify(
      'See what happens',
      ['The phone number is optional', 'It was sent without one', 'It says "We have received"'],
      ['I end up on a page that thanks me', 'It does', 'It says "Thank you for applying"'],
      ['The summary shows exactly what I typed', 'It does', 'It says "Ada Lovelace, ada@x.test"'],
      ['There are no errors', 'Everything is fine', 'It says "Thank you for applying"'],
    ),
  ],
  faults: [
    { change: ['id="send" disabled', 'id="send"'], fails: 'greyed out', tells: 'Send' },
    {
      change: ["complaint.textContent = 'This is not an email address'; return", ''],
      fails: 'complains',
      tells: 'Apply',
    },
    {
      change: [
        "complaint.textContent = 'This is not an email address'",
        "who.after(' This is not an email address')",
      ],
      fails: 'red message',
      tells: 'This is not',
    },
    {
      change: [
        "'This is not an email address'; return",
        "'This is not an email address'; who.value = ''; return",
      ],
      fails: 'What I typed',
      tells: 'Name',
    },
    {
      change: ["if (mail.value.includes('@')) complaint.textContent = ''", ''],
      fails: 'goes away',
      tells: 'This is not',
    },
    {
      change: ["if (word.value.length < 8) return say('The password needs 8 characters')", ''],
      fails: 'under 8',
      tells: 'Thank you',
    },
    {
      change: ['form.hidden = true', "if (!phone.value) return say('Please enter your phone number')"],
      fails: 'optional',
      tells: 'phone number',
    },
    {
      change: ["'Thank you for applying'", "'Something went wrong'"],
      fails: 'thanks me',
      tells: 'Something went wrong',
    },
    {
      change: ["+ who.value + ', '", "+ who.value.slice(0, 8) + ', '"],
      fails: 'exactly what',
      tells: 'Ada Love,',
    },
    {
      change: ["say('We have received: '", "say('Error 17. We have received: '"],
      fails: 'no errors',
      tells: 'Error 17',
    },
  ],
};

/**
 * The apps above are not exported one by one, so a new one has to be added here to be seen from
 * outside. Those that store something use keys of their own, `tasks`, `plans` and `me`, so they
 * don't read each other's data even when served from the same origin; a new app needs a key that
 * isn't taken. `readonly` is checked by TypeScript alone and doesn't freeze the array while the
 * program runs.
 */
export const EVERYDAY_APPS: readonly SmallApp[] = [TASKS, SHOP, CALENDAR, SETTINGS, FORM];
