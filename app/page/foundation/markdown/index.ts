export { MarkdownMessage } from './markdown-message';
