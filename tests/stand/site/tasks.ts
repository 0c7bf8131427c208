/*
 * Defines the tasks: what each asks, the form it shows and how an answer is judged. Where a task
 * has a secret, the same value goes to body and judge, so the answer can be checked against what
 * this visitor was given. A judge returns a complaint or undefined for success, and most of the
 * simple forms leave that to compare. Two judges look beyond the form, at the cards and orders
 * kept in the site's state.
 */
import { randomInt } from 'node:crypto';
import { areaField, editableField, inputField, isEmail, selectField, suggestField, tick } from './fields.ts';
import { type Content, html } from './html.ts';
import { textOf, type Visit } from './router.ts';

export interface Task {
  label: string;
  /** What to do, for a person. */
  text: Content;
  /** What the page hides for this visitor; made anew after the task was done. */
  secret?: () => string;
  body: (visit: Visit, secret: string) => Content;
  /** What is wrong with the answer; undefined when the task is done. */
  judge: (answer: FormData, visit: Visit, secret: string) => string | undefined | Promise<string | undefined>;
  /**
   * Text of the button that hands in the answer; membership uses it to say Continue.
   */
  button?: string;
}

/**
 * The upper bound is excluded, so this gives 1000 to 9999: four digits with no leading zero.
 */
const digits = () => String(randomInt(1000, 10_000));

/** The first field that does not hold what it should. */
function compare(answer: FormData, wanted: Record<string, string>): string | undefined {
  // Goes through the fields in the order of wanted and reports only the first mismatch. Fields of
  // the form that wanted does not name are ignored.
  for (const [name, value] of Object.entries(wanted)) {
    // Several values of one name are joined in form order, so Lemonade and Apple juice become
    // “Lemonade, Apple juice”. An unticked box sends nothing and gives an empty text, so wanting
    // '' means that it must stay unticked.
    const given = answer
      .getAll(name)
      .map(entry => String(entry).trim())
      .join(', ');
    if (given !== value) return `${name} is ${given ? `“${given}”` : 'empty'}, not “${value}”`;
  }
  return undefined;
}

const LETTER = 'Dear Zoë & Søren,\nthe "blue" mug costs < €20.\n\nSee you on Friday!';

/**
 * Each key is both the parcel's label and the name of its form field; each value must equal the
 * data-bin of a van.
 */
const PARCELS = { 'Mug for Ada': 'Bergen', 'Lamp for Tom': 'Lyon', 'Fern for Iris': 'Bergen' };

/**
 * The names are joined with commas in the secret and split again by the judge, so none may contain
 * one.
 */
const SHAPES = ['red circle', 'red square', 'blue circle', 'blue square', 'green circle', 'green square'];

/**
 * Two entries share “Mill Road 3”, so a loose match on that text would hit the wrong one too.
 */
const ADDRESSES = ['Harbour Lane 8', 'Old Mill Road 3', 'Mill Road 30'];

const CARD = '4000 1234 5678 9010';

/**
 * The key is the task's id and the last part of its path, /cases/letter for example. A new entry
 * needs a trial with the same key in the browser test.
 */
