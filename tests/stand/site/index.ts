// The web site under test: a small shop, with obstacles, defects and judged tasks for the product's agents.
export { KEYRING_PERSON } from './outside.ts';
export { type RunningSite, type SiteOptions, startSite } from './server.ts';
export { DEFECTS, DEMO_ACCOUNT, type Defect, type Mail } from './state.ts';
