// What a phone lists is without stored secrets. Its pictures get boxes in the same places.
import { standInsIn } from '../browser/guards/typedSecrets.ts';
import type { Rectangle, ScreenElement, ScreenSize } from '../contracts/mobileService.ts';
import { areaOf, isWithin } from './phoneThings.ts';
import { drawOnCanvas } from './tapIndicator.ts';

export interface SecretsOnScreen {
  /** How the listing says what it leaves out. */
  standIns: string[];
  /** Where the secrets stand, as shares of the screen's sides. */
  boxes: Rectangle[];
}

export function findSecrets(elements: readonly ScreenElement[], screen: ScreenSize): SecretsOnScreen {
  const isShown = (element: ScreenElement) => !element.covered && areaOf(element) !== undefined;
  const secret = elements.filter(each => isShown(each) && standInsIn(JSON.stringify(each)).length > 0);
  const areas = secret.flatMap(element => areaOf(element) ?? []);
  // A card may repeat all the texts on it.
  const smallest = areas.filter(
    area => !areas.some(other => isWithin(other, area) && !isWithin(area, other)),
  );
  return {
    standIns: [...new Set(standInsIn(JSON.stringify(secret)))],
    boxes: smallest.map(area => scale(area, 1 / screen.width, 1 / screen.height)),
  };
}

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
