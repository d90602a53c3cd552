export { answerApiErrors } from './api-errors';
export { guardApi } from './api-guard';
export { admitOrigins, createOriginCheck, DEVELOPMENT_PAGE_PORT } from './cross-origin';
export { addLocalCloud, openPageBuild } from './page-build';
