import {
  Children,
  cloneElement,
  isValidElement,
  type ElementType,
  type HTMLAttributes,
  type ReactNode,
} from 'react';
import { useI18n } from './i18n-provider';
import { isolateLatinRuns } from './isolate-latin-runs';

function isolateWithin(children: ReactNode): ReactNode {
  return Children.map(children, (child) => {
    if (typeof child === 'string' || typeof child === 'number') {
      return isolateLatinRuns(String(child));
    }
    if (!isValidElement<{ children?: ReactNode }>(child) || child.props.children == null) {
      return child;
    }
    return cloneElement(child, undefined, isolateWithin(child.props.children));
  });
}

interface BidiTextProps extends HTMLAttributes<HTMLElement> {
  as?: ElementType;
  /** For a text whose language may differ from the page's. */
  dir?: 'ltr' | 'rtl';
}

/** Running text in the language's direction, with tickers, names and figures left-to-right in it. */
export function BidiText({ as: Element = 'div', dir, style, children, ...rest }: BidiTextProps) {
  const page = useI18n();
  const textDir = dir ?? page.textDir;
  const isRightToLeft = textDir === 'rtl';

  return (
    <Element
      {...rest}
      dir={textDir}
      style={{
        direction: textDir,
        textAlign: isRightToLeft ? 'right' : 'left',
        unicodeBidi: 'isolate',
        ...style,
      }}
    >
      {isRightToLeft ? isolateWithin(children) : children}
    </Element>
  );
}
