export { buildProductBrainContext } from './build-context';
export { isProductQuestion } from './product-question';
