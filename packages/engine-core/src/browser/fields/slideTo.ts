import { setTimeout as pause } from 'node:timers/promises';
import type { FieldState } from '../../inPage/fields/fieldState.ts';
import type { KeyGuard } from './keyGuard.ts';
import type { Typist } from './typist.ts';
import type { Written } from './write.ts';

/** Each with its opposite. Some sliders only know the arrows that point their own way. */
type Keys = readonly string[];
const ARROWS: Keys[] = [
  ['ArrowRight', 'ArrowLeft'],
  ['ArrowUp', 'ArrowDown'],
];
const LARGE_STEPS: Keys = ['PageUp', 'PageDown'];
const MANY = 30;
const MOST_PRESSES = 500;
/** Some pages draw the new value with the next frame. */
const DRAWING_MS = 30;
/** Of a step. Computers do not count in tenths. */
const ROUNDING = 0.01;

/** Moves a slider that the page has drawn itself, by the keys that such sliders have. */
export async function slideTo(
  typist: Typist,
  guard: KeyGuard,
  slider: FieldState,
  text: string,
): Promise<Written> {
  const wanted = Number(text.replace(/[\s%]+$/, '').trim() || Number.NaN);
  if (Number.isNaN(wanted))
    return { error: 'A slider takes a number, so nothing was changed.', after: slider };
  if (slider.value === '') return { error: NO_VALUE, after: slider };
  let after = slider;
  const left = () => wanted - Number(after.value);
  const press = async (key: string, times: number): Promise<number> => {
    const before = Number(after.value);
    for (let count = 0; count < Math.min(times, MOST_PRESSES); count += 1) await typist.press(key);
    await pause(DRAWING_MS);
    after = (await guard.report()).field ?? after;
    return Number(after.value) - before;
  };
  const approach = async (keys: Keys): Promise<boolean> => {
    const [key, opposite] = left() > 0 ? keys : keys.toReversed();
    // Nothing else tells how far one press leads. Where people read from right to left, it may be the wrong way.
    const step = await press(key!, 1);
    if (step === 0) return false;
    if (keys !== LARGE_STEPS && Math.abs(left() / step) > MANY) await approach(LARGE_STEPS);
    const steps = left() / step;
    await press(steps > 0 ? key! : opposite!, Math.floor(Math.abs(steps) + ROUNDING));
    return true;
  };
  for (const arrows of ARROWS) if (left() === 0 || (await approach(arrows))) break;
  const isThere = Math.abs(left()) < ROUNDING;
  return isThere ? { after } : { after, mismatch: true, error: explain(after.value, wanted) };
}

const explain = (value: string, wanted: number): string =>
  `The slider stands at ${value}: its keys do not lead to ${wanted}. That may be beyond its limits or between two of its steps. If it does not follow keys at all, drag its handle with drag_and_drop.`;

const NO_VALUE =
  'This slider does not tell its value. Click it, move it by key_combination with an arrow key, and look at the picture.';
