export * from './coded-text';
export { safetyTexts } from './safety-texts';
export { codedTexts } from './texts';
