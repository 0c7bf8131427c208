// What the host process adds to the engine: everything here may need Node.
export * from './browser/basePlaywrightService.ts';
export * from './index.ts';
