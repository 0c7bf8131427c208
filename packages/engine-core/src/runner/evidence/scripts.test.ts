/*
 * Holds mayChangePage to two tables of scripts, one that must come out as reading and one that
 * must come out as changing the page, and then hands the function to the shared hostile-text
 * check.
 */
import { expect, test } from 'vitest';
import { testHostileTexts } from '../../reading/hostileText.fixture.ts';
import { mayChangePage } from './scripts.ts';

// An equals sign inside a string or a regular expression is blanked before assignments are sought,
// and "out.title =" passes because out was declared as a plain "{".
test.each([
  'document.title',
  `document.querySelector('[data-total="1"]').textContent.trim().replace(/=/g, '')`,
  'const rows = [...document.querySelectorAll("tr")]; return rows.map(row => row.innerText)',
  'let n = 0; for (const img of document.images) { if (img.naturalWidth === 0) n++ } return n',
  'const out = {}; out.title = document.title; out["count"] = 3; return out',
  'const el = document.body; return getComputedStyle(el).color == "red"',
  'await new Promise(done => setTimeout(done, 500)); return location.href',
  'document.scrollingElement.scrollTop += 500',
  'const answer = await fetch("/api/cart"); return answer.json()',
])('%s only reads', code => {
  expect(mayChangePage(code)).toBe(false);
});

// A declared name is no excuse by itself: el holds an element, not a literal, so writing
// el.textContent counts, as does "n = 4" without a declaration.
test.each([
  "total.textContent = '€57.00'",
  "const el = document.querySelector('#total'); el.textContent = '€57.00'",
  "document.querySelector('#total')['inner' + 'HTML'] = 1",
  'n = 4',
  'window.count++',
  "document.querySelector('button').click()",
  "document.querySelector('button')['cl' + 'ick']()",
  "setTimeout('total.textContent = 1', 9)",
  'fetch("/api/total", { method: "PUT", body: "57" })',
  "Reflect.set(total, 'textContent', '57')",
  "document.body.append('Paid')",
])('%s changes the page', code => {
  expect(mayChangePage(code)).toBe(true);
});

testHostileTexts({ mayChangePage });
