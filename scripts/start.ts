// `npm start`: builds the page when its sources changed, then runs the host in this very process.
import { buildPageIfChanged } from './pageBuild.ts';

await buildPageIfChanged();
await import('../src/main/main.ts');
