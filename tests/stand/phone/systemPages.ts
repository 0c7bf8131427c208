import { html } from '../site/html.ts';

/** A button by its place, and what stands in the field; neither when the user went away. */
export interface Choice {
  button?: number;
  text?: string;
}

const START = html`<!doctype html><meta name="viewport" content="width=device-width">
<style>
body { margin: 0; font: 16px sans-serif; background: #24405a; }
main { padding: 48px 16px; }
button { font: inherit; }
.home { display: grid; grid-template-columns: repeat(3, 1fr); gap: 16px; }
.icon { height: 96px; border: 0; border-radius: 20px; background: #f5efe2; }
.question { margin: 96px 24px; padding: 24px; border-radius: 20px; background: #fff; }
.question button, .question input { display: block; box-sizing: border-box; width: 100%; margin-top: 12px; padding: 12px; }
</style>
<script>
addEventListener('click', ({ target }) => {
  const { index } = target.dataset;
  if (index) standPhonePressed({ button: Number(index), text: document.querySelector('input')?.value });
});
</script>`;

export function homeScreen(apps: string[]): string {
  const icons = apps.map((name, index) => html`<button class="icon" data-index="${index}">${name}</button>`);
  return html`${START}<title>Home</title><main class="home">${icons}</main>`.text;
}

export const LOCK_SCREEN = html`${START}<title>Locked</title><main><h1>10:04</h1><p>Thursday</p></main>`.text;

/** With a field for the answer when there is something to begin with, be it empty. */
export function questionScreen(message: string, buttons: string[], initial?: string): string {
  return html`${START}<title>Question</title><main class="question">${message && html`<p>${message}</p>`}
${initial !== undefined && html`<input value="${initial}" aria-label="Answer">`}
${buttons.map((label, index) => html`<button data-index="${index}">${label}</button>`)}</main>`.text;
}

/** The browser draws the choices of a list outside of the page, where no picture shows them: the phone asks itself. */
export const PICKER = `addEventListener('mousedown', event => {
  const [list] = event.composedPath();
  const select = list.closest?.('select');
  if (!select || select.disabled || select.multiple || select.size > 1) return;
  event.preventDefault();
  select.focus();
  standPhonePick([...select.options].map(option => option.label)).then(index => {
    if (index === undefined || index === null || index === select.selectedIndex) return;
    select.selectedIndex = index;
    for (const type of ['input', 'change']) select.dispatchEvent(new Event(type, { bubbles: true }));
  });
}, true);`;
