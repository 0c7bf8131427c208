// Controls that any page may use. Each is found by its data attribute.

for (const toast of document.querySelectorAll('[data-vanishes]')) {
  setTimeout(() => toast.remove(), Number(toast.dataset.vanishes));
}

export function showToast(text, milliseconds = 4000) {
  const toast = Object.assign(document.createElement('p'), { className: 'toast', textContent: text });
  toast.setAttribute('role', 'status');
  document.body.append(toast);
  setTimeout(() => toast.remove(), milliseconds);
}

for (const box of document.querySelectorAll('[data-editable]')) {
  const field = box.parentElement.querySelector('input[type=hidden]');
  box.addEventListener('input', () => {
    // biome-ignore lint/performance/useDomNodeTextContent: only this one knows where the editor breaks lines
    field.value = box.innerText.trim();
  });
}

for (const box of document.querySelectorAll('[data-suggest]')) suggest(box);

function suggest(box) {
  const input = box.querySelector('input');
  const list = box.querySelector('ul');
  let marked = -1;

  const close = () => {
    list.hidden = true;
    marked = -1;
    input.setAttribute('aria-expanded', 'false');
  };
  const choose = option => {
    input.value = option.textContent;
    close();
    input.dispatchEvent(new Event('change', { bubbles: true }));
  };
  const mark = index => {
    marked = (index + list.children.length) % list.children.length;
    for (const [at, option] of [...list.children].entries())
      option.setAttribute('aria-selected', String(at === marked));
  };

  input.addEventListener('input', async () => {
    const asked = input.value;
    const matches = await (await fetch(`${box.dataset.suggest}?q=${encodeURIComponent(asked)}`)).json();
    if (input.value !== asked) return;
    list.replaceChildren(
      ...matches.map(text => {
        const option = Object.assign(document.createElement('li'), { textContent: text, role: 'option' });
        // The press, because the click would come after the field has lost its focus and closed the list.
        option.addEventListener('pointerdown', event => {
          event.preventDefault();
          choose(option);
        });
        return option;
      }),
    );
    marked = -1;
    list.hidden = matches.length === 0;
    input.setAttribute('aria-expanded', String(!list.hidden));
  });
  input.addEventListener('keydown', event => {
    if (list.hidden) return;
    if (event.key === 'ArrowDown') mark(marked + 1);
    else if (event.key === 'ArrowUp') mark(marked < 0 ? -1 : marked - 1);
    else if (event.key === 'Enter' && marked >= 0) choose(list.children[marked]);
    else if (event.key === 'Escape') close();
    else return;
    event.preventDefault();
  });
  input.addEventListener('blur', close);
}

/** Cards that lie in lists and can be dragged from one to another. */
export function letCardsMove(root, onDrop) {
  let dragged;
  root.addEventListener('dragstart', event => {
    dragged = event.target;
    event.dataTransfer.setData('text/plain', dragged.dataset.drag);
  });
  for (const bin of root.querySelectorAll('[data-bin]')) {
    bin.addEventListener('dragover', event => event.preventDefault());
    bin.addEventListener('drop', event => {
      event.preventDefault();
      if (!dragged) return;
      bin.append(dragged);
      dragged = undefined;
      onDrop?.();
    });
  }
}

// The payment frame hands its token to the page around it, and that page shows or sends it.
const saved = document.querySelector('[data-card-token]');
if (saved) parent.postMessage({ cardToken: saved.dataset.cardToken }, saved.dataset.for);
