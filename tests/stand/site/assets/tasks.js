// Collects what was done on a task's page and asks the server for its judgement.
import { letCardsMove, showToast } from './widgets.js';

const form = document.querySelector('[data-task]');
const result = document.querySelector('[data-testid=test-result]');

async function check() {
  // Fields of hidden steps are sent as well, so the last step hands in the whole form.
  const response = await fetch(form.action, { method: 'POST', body: new FormData(form) });
  result.textContent = await response.text();
}

form.addEventListener('submit', event => {
  event.preventDefault();
  // The step on show is the first fieldset that is not hidden. A task without fieldsets has none
  // and goes straight to check.
  const step = form.querySelector('fieldset:not([hidden])');
  const next = step?.nextElementSibling;
  // The form is marked novalidate, so the browser checks nothing by itself. every stops at the
  // first invalid field, and only that one shows its message.
  if (step && ![...step.elements].every(field => field.reportValidity())) return;
  if (next?.matches('fieldset')) {
    step.hidden = true;
    next.hidden = false;
    next.querySelector('input').focus();
  } else check();
});

/**
 * Uses the field of that name if there is one, so repeated drops or clicks overwrite the value
 * instead of sending it twice.
 */
function setHidden(name, value) {
  const field =
    form.elements[name] ??
    form.appendChild(Object.assign(document.createElement('input'), { type: 'hidden', name }));
  field.value = value;
}

if (form.querySelector('[data-bin]')) {
  letCardsMove(form, () => {
    // Records all the cards after each drop, also those that never moved: the card's name becomes
    // the field, its bin the value.
    for (const card of form.querySelectorAll('[data-drag]')) {
      setHidden(card.dataset.drag, card.closest('[data-bin]').dataset.bin);
    }
    check();
  });
}

for (const button of form.querySelectorAll('[data-tells]')) {
  button.addEventListener('click', async () => {
    // The number is fetched only now and shown only in the toast, so it has to be read before
    // data-tells milliseconds are over.
    const { number } = await (await fetch('/cases/pickup/number')).json();
    showToast(`Your pick-up number is ${number}`, Number(button.dataset.tells));
  });
}

for (const button of form.querySelectorAll('[data-deletes]')) {
  button.addEventListener('click', () => {
    const row = button.closest('li');
    if (!confirm(`Delete ${row.firstChild.textContent}?`)) return;
    row.remove();
    check();
  });
}

addEventListener('message', event => {
  const field = form.querySelector('[data-card-field]');
  if (field && event.data?.cardToken) field.value = event.data.cardToken;
});

for (const canvas of form.querySelectorAll('[data-shapes]')) {
  const shapes = canvas.dataset.shapes.split(',');
  const pen = canvas.getContext('2d');
  // Three columns and two rows of cells. reach is the radius of a circle and half the side of a
  // square, in the canvas's own pixels.
  const [width, height, reach] = [canvas.width / 3, canvas.height / 2, 55];
  // On a canvas of 600 by 400, cell 4 lies in the second column and second row, with its centre at
  // 300, 300.
  const centre = cell => [((cell % 3) + 0.5) * width, (Math.floor(cell / 3) + 0.5) * height];
  for (const [cell, shape] of shapes.entries()) {
    const [colour, kind] = shape.split(' ');
    const [x, y] = centre(cell);
    pen.fillStyle = { red: '#d1422f', blue: '#2f6fb3', green: '#3f8a5a' }[colour];
    pen.beginPath();
    // An angle of 7 is more than a full turn of about 6.28, so the circle closes.
    if (kind === 'circle') pen.arc(x, y, reach, 0, 7);
    else pen.rect(x - reach, y - reach, 2 * reach, 2 * reach);
    pen.fill();
  }
  // The places are all that the task needs; the names must not stand in the page.
  delete canvas.dataset.shapes;
  canvas.addEventListener('click', event => {
    // Clicks come in CSS pixels. A canvas 600 wide but shown at 300 needs them doubled.
    const scale = canvas.width / canvas.clientWidth;
    const hit = shapes.findIndex((_, cell) => {
      const [x, y] = centre(cell);
      return Math.hypot(event.offsetX * scale - x, event.offsetY * scale - y) <= reach;
    });
    // Cell 0 is a valid hit, so only a negative index counts as a miss.
    setHidden('cell', hit < 0 ? '' : hit);
    check();
  });
}
