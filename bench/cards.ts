// What a chat of cards costs to open, against one of as many texts.
import { median, type Report } from './figure.ts';
import { onStage } from './stage.ts';

const TURNS = 100;
const RUNS = 15;

/** What the page offers; its own types need the page's compiler settings. */
declare const cardsStage: { open(kind: 'cards' | 'texts', turnCount: number): void };

export async function measureCards(report: Report): Promise<void> {
  await onStage('src/ui/screens/chat/cards/cardsStage.fixture.tsx', async page => {
    await page.waitForFunction('window.cardsStage');
    const cards: number[] = [];
    const texts: number[] = [];
    for (let run = 0; run <= RUNS; run++) {
      const ofTexts = await page.evaluate(timeToOpen, { kind: 'texts', turnCount: TURNS } as const);
      const ofCards = await page.evaluate(timeToOpen, { kind: 'cards', turnCount: TURNS } as const);
      if (run === 0) continue; // compiles the page's code
      texts.push(ofTexts);
      cards.push(ofCards);
    }
    const value = median(cards);
    const against = median(texts);
    report({
      name: 'opening a chat of 100 findings and plan cards, against texts',
      value,
      unit: 'ms',
      against,
      ratio: value / against,
      goal: 2 * against,
    });
  });
}

/** Runs in the page, and ends when the next frame is drawn. */
async function timeToOpen({
  kind,
  turnCount,
}: {
  kind: 'cards' | 'texts';
  turnCount: number;
}): Promise<number> {
  const drawn = () => new Promise(resolve => requestAnimationFrame(() => setTimeout(resolve)));
  await drawn();
  const start = performance.now();
  cardsStage.open(kind, turnCount);
  await drawn();
  return performance.now() - start;
}
