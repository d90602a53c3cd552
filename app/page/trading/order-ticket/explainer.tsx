import { Info } from 'lucide-react';
import { useId, useState } from 'react';
import { BidiText } from '../../foundation/i18n';
import { IconButton } from '../../foundation/ui';

interface ExplainerProps {
  question: string;
  heading: string;
  paragraphs: string[];
}

/** Returns an info button and its explanation separately, since the text needs more room. */
export function useExplainer({ question, heading, paragraphs }: ExplainerProps) {
  const id = useId();
  const [isOpen, setIsOpen] = useState(false);
  return {
    button: (
      <IconButton
        size="small"
        label={question}
        aria-expanded={isOpen}
        aria-controls={isOpen ? id : undefined}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Info size={13} />
      </IconButton>
    ),
    words: isOpen && (
      <div id={id} className="rounded-sm bg-info/8 px-3 py-2 text-sm text-soft">
        <BidiText as="p" className="font-medium text-ink">
          {heading}
        </BidiText>
        {paragraphs.map((paragraph) => (
          <BidiText as="p" key={paragraph} className="mt-1">
            {paragraph}
          </BidiText>
        ))}
      </div>
    ),
  };
}
