// Assistants write their answers while people read them, word by word, and long lists come row by row.

/** What comes in parts at once is only drawn. */
const LEAST_SPREAD_MS = 150;
/** Between two words. */
const LONGEST_PAUSE_MS = 600;

interface Growth {
  text: string;
  /** News that came before the input as well do not answer it. */
  isNews: boolean;
  since: number;
  last: number;
}

/** The places in which texts have gone on since an input. */
export class GrowingTexts {
  private readonly growths = new Map<Node, Growth>();

  note(place: Node, time: number, isNews: boolean): void {
    const around = place instanceof Text ? place.parentNode : place;
    // Many frameworks hang whatever they open on the body.
    if (!around || around === document.body) return;
    const text = around.textContent ?? '';
    const before = this.growths.get(around);
    if (text === before?.text) return;
    const goesOn = before !== undefined && before.text !== '' && text.startsWith(before.text);
    this.growths.set(around, {
      text,
      isNews: before?.isNews ?? isNews,
      since: goesOn ? before.since : time,
      last: time,
    });
  }

  isWriting(time: number): boolean {
    return [...this.growths.values()].some(
      ({ isNews, since, last }) =>
        !isNews && last - since >= LEAST_SPREAD_MS && time - last < LONGEST_PAUSE_MS,
    );
  }
}
