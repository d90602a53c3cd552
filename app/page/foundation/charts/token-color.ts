export type Token =
  | 'page'
  | 'card'
  | 'float'
  | 'track'
  | 'ink'
  | 'soft'
  | 'muted'
  | 'dim'
  | 'accent'
  | 'gain'
  | 'loss'
  | 'warn'
  | 'info'
  | 'violet';

/** A colour of `styles.css` for a chart, which can't read the page's styles by itself. */
export function tokenColor(token: Token, opacity = 1): string {
  const color = getComputedStyle(document.documentElement).getPropertyValue(`--color-${token}`);
  const alpha = Math.round(opacity * 255)
    .toString(16)
    .padStart(2, '0');
  return color.trim() + (opacity < 1 ? alpha : '');
}
