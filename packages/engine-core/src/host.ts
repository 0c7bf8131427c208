// What the host process adds to the engine: everything here may need Node.
export * from './index.ts';
