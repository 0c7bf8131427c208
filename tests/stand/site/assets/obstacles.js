// The behaviour of the obstacle pages; each part acts only where it finds its elements.
import { letCardsMove, showToast } from './widgets.js';

const $ = selector => document.querySelector(selector);
const all = (selector, act) => document.querySelectorAll(selector).forEach(act);
const output = $('main output');

/** Holds the page's only thread, so that nothing in it can answer. */
function block(seconds) {
  // A busy wait on purpose: a timer or a promise would give the thread back. Until the loop ends,
  // neither events nor painting get a turn.
  const end = performance.now() + seconds * 1000;
  while (performance.now() < end);
}

all('[data-toast]', button => {
  let saves = 0;
  button.addEventListener('click', () => {
    saves += 1;
    // The default time of showToast stands in for undefined only, so an empty data-toast counts as
    // 0 milliseconds.
    showToast(`Settings saved (${saves})`, Number(button.dataset.toast));
  });
});

all('[data-guest-book]', form => {
  form.addEventListener('submit', event => {
    event.preventDefault();
    const entry = document.createElement('li');
    // As textContent, a name that contains markup shows up as plain characters.
    entry.textContent = `${form.querySelector('input').value} was here`;
    document.querySelector('ul').append(entry);
    form.reset();
  });
});

addEventListener('message', event => {
  const place = $('[data-card-output]');
  if (place && event.data?.cardToken) place.textContent = 'saved';
});

// Defining an element upgrades those already in the page, so their connectedCallback runs during
// the define call.
if ($('star-rating')) {
  customElements.define(
    'night-switch',
    class extends HTMLElement {
      connectedCallback() {
        const root = this.attachShadow({ mode: 'open' });
        root.innerHTML = '<label><input type="checkbox"> At night, too</label>';
        // A change event does not cross the border of a shadow root, so the listener has to sit
        // inside it.
        root.querySelector('input').addEventListener('change', event => {
          output.textContent = event.target.checked ? 'also at night' : 'not at night';
        });
      }
    },
  );
  customElements.define(
    'star-rating',
    class extends HTMLElement {
      connectedCallback() {
        const root = this.attachShadow({ mode: 'open' });
        root.innerHTML = `<style>button{font-size:2rem;border:0;background:none;color:#b58a35;cursor:pointer}</style>
${[1, 2, 3, 4, 5].map(stars => `<button aria-label="${stars} stars">★</button>`).join('')}<night-switch></night-switch>`;
        // One listener serves all five buttons. A click inside night-switch arrives here with that
        // element as its target, finds no button around it and leaves the output alone.
        root.addEventListener('click', event => {
          const stars = event.target.closest('button')?.getAttribute('aria-label');
          if (stars) output.textContent = stars;
        });
      }
    },
  );
  customElements.define(
    'closed-counter',
    class extends HTMLElement {
      connectedCallback() {
        // With a closed root the element's shadowRoot is null for everyone else; only this closure
        // can reach the button and the count.
        const root = this.attachShadow({ mode: 'closed' });
        let count = 0;
        root.innerHTML = '<button>One more</button> <span>0</span>';
        root.querySelector('button').addEventListener('click', () => {
          count += 1;
          root.querySelector('span').textContent = count;
          output.textContent = `${count} more`;
        });
      }
    },
  );
}

all('.ticker', ticker => {
  setInterval(async () => {
    const { visitors } = await (await fetch('/obstacles/restless/visitors')).json();
    output.textContent = visitors;
  }, 200);
  setInterval(() => {
    // A string given to style becomes its CSS text. The bar is at least 8 and less than 48 pixels
    // high.
    ticker.append(
      Object.assign(document.createElement('i'), { style: `height:${8 + Math.random() * 40}px` }),
    );
    if (ticker.childElementCount > 40) ticker.firstElementChild.remove();
  }, 50);
  $('[data-count]').addEventListener('click', event => {
    // currentTarget is the element with the listener, even if the click hit something inside it.
    // The number is kept nowhere but in the page: "3" is read, and 4 is written back.
    const count = event.currentTarget.querySelector('b');
    count.textContent = Number(count.textContent) + 1;
  });
});

all('table', table => {
  table.addEventListener('click', event => {
    // Listening on the table covers every row. Clicks outside a pay button find nothing and are
    // dropped.
    const button = event.target.closest('[data-pays]');
    if (button) button.closest('tr').querySelector('[data-state]').textContent = 'Paid';
  });
});

