// Once before all end-to-end tests, because several files building the page at once would disturb each other.
export { buildPageIfChanged as setup } from '../../scripts/pageBuild.ts';
