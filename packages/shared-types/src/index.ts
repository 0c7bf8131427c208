// Records, flags and rules that every process shares. Nothing in here reads or writes anything.
export * from './basics.ts';
export * from './flagRegistry.ts';
export type { FlagReadKind, FlagSurface } from './flagRows.ts';
export * from './notBuilt.ts';
export * from './records/apiKeys.ts';
export * from './records/appMap.ts';
export * from './records/attachments.ts';
export * from './records/chat.ts';
export * from './records/issues.ts';
export * from './records/journal.ts';
export * from './records/memory.ts';
export * from './records/plans.ts';
export * from './records/projects.ts';
export * from './records/runs.ts';
export * from './records/sessionConfig.ts';
export * from './records/trace.ts';
export * from './records/turnIntent.ts';
