/*
 * Shows one screenshot of a list in a dialog and moves through the list in a circle, by buttons or
 * arrow keys. The place the user asked for is kept as state, and the index in view is derived from
 * it on each render, so the list may grow or shrink meanwhile. That index picks the screenshot,
 * tells the owner through `onShow` what to load, and gives the number of new arrivals on the Next
 * button. Going on from the last one returns to the first and lights the border for a while.
 */
import { Dialog } from '@base-ui/react/dialog';
import { useIsNarrowScreen } from '@zorvanta/platform';
import { Check, ChevronLeft, ChevronRight, Copy, ExternalLink, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, IconButton } from '../../kit/Button.tsx';
import { classNames } from '../../kit/classNames.ts';
import { DialogFrame } from '../../kit/DialogFrame.tsx';
import { Spinner } from '../../kit/Spinner.tsx';
import { useBriefly } from '../../kit/useBriefly.ts';
import { enlargedWidth } from './enlargedWidth.ts';
import { GlowingBorderCanvas } from './GlowingBorderCanvas.tsx';
import { copyImage, openImageInTab } from './imageActions.ts';
import styles from './ScreenshotGallery.module.css';

/**
 * As long as a whole flash in glowingBorder.ts: 0.3 + 1.5 + 0.8 seconds. The two have to change
 * together.
 */
const GLOW_MS = 2600;

export interface GalleryScreenshot {
  /** Absent while the picture loads, null when there is none any more. */
  objectUrl?: string | null;
  actionName: string;
  intent?: string;
  stepText?: string;
  planStepIndex?: number;
}

export interface ScreenshotGalleryProps {
  screenshots: readonly GalleryScreenshot[];
  /**
   * Read at the first render only; a later change does not move the gallery.
   */
  initialIndex?: number;
  title?: string;
  /** Tells which one is in view, to load it and its neighbours. */
  onShow?: (index: number) => void;
  onClose: () => void;
}

/** Screenshots one at a time over the whole window. */
export function ScreenshotGallery(props: ScreenshotGalleryProps) {
  const { screenshots, initialIndex = 0, title, onShow, onClose } = props;
  const count = screenshots.length;
  const [wanted, setWanted] = useState(initialIndex);
  // `wanted` itself is not corrected: at 2 in a list cut to one, 0 is shown, and 2 again once the
  // list has three. An empty list gives -1, hence no screenshot.
  const index = Math.min(wanted, count - 1);
  const arrivals = useArrivals(count, index);
  const [isGlowing, setIsGlowing] = useBriefly<true>(GLOW_MS);
  const viewer = useRef<HTMLDivElement>(null);
  const screenshot = screenshots[index];

  // biome-ignore lint/correctness/useExhaustiveDependencies: the page may hand over a new function at any time.
  useEffect(() => {
    if (index >= 0) onShow?.(index);
  }, [index]);
  // Stands after the hooks, which React needs in the same order at each render, also when the list
  // is empty.
  if (!screenshot) return null;

  const goNext = () => {
    if (index === count - 1) setIsGlowing(true);
    setWanted((index + 1) % count);
  };
  // Adding `count` keeps the remainder from being negative: from 0 of 3 it leads to 2.
  const goBack = () => setWanted((index - 1 + count) % count);
  const onKeyDown = (event: KeyboardEvent) => {
    const go = KEYS[event.key];
    if (!go || count < 2) return;
    event.preventDefault();
    if (go === 'next') goNext();
    else goBack();
  };

  // The keys discard state that belongs to one picture: a new address resets the outcome of
  // copying, and a new index resets the enlarged width. The glow is mounted only after a step by
  // the user, when the ref to the viewer is already set.
  return (
    <DialogFrame ref={viewer} className={styles.viewer} onClose={onClose} onKeyDown={onKeyDown}>
      <header className={styles.header}>
        <Dialog.Title className={styles.title}>{title ?? titleOf(screenshot)}</Dialog.Title>
        {screenshot.objectUrl && <ImageButtons key={screenshot.objectUrl} url={screenshot.objectUrl} />}
        <IconButton label="Close" onClick={onClose}>
          <X size={18} />
        </IconButton>
      </header>
      <Picture key={index} url={screenshot.objectUrl} alt={title ?? titleOf(screenshot)} />
      {count > 1 && (
        <footer className={styles.footer}>
          <Button variant="ghost" icon={<ChevronLeft size={16} />} onClick={goBack}>
            Previous
          </Button>
          <span className={styles.position} aria-live="polite">
            {index + 1} / {count}
          </span>
          <Button variant="ghost" className={classNames(arrivals > 0 && styles.pulsing)} onClick={goNext}>
            Next
            {arrivals > 0 && <span className={styles.arrivals}>+{arrivals}</span>}
            <ChevronRight size={16} />
          </Button>
        </footer>
      )}
      {isGlowing && <ViewerGlow viewer={viewer.current} />}
    </DialogFrame>
  );
}

