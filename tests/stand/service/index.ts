// A web service that knows exactly what the application may ask of it. Tests that run in a page have no server: they import
// `service.ts` and let it answer `fetch` itself.
export { type RunningService, startStandService } from './server.ts';
export { json, StandService, silence, webPage } from './service.ts';
