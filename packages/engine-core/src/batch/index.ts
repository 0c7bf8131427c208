// Loaded with the first batch: no screen and no single run needs it.
export * from './assertionSeeds.ts';
export * from './frameSampler.ts';
export * from './runBatch.ts';
export * from './sampleFiles.ts';
