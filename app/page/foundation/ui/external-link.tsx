import type { ReactNode } from 'react';
import { classNames } from './class-names';

interface ExternalLinkProps {
  href: string | null;
  title?: string;
  className?: string;
  children: ReactNode;
}

/**
 * Opens a web page outside the app. Anything but an http or https URL stays plain text: URLs come
 * from feeds and agents, and another scheme could run code or open a program.
 */
export function ExternalLink({ href, className, ...rest }: ExternalLinkProps) {
  if (!href || !/^https?:\/\//i.test(href)) return <span {...rest} className={className} />;
  return (
    <a
      {...rest}
      href={href}
      target="_blank"
      rel="noreferrer"
      className={classNames('hover:underline', className)}
    />
  );
}