const KEYS: Partial<Record<string, 'next' | 'previous'>> = {
  ArrowRight: 'next',
  ArrowDown: 'next',
  ArrowLeft: 'previous',
  ArrowUp: 'previous',
};

/**
 * The first text that is not empty wins. With only the action `click_at` and step 2 it gives "Step
 * 2: Click At"; step 0 is named too, since only undefined counts as no step.
 */
function titleOf({ intent, stepText, actionName, planStepIndex }: GalleryScreenshot): string {
  const words =
    intent || stepText || actionName.replaceAll('_', ' ').replace(/\b\w/g, first => first.toUpperCase());
  return planStepIndex === undefined ? words : `Step ${planStepIndex}: ${words}`;
}

/** How many screenshots wait after the one in view, once the list has grown under the reader's eyes. */
function useArrivals(count: number, index: number): number {
  const [known, setKnown] = useState(count);
  const [hasGrown, setHasGrown] = useState(false);
  const isAtEnd = index === count - 1;
  // Setting state while rendering makes React render again at once, before the old number can be
  // seen. The comparison with `known` ends the repetition.
  if (count !== known) {
    setKnown(count);
    if (count > known) setHasGrown(true);
  }
  // Reaching the end counts as having seen them, so going back afterwards shows no number. From 0
  // in a list grown from two to three the numbers are 2, 1 and then none.
  if (hasGrown && isAtEnd) setHasGrown(false);
  return hasGrown ? count - 1 - index : 0;
}

function Picture({ url, alt }: { url?: string | null; alt: string }) {
  const [width, setWidth] = useState<number>();
  if (!url) {
    return (
      <div className={styles.loading}>
        {url === null ? (
          'This screenshot is no longer stored.'
        ) : (
          <Spinner size={24} label="Loading the screenshot" />
        )}
      </div>
    );
  }
  // The natural size is known only once the image has loaded, so it first appears at the
  // stylesheet's size. The inline limits are lifted because they could hold back the enlarged
  // width.
  return (
    <img
      src={url}
      alt={alt}
      className={styles.image}
      style={width ? { width, maxWidth: 'none', maxHeight: 'none' } : undefined}
      onLoad={({ currentTarget }) => setWidth(enlargedWidth(currentTarget, window))}
    />
  );
}

/** Follows the viewer's size, which changes when the next picture has loaded. */
function ViewerGlow({ viewer }: { viewer: HTMLElement | null }) {
  // Empty until the observer first reports, which it does soon after `observe`; the canvas is
  // mounted only with a measured size.
  const [size, setSize] = useState<{ width: number; height: number }>();
  useEffect(() => {
    if (!viewer) return;
    const observer = new ResizeObserver(() =>
      setSize({ width: viewer.offsetWidth, height: viewer.offsetHeight }),
    );
    observer.observe(viewer);
    return () => observer.disconnect();
  }, [viewer]);
  return size && <GlowingBorderCanvas {...size} visible />;
}

function ImageButtons({ url }: { url: string }) {
  const isNarrow = useIsNarrowScreen();
  const [outcome, setOutcome] = useBriefly<'Copied!' | 'Error'>();
  const copy = () =>
    copyImage(url).then(
      () => setOutcome('Copied!'),
      error => {
        console.error('Failed to copy image:', error);
        setOutcome('Error');
      },
    );
  return (
    <>
      <span role="status" className={styles.outcome}>
        {outcome}
      </span>
      <IconButton label="Copy image" onClick={copy}>
        {outcome === 'Copied!' ? <Check size={16} /> : <Copy size={16} />}
      </IconButton>
      {isNarrow && (
        <IconButton label="Open in new tab" onClick={() => openImageInTab(url)}>
          <ExternalLink size={16} />
        </IconButton>
      )}
    </>
  );
}
