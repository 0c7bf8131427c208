import { Component, type PropsWithChildren, type RefObject } from 'react';

interface ReadingPlaceProps {
  container: RefObject<HTMLElement | null>;
  /** Turns above the view are drawn when this changes, and are seldom as high as they were thought to be. */
  firstDrawn: number;
}

interface Place {
  turn: HTMLElement;
  top: number;
  scrollTop: number;
}

/**
 * Holds on to what is read while turns above it are drawn. The browser does so too, but not every time, and then the
 * text jumps away from under the reader's eyes. Only a class hears of a change before it reaches the page.
 */
export class ReadingPlace extends Component<PropsWithChildren<ReadingPlaceProps>> {
  override getSnapshotBeforeUpdate({ firstDrawn }: ReadingPlaceProps): Place | null {
    const container = this.props.container.current;
    if (!container || firstDrawn === this.props.firstDrawn) return null;
    const view = container.getBoundingClientRect();
    for (const turn of container.querySelectorAll<HTMLElement>('[data-turn]')) {
      const { top, bottom } = turn.getBoundingClientRect();
      if (bottom > view.top && top < view.bottom) return { turn, top, scrollTop: container.scrollTop };
    }
    return null;
  }

  override componentDidUpdate(_: unknown, __: unknown, place: Place | null): void {
    const container = this.props.container.current;
    if (!container || !place?.turn.isConnected) return;
    const moved = place.turn.getBoundingClientRect().top - place.top;
    const hasBrowserHeldOn = container.scrollTop !== place.scrollTop;
    if (moved && !hasBrowserHeldOn) container.scrollBy({ top: moved, behavior: 'instant' });
  }

  override render() {
    return this.props.children;
  }
}
