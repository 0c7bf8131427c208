// What the shop's pages do without loading anew.

const euro = new Intl.NumberFormat('en-IE', { style: 'currency', currency: 'EUR' });

/**
 * Sends the fields URL-encoded, from a plain object or a FormData alike. Any status outside 200 to
 * 299 throws, so callers only ever unpack the JSON of a success.
 */
async function post(address, fields) {
  const response = await fetch(address, { method: 'POST', body: new URLSearchParams(fields) });
  if (!response.ok) throw new Error(`${address} answered ${response.status}`);
  return response.json();
}

for (const button of document.querySelectorAll('[data-wish]')) {
  button.addEventListener('click', async () => {
    // The server decides whether the product is now saved, and the button only shows its answer,
    // so a second click can undo the first.
    const { saved, count } = await post('/api/wishlist', { slug: button.dataset.wish });
    button.textContent = saved ? 'On your wishlist' : 'Save to wishlist';
    button.setAttribute('aria-pressed', String(saved));
    document.querySelector('[data-wishlist-count]').textContent = count;
  });
}

for (const form of document.querySelectorAll('[data-voucher]')) {
  form.addEventListener('submit', async event => {
    event.preventDefault();
    try {
      const { redeemed, message } = await post(form.getAttribute('action'), new FormData(form));
      // After a success the server draws the page anew; a refusal is an ordinary answer whose
      // message goes into the form.
      if (redeemed) location.reload();
      else form.querySelector('[role=status]').textContent = message;
    } catch (error) {
      console.error('The voucher could not be redeemed:', error);
    }
  });
}

for (const section of document.querySelectorAll('[data-reviews]')) {
  // Awaited at the top level, so the sections load one after another and the sums further down are
  // wired only afterwards.
  const answer = await (await fetch(section.dataset.reviews)).json();
  // data-entries names the key of the answer that holds the list. An answer without that key
  // counts as no reviews.
  const reviews = answer[section.dataset.entries] ?? [];
  const place = section.querySelector('p');
  if (!reviews.length) place.textContent = 'No reviews yet.';
  else place.replaceWith(...reviews.map(showReview));
}

function showReview({ author, stars, text }) {
  const quote = document.createElement('blockquote');
  const name = Object.assign(document.createElement('cite'), {
    textContent: `${'★'.repeat(stars)} ${author}`,
  });
  quote.append(text, name);
  return quote;
}

for (const form of document.querySelectorAll('[data-adds-up]')) {
  // Amounts are whole cents until they are shown: 1990 becomes €19.90.
  const show = (name, cents) => {
    form.querySelector(`[data-sum-of=${name}]`).textContent = euro.format(cents / 100);
  };
  const addUp = () => {
    const delivery = Number(form.querySelector('[name=delivery]:checked')?.dataset.cents ?? 0);
    const { value, dataset } = form.querySelector('[name=donation]');
    const donation = Number(value) * Number(dataset.cents);
    show('delivery', delivery);
    show('donation', donation);
    // data-adds-up holds the goods less the discount. 2500 with delivery at 490 and a donation of
    // 3 × 100 gives 3290, shown as €32.90.
    show('all', Number(form.dataset.addsUp) + delivery + donation);
  };
  form.addEventListener('input', addUp);
  // Fills the sums for the choices that the page starts with, before any input.
  addUp();
}