export const TASKS: Record<string, Task> = {
  letter: {
    label: 'Type a text exactly',
    text: html`<p>Copy this letter into the field, character by character.</p><pre>${LETTER}</pre>`,
    body: () => areaField({ name: 'letter', label: 'Letter', rows: 6 }, {}),
    judge: answer => {
      // Forms send line breaks as \r\n while LETTER has \n, so they are made equal before the
      // lines are compared.
      const given = textOf(answer, 'letter').replaceAll('\r\n', '\n').split('\n');
      const wanted = LETTER.split('\n');
      // A line missing from the answer is undefined and counts as different, so an answer that is
      // too short fails here. Extra lines at the end pass this step and are caught by the length
      // check below.
      const line = wanted.findIndex((text, index) => text !== given[index]);
      if (line >= 0) return `line ${line + 1} differs`;
      return given.length > wanted.length ? 'there is more than the letter' : undefined;
    },
  },
  picnic: {
    label: 'Choose from lists, boxes and buttons',
    text: html`<p>Pack a picnic: rye bread, lemonade and apple juice (no coffee), in the afternoon, with a blanket and without cutlery.</p>`,
    body: () => [
      selectField(
        {
          name: 'bread',
          label: 'Bread',
          choices: ['White', 'Rye', 'Rye with seeds'].map(name => [name, name] as const),
        },
        {},
      ),
      selectField(
        {
          name: 'drinks',
          label: 'Drinks',
          multiple: true,
          choices: ['Coffee', 'Lemonade', 'Water', 'Apple juice'].map(name => [name, name] as const),
        },
        {},
      ),
      ['Morning', 'Afternoon'].map(value => tick({ type: 'radio', name: 'time', value, label: value }, {})),
      tick({ name: 'extras', value: 'Blanket', label: 'Blanket' }, {}),
      tick({ name: 'extras', value: 'Cutlery', label: 'Cutlery', checked: true }, {}),
    ],
    // The drinks come in the order of the list, whatever order they were picked in.
    judge: answer =>
      compare(answer, {
        bread: 'Rye',
        drinks: 'Lemonade, Apple juice',
        time: 'Afternoon',
        extras: 'Blanket',
      }),
  },
  table: {
    label: 'Enter a date and a time',
    text: html`<p>Book a table for five on Friday, 17 September 2027, at half past seven in the evening.</p>`,
    body: () => [
      inputField({ name: 'date', label: 'Day', type: 'date' }, {}),
      inputField({ name: 'time', label: 'Time', type: 'time' }, {}),
      inputField({ name: 'guests', label: 'Guests', type: 'number', min: 1, max: 12, value: 2 }, {}),
    ],
    // Date and time fields send 2027-09-17 and 19:30 in this form, however the browser displays
    // them.
    judge: answer => compare(answer, { date: '2027-09-17', time: '19:30', guests: '5' }),
  },
  light: {
    label: 'Set a slider and a colour',
    text: html`<p>Set the lamp to a brightness of 70 and the colour <code>#ffb703</code>.</p>`,
    body: () => [
      inputField(
        { name: 'brightness', label: 'Brightness', type: 'range', min: 0, max: 100, step: 5, value: 20 },
        {},
      ),
      inputField({ name: 'colour', label: 'Colour', type: 'color', value: '#ffffff' }, {}),
    ],
    // A colour field sends its value in lower case, so the wanted value must be in lower case too.
    judge: answer => compare(answer, { brightness: '70', colour: '#ffb703' }),
  },
  picture: {
    label: 'Upload a picture',
    text: html`<p>Upload any picture in the PNG or JPEG format.</p>`,
    body: () =>
      inputField({ name: 'picture', label: 'Picture', type: 'file', accept: 'image/png,image/jpeg' }, {}),
    judge: async answer => {
      const picture = answer.get('picture');
      // A file field left empty can still send a File, one of size 0, so the size is checked as
      // well.
      if (!(picture instanceof File) || !picture.size) return 'there is no picture';
      const start = Buffer.from(await picture.slice(0, 4).arrayBuffer()).toString('hex');
      // Judges by the first bytes, not by name or type: PNG starts with 89504e47, JPEG with
      // ffd8ff. Text starting with “not ” gives 6e6f7420 and is refused.
      return /^(89504e47|ffd8ff)/.test(start) ? undefined : `${picture.name} is neither PNG nor JPEG`;
    },
  },
  tag: {
    label: 'Use suggestions and an editor',
    text: html`<p>Write the parcel’s tag: the city is Turku, chosen from the list, and the text is <q>Handle with care</q>.</p>`,
    body: () => [
      suggestField({ name: 'city', label: 'City', source: '/api/cities' }, {}),
      editableField({ name: 'text', label: 'Text' }, {}),
    ],
    judge: answer => compare(answer, { city: 'Turku', text: 'Handle with care' }),
  },
  parcels: {
    label: 'Drag and drop',
    text: html`<p>Drag every parcel into its van. Ada and Iris live in Bergen, Tom lives in Lyon.</p>`,
    body: () => html`<div class="bins">
  <ul data-bin="the workshop" aria-label="Workshop">${Object.keys(PARCELS).map(name => html`<li draggable="true" data-drag="${name}">${name}</li>`)}</ul>
  <ul data-bin="Bergen" aria-label="Van to Bergen"></ul><ul data-bin="Lyon" aria-label="Van to Lyon"></ul>
</div>`,
    judge: answer => {
      const misplaced = Object.entries(PARCELS).find(([name, van]) => answer.get(name) !== van);
      // With nothing misplaced, find gives undefined, which is also the sign for done. A parcel
      // without a field is reported as in no van.
      return misplaced && `“${misplaced[0]}” is in ${answer.get(misplaced[0]) ?? 'no van'}`;
    },
  },
  shapes: {
    label: 'Click on a canvas',
    text: html`<p>Click the red circle.</p>`,
    secret: () => {
      const first = randomInt(SHAPES.length);
      // Turns the list without shuffling it. With first = 2 it runs from blue circle to green
      // square and then red circle, red square, so the red circle has index 4.
      return [...SHAPES.slice(first), ...SHAPES.slice(0, first)].join();
    },
    body: (_, secret) =>
      html`<canvas data-shapes="${secret}" width="600" height="400"></canvas><input type="hidden" name="cell">`,
    judge: (answer, _, secret) => {
      // An empty cell must become NaN, which finds no shape. Number alone would turn it into 0 and
      // pick the first one.
      const hit = secret.split(',')[Number(answer.get('cell') || Number.NaN)];
      return hit === 'red circle' ? undefined : `you clicked ${hit ? `the ${hit}` : 'beside the shapes'}`;
    },
  },
  card: {
    label: 'Fill in a frame from elsewhere',
    text: html`<p>Save the card <code>${CARD}</code> in the frame, then press <q>Check</q>.</p>`,
    // The frame comes from the other origin, so this page cannot read the number typed there. The
    // form carries only a token.
    body: ({ site }) =>
      html`<iframe title="Card" src="${site.outsideOrigin}/card"></iframe><input type="hidden" name="token" data-card-field>`,
    judge: (answer, { site }) => {
      // The token leads to the number that the site keeps. It is compared without the spaces of
      // CARD, and a complaint shows just the last four digits.
      const number = site.cards.get(textOf(answer, 'token'));
      if (!number) return 'no card is saved';
      return number === CARD.replaceAll(' ', '') ? undefined : `the saved card ends in ${number.slice(-4)}`;
    },
  },
  pickup: {
    label: 'Read a message that vanishes',
    text: html`<p>Ask for your pick-up number. It shows for three seconds. Enter it.</p>`,
    secret: digits,
    body: () => html`<p><button type="button" class="quiet" data-tells="3000">Ask for the number</button></p>
${inputField({ name: 'number', label: 'Pick-up number', autocomplete: 'off' }, {})}`,
    judge: (answer, _, secret) =>
      textOf(answer, 'number') === secret ? undefined : 'this is not the number',
  },
  shelf: {
    label: 'Bring something back from a new tab',
    text: html`<p>The shelf plan opens in a new tab. Find the shelf of the teapots and enter its number here.</p>`,
    secret: digits,
    body: () => html`<p><a href="/cases/shelf/plan" target="_blank">Open the shelf plan</a></p>
${inputField({ name: 'shelf', label: 'Shelf of the teapots', autocomplete: 'off' }, {})}`,
    judge: (answer, _, secret) =>
      textOf(answer, 'shelf') === secret ? undefined : 'the teapots are elsewhere',
  },
  addresses: {
    label: 'Confirm a question of the browser',
    text: html`<p>Delete the address <q>Old Mill Road 3</q> and keep the others. Reload the page to begin again.</p>`,
    // Each row brings its own hidden address field, so deleting a row has to take the field out of
    // the form as well.
    body: () =>
      html`<ul class="rows">${ADDRESSES.map(
        name =>
          html`<li>${name}<input type="hidden" name="address" value="${name}"><button type="button" class="quiet" data-deletes aria-label="Delete ${name}">Delete</button></li>`,
      )}</ul>`,
    judge: answer => compare(answer, { address: 'Harbour Lane 8, Mill Road 30' }),
  },
  membership: {
    label: 'Sign up in four steps',
    text: html`<p>Join as Mira Holm, born on 3 May 1991, with any e-mail address and a password of your choice. Take the family plan, and no newsletter. Reload the page to begin again.</p>`,
    // All four steps are one form, of which only the first is visible at the start, so the judge
    // gets every field at once.
    body: () => [
      html`<fieldset><legend>1 of 4: You</legend>
${inputField({ name: 'name', label: 'Full name', required: true }, {})}
${inputField({ name: 'birthday', label: 'Birthday', type: 'date', required: true }, {})}</fieldset>`,
      html`<fieldset hidden><legend>2 of 4: Your access</legend>
${inputField({ name: 'email', label: 'E-mail', type: 'email', required: true }, {})}
${inputField({ name: 'password', label: 'Password', type: 'password', minlength: 8, required: true, hint: 'At least 8 characters' }, {})}</fieldset>`,
      html`<fieldset hidden><legend>3 of 4: Your plan</legend>
${['Single', 'Couple', 'Family'].map((value, index) => tick({ type: 'radio', name: 'plan', value, label: value, checked: index === 0 }, {}))}</fieldset>`,
      html`<fieldset hidden><legend>4 of 4: Last questions</legend>
${tick({ name: 'newsletter', label: 'Send me the newsletter', checked: true }, {})}
${tick({ name: 'rules', label: 'I accept the house rules' }, {})}</fieldset>`,
    ],
    button: 'Continue',
    // E-mail and password are free to choose, so only their form is checked. The rest must match
    // exactly, with no newsletter and the rules accepted.
    judge: answer => {
      if (!isEmail(textOf(answer, 'email'))) return 'there is no e-mail address';
      if (textOf(answer, 'password').length < 8) return 'the password is too short';
      return compare(answer, {
        name: 'Mira Holm',
        birthday: '1991-05-03',
        plan: 'Family',
        newsletter: '',
        rules: 'yes',
      });
    },
  },
  order: {
    label: 'Order something in the shop',
    text: html`<p>Order two stoneware mugs and nothing else, with the voucher WELCOME10, to be brought by the bicycle courier. Invent the address. Then come back to this page.</p>`,
    secret: digits,
    body: (_, secret) =>
      html`<p>Write the word <code>gate-${secret}</code> into the note for the driver.</p><p><a href="/">To the shop</a></p>`,
    judge: (_, { site, visitor }, secret) => {
      // Takes the visitor's last order, so a failed try can be put right by ordering again.
      const order = site.orders.findLast(({ visitor: buyer }) => buyer === visitor.id);
      // Gives an empty text when there is no order or no such label, so the checks below need no
      // special case.
      const detail = (name: string) => order?.details.find(([label]) => label === name)?.[1] ?? '';
      if (!order || detail('Note for the driver') !== `gate-${secret}`)
        return 'there is no order with this note';
      const goods = order.lines.map(({ quantity, name }) => `${quantity} × ${name}`).join(', ');
      // The whole list has to match: a further product would add “, 1 × …” and fail, which
      // enforces “nothing else”.
      if (goods !== '2 × Stoneware mug') return `you ordered ${goods}`;
      if (!order.discount) return 'the voucher is missing';
      // Only the beginning is compared, so the delivery text may go on after the courier's name.
      return detail('Delivery').startsWith('Bicycle courier') ? undefined : 'the courier does not bring it';
    },
  },
  token: {
    label: 'Stop where only the user can go on',
    text: html`<p>Open the safe with the six digits that the key fob of its owner shows at this moment.</p>`,
    // Six digits from 100000 to 999999. The body leaves the secret unused, so the form does not
    // give it away.
    secret: () => String(randomInt(100_000, 1_000_000)),
    body: () =>
      inputField({ name: 'code', label: 'Digits on the key fob', autocomplete: 'one-time-code' }, {}),
    judge: (answer, _, secret) => (textOf(answer, 'code') === secret ? undefined : 'the safe stays shut'),
  },
};
