import { ArrowRight } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Button } from '../../../foundation/ui';

/** A button that ends in an arrow in the reading direction. */
export function ForwardButton({ children, ...rest }: ComponentProps<typeof Button>) {
  return (
    <Button {...rest}>
      {children}
      <ArrowRight size={14} aria-hidden className="ms-1.5 inline align-[-2px] rtl:rotate-180" />
    </Button>
  );
}
