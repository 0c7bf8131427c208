export * from './plans.ts';
export * from './tester.ts';
