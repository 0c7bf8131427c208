// An agent that hangs may wake up long after it was stopped. By then its project may be deleted, and nobody would ever
// find what it still stores.
import { Patience } from '@zorvanta/engine-core';

const patiences = new Map<string, Patience>();

/** The same stores, until the agents of the project are cut off from them. */
export function storesOfProject<Stores extends object>(projectId: string, stores: Stores): Stores {
  const patience = patiences.get(projectId) ?? new Patience();
  patiences.set(projectId, patience);
  return patience.limit(stores);
}

/** For all agents that the project has had so far. */
export function cutOffAgents(projectId: string): void {
  patiences.get(projectId)?.lose();
  patiences.delete(projectId);
}
