import { bytesOf, pictureTypeOf } from '@zorvanta/shared-types';
import { useEffect, useRef, useState } from 'react';
import styles from './LiveView.module.css';

export interface LiveViewProps {
  /** The newest picture, a JPEG or PNG as base64. Without one the last stays. */
  frame: string | undefined;
  emptyMessage?: string;
}

/** Moving pictures in one place. A picture replaces the one before only when it can be drawn, so nothing flickers. */
export function LiveView({ frame, emptyMessage = 'Waiting for live view...' }: LiveViewProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [isEmpty, setIsEmpty] = useState(true);
  const [drawNewest] = useState(() =>
    newestFirst(async (picture: string) => {
      const decoder = new ImageDecoder({ data: bytesOf(picture), type: pictureTypeOf(picture) });
      try {
        const { image } = await decoder.decode();
        if (canvas.current) draw(canvas.current, image);
        image.close();
        setIsEmpty(false);
      } finally {
        decoder.close();
      }
    }),
  );

  useEffect(() => {
    if (frame) drawNewest(frame);
  }, [frame, drawNewest]);

  return (
    <div className={styles.view}>
      <canvas ref={canvas} className={styles.picture} hidden={isEmpty} />
      {isEmpty && <p className={styles.empty}>{emptyMessage}</p>}
    </div>
  );
}

function draw(canvas: HTMLCanvasElement, image: VideoFrame): void {
  const { displayWidth: width, displayHeight: height } = image;
  // A new size clears the canvas, even when it is the same.
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  canvas.getContext('2d')?.drawImage(image, 0, 0);
}

/** Whatever comes while one is at work waits, and gives way to what comes after it. */
function newestFirst<Value>(work: (value: Value) => Promise<void>): (value: Value) => void {
  let waiting: Value | undefined;
  let isWorking = false;
  return async value => {
    waiting = value;
    if (isWorking) return;
    isWorking = true;
    while (waiting !== undefined) {
      const next = waiting;
      waiting = undefined;
      await work(next).catch(() => {}); // A damaged picture leaves the last one.
    }
    isWorking = false;
  };
}
