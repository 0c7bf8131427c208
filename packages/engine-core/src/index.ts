// The agent engine as a browser page loads it. What needs Node is exported by host.ts only.
export * from './contracts/browserService.ts';
export * from './contracts/explorer.ts';
export * from './contracts/guards.ts';
export * from './contracts/loop.ts';
export * from './contracts/metering.ts';
export * from './contracts/mobileService.ts';
export * from './contracts/runtime.ts';
export * from './contracts/services.ts';
export * from './contracts/sink.ts';
export * from './emitter.ts';
export * from './featureFlags.ts';
export * from './llm/modelClient.ts';
export * from './runtime/baseRuntime.ts';
export * from './tools/defineTool.ts';
