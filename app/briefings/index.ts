export { RESEARCH_CACHE_DIR, sanitizeResearchSymbol } from './research-cache';
