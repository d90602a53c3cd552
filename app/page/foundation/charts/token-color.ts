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

/** A colour of `styles.css` for a chart, which can't read the page's styles by itself. */
export function tokenColor(token: Token, opacity = 1): string {
  const color = getComputedStyle(document.documentElement)
    .getPropertyValue(`--color-${token}`)
    .trim()
    // The built styles write #ff5577 as #f57, which takes no two digits of opacity.
    .replace(/^#(.)(.)(.)$/, '#$1$1$2$2$3$3');
  const alpha = Math.round(opacity * 255)
    .toString(16)
    .padStart(2, '0');
  return color + (opacity < 1 ? alpha : '');
}
