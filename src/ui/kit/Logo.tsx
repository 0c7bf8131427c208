import type { CSSProperties } from 'react';
import badge from './logo/badge.svg?inline';
// A file of its own: the page can load it ahead, while a picture within the script holds up whatever is drawn with it.
import full from './logo/full.svg?no-inline';
import simple from './logo/simple.svg?inline';

export type LogoVariant = 'full' | 'simple' | 'badge';

const LOGO_SOURCES: Record<LogoVariant, { image: string; height: number }> = {
  full: { image: full, height: 32 },
  simple: { image: simple, height: 20 },
  badge: { image: badge, height: 24 },
};

export interface LogoProps {
  variant?: LogoVariant;
  className?: string;
  style?: CSSProperties;
}

export function Logo({ variant = 'full', className, style }: LogoProps) {
  const { image, height } = LOGO_SOURCES[variant];
  return (
    <img
      src={image}
      alt="Zorvanta"
      loading="eager"
      decoding="async"
      draggable={false}
      className={className}
      style={{ height, ...style }}
    />
  );
}
