import { useEffect, useState } from 'react';
import { useLocation } from 'react-router';

const HASH_SCROLL_DELAY_MS = 80;

const categoryForHash = (hash: string) => (hash === '#news' ? 'ai' : 'trading');

/** The element id of a category's section. The news setup cards link to `/settings#news`. */
export const sectionId = (category: string): string =>
  category === 'ai' ? 'news' : `settings-${category}`;

/** The category highlighted in the side list. Selecting one scrolls its section to the top. */
export function useActiveCategory(loading: boolean) {
  const { hash } = useLocation();
  const [activeCategory, setActiveCategory] = useState<string>(categoryForHash(hash));

  function goToCategory(category: string): void {
    setActiveCategory(category);
    document.getElementById(sectionId(category))?.scrollIntoView({ behavior: 'smooth' });
  }

  useEffect(() => {
    if (loading || hash !== '#news') return;
    const timer = setTimeout(() => goToCategory(categoryForHash(hash)), HASH_SCROLL_DELAY_MS);
    return () => clearTimeout(timer);
  }, [hash, loading]);

  return { activeCategory, goToCategory };
}
