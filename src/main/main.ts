// Starts the application whose page is built already.
import { runApplication } from './application.ts';

await runApplication();
