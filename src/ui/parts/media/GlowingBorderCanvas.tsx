import { useEffect, useRef } from 'react';
import styles from './GlowingBorderCanvas.module.css';
import { GlowingBorder, type GlowingElement } from './glowingBorder.ts';

/** Room for the glow beyond each side of the element, in pixels. */
const MARGIN = 60;

export interface GlowingBorderCanvasProps extends Omit<GlowingElement, 'cornerRadius'> {
  cornerRadius?: number;
  /** Turning true starts one flash. */
  visible: boolean;
}

/** Lies over the element that it stands in, at the element's size, and lets everything through. */
export function GlowingBorderCanvas({ width, height, cornerRadius = 16, visible }: GlowingBorderCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const border = useRef<GlowingBorder>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the next effect keeps the size up to date.
  useEffect(() => {
    const created = new GlowingBorder(canvas.current as HTMLCanvasElement, { width, height, cornerRadius });
    border.current = created;
    return () => created.dispose();
  }, []);
  useEffect(() => {
    if (border.current) border.current.element = { width, height, cornerRadius };
  }, [width, height, cornerRadius]);
  useEffect(() => {
    if (visible) border.current?.flash();
  }, [visible]);

  return (
    <canvas
      ref={canvas}
      aria-hidden
      className={styles.canvas}
      style={{ inset: -MARGIN, width: width + 2 * MARGIN, height: height + 2 * MARGIN }}
    />
  );
}
