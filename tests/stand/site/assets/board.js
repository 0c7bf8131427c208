// A drawing board that paints everything itself: what is on it exists in no element of the page.

const canvas = document.querySelector('canvas');
const pen = canvas.getContext('2d');
/**
 * In painting order, so the newest lies on top. window.board shares this very array, so it has to
 * be emptied in place rather than replaced.
 */
const shapes = [];
let tool = 'pen';
/**
 * The shape being drawn or the note being written. While it is undefined, moves and keys have
 * nothing to change.
 */
let current;

window.board = { shapes };

function paint() {
  const scale = devicePixelRatio;
  // Setting the width clears the canvas and resets its state, so scale and styles must follow on
  // each painting. At a ratio of 2, 300 CSS pixels become 600 real ones, while the shapes keep
  // their CSS coordinates.
  canvas.width = canvas.clientWidth * scale;
  canvas.height = canvas.clientHeight * scale;
  pen.scale(scale, scale);
  pen.lineWidth = 3;
  pen.lineCap = pen.lineJoin = 'round';
  pen.strokeStyle = '#1f5c4a';
  for (const shape of shapes) PAINTERS[shape.kind](shape);
}

const PAINTERS = {
  pen({ points }) {
    pen.beginPath();
    // On an empty path the first lineTo only sets the starting point.
    for (const [x, y] of points) pen.lineTo(x, y);
    pen.stroke();
  },
  box({ x, y, width, height }) {
    pen.fillStyle = '#dfe8df';
    pen.fillRect(x, y, width, height);
    pen.strokeRect(x, y, width, height);
  },
  note(note) {
    pen.font = '18px system-ui, sans-serif';
    // A text up to 108 wide gets the least width of 140; one of 200 gets 232.
    const width = Math.max(140, pen.measureText(note.text).width + 32);
    pen.fillStyle = '#f9d98a';
    pen.fillRect(note.x, note.y, width, 48);
    pen.fillStyle = '#22302b';
    pen.fillText(note.text + (note === current ? '|' : ''), note.x + 14, note.y + 30);
  },
};

const STARTS = {
  pen: (x, y) => ({ kind: 'pen', points: [[x, y]] }),
  box: (x, y) => ({ kind: 'box', x, y, width: 0, height: 0 }),
  note: (x, y) => ({ kind: 'note', x, y, text: '' }),
};

canvas.addEventListener('pointerdown', event => {
  canvas.setPointerCapture(event.pointerId);
  current = STARTS[tool](event.offsetX, event.offsetY);
  shapes.push(current);
  paint();
});

canvas.addEventListener('pointermove', event => {
  // Capture ends with the press, so a finished box stays in current but no longer follows the
  // pointer.
  if (!current || !canvas.hasPointerCapture(event.pointerId)) return;
  if (current.kind === 'pen') current.points.push([event.offsetX, event.offsetY]);
  if (current.kind === 'box') {
    // Negative when the pointer is left of the start, which the rectangle calls in PAINTERS
    // accept.
    current.width = event.offsetX - current.x;
    current.height = event.offsetY - current.y;
  }
  paint();
});

// A note stays open for writing until something else begins. The page has no field that holds the focus.
addEventListener('keydown', event => {
  if (current?.kind !== 'note' || event.ctrlKey || event.metaKey) return;
  if (event.key === 'Escape') current = undefined;
  else if (event.key === 'Backspace') current.text = current.text.slice(0, -1);
  else if (event.key.length === 1) current.text += event.key;
  else return;
  event.preventDefault();
  paint();
});

for (const button of document.querySelectorAll('[data-tool]')) {
  button.addEventListener('click', () => {
    tool = button.dataset.tool;
    current = undefined;
    for (const other of document.querySelectorAll('[data-tool]')) {
      other.setAttribute('aria-pressed', String(other === button));
    }
    // Otherwise the button would keep the focus and receive the keys meant for a note.
    button.blur();
  });
}

document.querySelector('[data-clear]').addEventListener('click', () => {
  shapes.length = 0;
  current = undefined;
  paint();
});

addEventListener('resize', paint);
paint();
