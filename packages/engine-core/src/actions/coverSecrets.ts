// What a phone lists is without stored secrets. Its pictures get boxes in the same places.
import { standInsIn } from '../browser/guards/typedSecrets.ts';
import type { Rectangle, ScreenElement, ScreenSize } from '../contracts/mobileService.ts';
import { areaOf, isWithin, thingsOf } from './phoneThings.ts';
import { drawOnCanvas } from './tapIndicator.ts';

export interface SecretsOnScreen {
  /** How the listing says what it leaves out. */
  standIns: string[];
  /** Where the secrets stand, as shares of the screen's sides. */
  boxes: Rectangle[];
  /** For live pictures also where only dots stand for one: a tap on "Show password" is seen before the next look. */
  liveBoxes: Rectangle[];
}

/** What a field shows in place of a password. */
export const DOTS = /^[•*●]+$/;

export function findSecrets(elements: readonly ScreenElement[], screen: ScreenSize): SecretsOnScreen {
  const isShown = (element: ScreenElement) => !element.covered && areaOf(element) !== undefined;
  const secret = elements.filter(each => isShown(each) && standInsIn(JSON.stringify(each)).length > 0);
  const areas = secret.flatMap(element => areaOf(element) ?? []);
  // A card may repeat all the texts on it.
  const smallest = areas.filter(
    area => !areas.some(other => isWithin(other, area) && !isWithin(area, other)),
  );
  const boxes = smallest.map(area => shareOf(area, screen));
  const dotted = thingsOf(elements.filter(isShown)).filter(({ value }) => DOTS.test(value));
  return {
    standIns: [...new Set(standInsIn(JSON.stringify(secret)))],
    boxes,
    liveBoxes: [...boxes, ...dotted.map(({ area }) => shareOf(area, screen))],
  };
}

export const shareOf = (area: Rectangle, { width, height }: ScreenSize): Rectangle =>
  scale(area, 1 / width, 1 / height);

/** Empty when it cannot be drawn on. */
export async function drawBoxes(picture: string, boxes: readonly Rectangle[]): Promise<string> {
  if (boxes.length === 0 || picture === '') return picture;
  try {
    if (typeof OffscreenCanvas === 'undefined') {
      const { drawBoxesOnPixels } = await import('./picturePixels.ts');
      return drawBoxesOnPixels(picture, boxes);
    }
    return await drawOnCanvas(picture, context => {
      context.fillStyle = 'gray';
      for (const box of boxes) {
        const { x, y, width, height } = scale(box, context.canvas.width, context.canvas.height);
        context.fillRect(x, y, width, height);
      }
    });
  } catch (error) {
    console.error('[drawBoxes] failed:', error);
    return '';
  }
}

const scale = ({ x, y, width, height }: Rectangle, across: number, down: number): Rectangle => ({
  x: x * across,
  y: y * down,
  width: width * across,
  height: height * down,
});
