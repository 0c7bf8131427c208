// A budget planner that lives at one address, with a clock that never stands still. "Export" does nothing.
export const BUDGET_APP = `<!doctype html><html lang="en"><title>Budget</title>
<style>section{display:none}section.open{display:block}dialog{margin:auto}</style>
<header><h1>Budget</h1><time id="clock"></time>
<nav><button data-view="entries">Entries</button><button data-view="accounts">Accounts</button><button data-view="settings">Settings</button></nav></header>
<main>
<section id="entries" class="open"><h2>Entries</h2>
  <button id="add">Add entry</button><button>Export</button>
  <label>Search <input id="search"></label>
  <label>Sort by <select id="sort"><option>Date</option><option>Amount</option></select></label>
  <p id="total"></p><ul id="list"></ul></section>
<section id="accounts"><h2>Accounts</h2><label>Account name <input id="account"></label><button id="addAccount">Add account</button><ul id="accountList"></ul></section>
<section id="settings"><h2>Settings</h2>
  <label><input type="checkbox" class="setting" name="dark"> Dark mode</label>
  <label><input type="checkbox" class="setting" name="mail"> Weekly mail</label>
  <label><input type="checkbox" class="setting" name="round"> Round amounts</label>
  <button id="help">Show help</button><p id="helpText" hidden>Amounts are kept in your own currency.</p></section>
</main>
<dialog id="form"><form method="dialog"><h2>New entry</h2>
  <label>Payee <input id="payee"></label><label>Amount <input id="amount"></label>
  <p role="alert" id="error"></p><button id="save" type="button">Save</button><button id="cancel">Cancel</button></form></dialog>
<script>
const $ = id => document.getElementById(id);
const entries = [], accounts = [];
setInterval(() => { $('clock').textContent = new Date().toISOString().slice(11, 19); }, 1000);
const send = (method, path, body) => fetch('/api/' + path, { method, body: JSON.stringify(body) });
for (const button of document.querySelectorAll('[data-view]')) button.onclick = () => {
  for (const section of document.querySelectorAll('section')) section.classList.toggle('open', section.id === button.dataset.view);
};
function draw() {
  const shown = entries.filter(entry => entry.payee.toLowerCase().includes($('search').value.toLowerCase()));
  if ($('sort').value === 'Amount') shown.sort((a, b) => a.amount - b.amount);
  $('total').textContent = entries.length + ' entries, ' + entries.reduce((sum, entry) => sum + entry.amount, 0).toFixed(2) + ' €';
  $('list').replaceChildren(...shown.map(entry => {
    const row = document.createElement('li'), remove = document.createElement('button');
    remove.textContent = 'Delete ' + entry.payee;
    remove.onclick = () => { entries.splice(entries.indexOf(entry), 1); send('DELETE', 'entries/' + entry.id); draw(); };
    row.append(entry.payee + ' ' + entry.amount.toFixed(2) + ' € ', remove);
    return row;
  }));
}
let ids = 0;
$('add').onclick = () => { $('payee').value = $('amount').value = $('error').textContent = ''; $('form').showModal(); };
$('save').onclick = () => {
  const payee = $('payee').value.trim(), amount = Number($('amount').value);
  $('error').textContent = !payee ? 'Enter a payee' : !(amount > 0) ? 'Enter an amount above zero' : '';
  if ($('error').textContent) return;
  entries.push({ id: ++ids, payee, amount });
  send('POST', 'entries', { payee, amount });
  $('form').close(); draw();
};
$('search').oninput = $('sort').onchange = draw;
$('addAccount').onclick = () => {
  accounts.push($('account').value);
  send('POST', 'accounts', accounts);
  $('accountList').replaceChildren(...accounts.map(name => Object.assign(document.createElement('li'), { textContent: name })));
};
for (const box of document.querySelectorAll('.setting')) box.onchange = () => send('PUT', 'settings/' + box.name, box.checked);
$('help').onclick = () => { $('helpText').hidden = !$('helpText').hidden; $('help').textContent = $('helpText').hidden ? 'Show help' : 'Hide help'; };
draw();
</script>`;
