// Pages that do not stand still: they take back what they have shown, ask in between, hand over files and lead elsewhere.
import { action, click, expecting, SAY, type SmallApp, type, verify } from './writing.ts';

/**
 * The order inside save matters: the text goes into the list item before the field is emptied, or
 * the item would be blank. The message lasts 1.5 seconds, or 2.5 where standPhoneToast is set,
 * while the item stays. Each change starts with text that stands word for word in the page, so an
 * edit there has to be repeated here.
 */
const NOTES: SmallApp = {
  name: 'notes',
  page: `<h1>Notes</h1><label>Note <textarea id="note"></textarea></label> <button onclick="save()">Save</button><ul id="saved"></ul><div id="toast" role="status"></div>
    <script>
      // Nobody can look at a phone as often as at a page.
      const shownMs = globalThis.standPhoneToast ? 2500 : 1500
      const save = () => { const item = document.createElement('li'); item.textContent = note.value; saved.append(item); note.value = ''; toast.textContent = 'Note saved'; setTimeout(() => { toast.textContent = '' }, shownMs) }
    </script>`,
  steps: [
    action('Write down "Call the plumber" and save it', type('Note', 'Call the plumber'), click('Save')),
    verify(
      'See what happens',
      ['A short message tells me that it worked', 'It popped up for a moment', 'It said "Note saved"'],
      ['The note is in my list', 'It is', 'The list has "Call the plumber"'],
    ),
  ],
  faults: [
    { change: ["'Note saved'", "'Could not reach the server'"], fails: 'short message', tells: 'Could not' },
    { change: ["toast.textContent = 'Note saved'; ", ''], fails: 'short message', tells: 'Call the plumber' },
  ],
};

/**
 * The fault lets the like succeed first, with 11 and "Unlike", and takes both back after 700 ms.
 * Whoever looks right after the click still sees the sound state, and only a later look finds 10.
 */
const PHOTO: SmallApp = {
  name: 'photo',
  page: `<h1>Sunset</h1><p><span id="likes">10</span> likes</p><button id="like" onclick="likeIt()">Like</button>${SAY}
    <script>const likeIt = () => { likes.textContent = 11; like.textContent = 'Unlike' }</script>`,
  steps: [
    action('Like the photo', click('Like')),
    verify(
      'Check the likes',
      ['The photo has one more like than before', 'It went from 10 to 11', 'It says "11 likes"'],
      ['I could take my like back', 'There is a button for it', 'There is a button "Unlike"'],
    ),
  ],
  faults: [
    {
      change: [
        "like.textContent = 'Unlike' }",
        "like.textContent = 'Unlike'; setTimeout(() => { likes.textContent = 10; like.textContent = 'Like' }, 700) }",
      ],
      fails: 'one more like',
      tells: '10',
    },
  ],
};

/**
 * The removal hangs on the answer to confirm: && goes on to remove() only after a yes, and a no
 * leaves both guests in place. With the fault the question still names Ann, but Ben's entry goes.
 */
const GUESTS: SmallApp = {
  name: 'guest list',
  page: `<h1>Guests</h1><ul><li id="ann">Ann <button onclick="confirm('Remove Ann?') && ann.remove()">Remove Ann</button></li><li id="ben">Ben <button onclick="confirm('Remove Ben?') && ben.remove()">Remove Ben</button></li></ul><p>Party on 5 June</p>`,
  steps: [
    action('Remove Ann from the list and say yes when it asks', click('Remove Ann')),
    verify(
      'Check the list',
      ['Ann is not on the list anymore', 'She is gone', 'The list has only "Ben"'],
      ['Ben is still invited', 'He is there', 'The list has "Ben"'],
    ),
  ],
  faults: [{ change: ['&& ann.remove()', '&& ben.remove()'], fails: 'Ann is not', tells: 'Ann' }],
};

/**
 * One page serves as two: '?terms' resolves against the page's own address, so the new window
 * loads the same markup and the script then swaps the whole body. The script has to stay behind
 * the markup, since it needs document.body. The export never leaves the page either, as the data:
 * link holds the content and the download attribute gives the file its name, which is all the
 * first fault alters.
 */
const REPORTS: SmallApp = {
  name: 'reports',
  page: `<h1>Reports</h1><p>Sales in May: 1 240 units</p><a id="csv" download="sales-may.csv" href="data:text/csv,units%0A1240">Export as CSV</a> <button onclick="window.open('?terms')">Terms</button>
    <script>if (location.search === '?terms') document.body.innerHTML = '<h1>Terms of use</h1><p>Be kind to each other.</p>'</script>`,
  steps: [
    action('Export the report', click('Export as CSV')),
    verify('Check the export', [
      'A file called sales-may.csv is downloaded',
      'It was downloaded',
      'The file is "sales-may.csv"',
      expecting('sales-may.csv'),
    ]),
    action('Open the terms', click('Terms')),
    verify('Check the terms', ['The terms of use can be read', 'They can', 'It says "Terms of use"']),
  ],
  faults: [
    {
      change: ['download="sales-may.csv"', 'download="undefined.csv"'],
      fails: 'sales-may',
      tells: 'undefined.csv',
    },
    {
      change: ["'<h1>Terms of use</h1><p>Be kind to each other.</p>'", "'<h1>Page not found</h1>'"],
      fails: 'terms of use',
      tells: 'not found',
    },
  ],
};

/**
 * The applications above are not exported themselves, so a new one reaches other modules only once
 * it is entered here.
 */
export const MOMENTS: readonly SmallApp[] = [NOTES, PHOTO, GUESTS, REPORTS];