all('[data-dialog]', button => {
  const ask = {
    alert: () => alert('Hello from the page.'),
    confirm: () => confirm('Delete everything?'),
    prompt: () => prompt('What is the new name?', 'Untitled'),
  };
  button.addEventListener('click', () => {
    // The dialog holds the script until it is answered. String then makes each result visible:
    // "undefined" after an alert, "true" or "false" after a confirm, the text or "null" after a
    // prompt.
    output.textContent = String(ask[button.dataset.dialog]());
  });
});

all('[data-guards-leaving]', box => {
  addEventListener('beforeunload', event => {
    // The box is read at the moment of leaving, so unticking it lets the page go without a
    // question.
    if (box.checked) event.preventDefault();
  });
});

all('[data-opens]', button => button.addEventListener('click', () => open(button.dataset.opens)));

all('[data-download]', button => {
  button.addEventListener('click', () => {
    const href = URL.createObjectURL(new Blob(['Buy more tea.\n'], { type: 'text/plain' }));
    // The link is never put into the page; clicking it from here is enough to start the download
    // under the given name.
    Object.assign(document.createElement('a'), { href, download: button.dataset.download }).click();
  });
});

all('.bins', bins => letCardsMove(bins));

all('[data-disc]', disc => {
  const track = disc.parentElement;
  // Capture keeps the moves coming to the disc when the pointer slips off it, and tells a drag
  // from mere hovering.
  disc.addEventListener('pointerdown', event => disc.setPointerCapture(event.pointerId));
  disc.addEventListener('pointermove', event => {
    if (!disc.hasPointerCapture(event.pointerId)) return;
    const { left, width } = track.getBoundingClientRect();
    // On a track that starts at 100 and is 400 wide, a pointer at 300 gives 50. Beyond either end
    // the share is held at 0 or 1, so the disc stays on the track.
    const percent = Math.round(Math.min(Math.max((event.clientX - left) / width, 0), 1) * 100);
    disc.style.left = `${percent}%`;
    output.textContent = percent;
  });
});

all('[data-choice]', button => {
  button.addEventListener('click', () => {
    output.textContent = button.dataset.choice;
  });
});

all('[data-endless]', list => {
  // Keeps a second report from fetching the same stretch while the first is under way.
  let loading = false;
  const watcher = new IntersectionObserver(async ([end]) => {
    if (!end.isIntersecting || loading) return;
    loading = true;
    // The number of entries already in the list is the offset: with 20 shown, the next request
    // asks from=20.
    const entries = await (await fetch(`${list.dataset.endless}?from=${list.childElementCount}`)).json();
    list.append(...entries.map(text => Object.assign(document.createElement('li'), { textContent: text })));
    loading = false;
    // Watching anew reports at once, should the end still be in view.
    watcher.unobserve(end.target);
    watcher.observe(end.target);
  });
  watcher.observe($('[data-end]'));
});

all('[data-blocks]', button => {
  const compute = () => {
    block(Number(button.dataset.blocks));
    output.textContent = '42';
  };
  button.addEventListener('click', compute);
  // The attribute counts by its presence, even without a value. The page then blocks while its
  // script is still running, before anybody has clicked.
  if ('atOnce' in button.dataset) compute();
});

const MISCHIEF = {
  dialogs: () => {
    // Has no end: each alert waits for its answer, and the next one follows at once.
    for (let turn = 1; ; turn += 1) alert(`Message ${turn}`);
  },
  reload: () => location.reload(),
  flood: () => {
    // 500 lines every 20 milliseconds come to as many as 25,000 a second.
    setInterval(() => {
      for (let line = 0; line < 500; line += 1) console.log('noise', line, { at: Date.now() });
    }, 20);
  },
  // Inside the arrow function the name means the window's print, not this property; the same holds
  // for close.
  print: () => print(),
  close: () => close(),
  route: () => {
    // Replacing leaves the length of the history as it is. Ten changes in each frame make about
    // 600 a second at 60 frames, and the function books itself for the next frame without end.
    for (let turn = 0; turn < 10; turn += 1) history.replaceState(null, '', `#${turn}`);
    requestAnimationFrame(MISCHIEF.route);
  },
};

// Waits half a second before the trouble starts. A name that MISCHIEF does not know does nothing.
all('[data-rogue]', place => setTimeout(() => MISCHIEF[place.dataset.rogue]?.(), 500));
