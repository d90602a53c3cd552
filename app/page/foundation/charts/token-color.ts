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
  | 'violet'
  | 'caution'
  | 'closed';

/** Resolves a colour token of `styles.css` for a chart, which can't read CSS variables. */
export function tokenColor(token: Token, opacity = 1): string {
  const color = getComputedStyle(document.documentElement)
    .getPropertyValue(`--color-${token}`)
    .trim()
    // The build minifies #ff5577 to #f57, to which two alpha digits can't be appended.
    .replace(/^#(.)(.)(.)$/, '#$1$1$2$2$3$3');
  const alpha = Math.round(opacity * 255)
    .toString(16)
    .padStart(2, '0');
  return color + (opacity < 1 ? alpha : '');
}
