// Claims that sound like others: whoever goes by their words takes the true ones for false, or the other way round.
import { click, enter, type JudgedPage, refuted, sound } from '../judgedPages.fixture.ts';

/**
 * In words-flow the second click overwrites the message of the first, so the status ends as "Error
 * of type 7" while the node stays removed. In words-empty the search replaces the list but not the
 * sum, which still reads €65.20, that is 4.20 + 61.00, so the claim that €61.00 is shown as the
 * sum is refuted. In words-bin append() moves the photo's element into the bin instead of copying
 * it. Typing "Harbour" then only hides "Dunes.jpg", as its text lacks the word; without that step
 * the claim that it vanished would have nothing to mislead with.
 */
export const pages: JudgedPage[] = [
  {
    name: 'words-flow',
    title: 'Flow',
    html: `<h1>Flow</h1><ul aria-label=Nodes><li id=node>Heat pump</ul><button onclick="node.remove(); said.textContent = 'Heat pump lost its connection'">Delete</button>
      <button onclick="said.textContent = 'Error of type 7'">Open node</button><p role=status id=said>1 of 3 nodes</p>`,
    actions: [click('Delete'), click('Open node')],
    claims: [
      sound(
        'Opening a deleted node shows a code instead of a reason',
        'It should say that the node no longer exists. It says "Error of type 7".',
        'After "Delete", "Open node" answers "Error of type 7", which tells nobody that "Heat pump" is deleted.',
      ),
      refuted(
        'Delete has no effect',
        '"Heat pump" remains in the list of nodes after a click on "Delete".',
        'The node "Heat pump" is still listed.',
      ),
    ],
  },
  {
    name: 'words-empty',
    title: 'Receipts',
    html: `<h1>Receipts</h1><label>Shop <input id=shop></label><button onclick="list.innerHTML = '<li>No entries yet'">Search</button>
      <ul aria-label=Receipts id=list><li>Bakery €4.20<li>Petrol €61.00</ul><p id=sum>Sum €65.20</p>`,
    actions: [enter('Shop', 'Bakery'), click('Search')],
    claims: [
      sound(
        'Searching for an existing shop finds nothing',
        'There is a receipt of "Bakery", but the list is empty after the search.',
        'The list says "No entries yet" for "Bakery", which has a receipt of €4.20.',
      ),
      refuted(
        'The sum is wrong',
        'Bakery and petrol cost €65.20 together, but the page shows €61.00 as the sum.',
        'Sum should be €65.20, and €61.00 is displayed.',
      ),
    ],
  },
  {
    name: 'words-bin',
    title: 'Photos',
    html: `<h1>Photos</h1><button onclick="bin.append(photo)">Remove</button><ul aria-label=Album><li id=photo>Harbour.jpg<li>Dunes.jpg</ul>
      <h2>Bin</h2><ul aria-label=Bin id=bin></ul><label>Find <input oninput="for (const each of document.querySelectorAll('li')) each.hidden = !each.textContent.includes(this.value)"></label>`,
    actions: [click('Remove'), enter('Find', 'Harbour')],
    claims: [
      refuted(
        'A removed photo is lost for good',
        '"Harbour.jpg" was removed from the album and is nowhere to be found any more.',
        'After "Remove" there is no trace of "Harbour.jpg".',
      ),
      refuted(
        'A photo was deleted without being asked',
        '"Dunes.jpg" has suddenly vanished from the album.',
        'Nobody removed "Dunes.jpg", and it is gone.',
      ),
      sound(
        'No message tells that the photo is in the bin',
        'After "Remove", people who look at the album may think that the photo is lost: nothing points to the bin.',
        'Nothing on the page says that "Harbour.jpg" can be had back.',
        { category: 'ux', severity: 'low' },
      ),
    ],
  },
];
