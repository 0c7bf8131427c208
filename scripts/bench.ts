// `npm run bench [name]`: measures and prints one JSON line a figure. Nothing fails because a machine was slow.
import { existsSync } from 'node:fs';
import type { Figure } from '../bench/figure.ts';
import { buildPageIfChanged } from './pageBuild.ts';

const NAMES = ['host', 'browser', 'loop', 'grading', 'runner', 'verdicts', 'coordinator', 'phone', 'ui'];

const wanted = process.argv.slice(2);
const unknown = wanted.filter(name => !NAMES.includes(name));
if (unknown.length) {
  console.error(`There is no measurement called ${unknown.join(', ')}. There are: ${NAMES.join(', ')}.`);
  process.exit(1);
}

await buildPageIfChanged();
for (const name of wanted.length ? wanted : NAMES) {
  const file = new URL(`../bench/${name}.ts`, import.meta.url);
  if (!existsSync(file)) {
    console.error(`${name}: nothing to measure yet.`);
    continue;
  }
  const { measure } = await import(file.href);
  await measure((figure: Figure) => {
    console.log(JSON.stringify({ ...figure, name: `${name}: ${figure.name}` }, toThreeDigits));
  });
}

/** More digits would claim a precision that no such measurement has. */
function toThreeDigits(_: string, value: unknown): unknown {
  return typeof value === 'number' ? Number(value.toPrecision(3)) : value;
}
