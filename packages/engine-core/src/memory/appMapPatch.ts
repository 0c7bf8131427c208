import type {
  AppMap,
  AppMapEntity,
  AppMapEntityState,
  AppMapPatch,
  AppMapSurface,
} from '@zorvanta/shared-types';

/** The map with the change in it. The old map stays as it was: readers may hold it from a cache. */
export function applyAppMapPatch(existing: AppMap | null | undefined, patch: AppMapPatch): AppMap {
  const removed = new Set(patch.remove);
  const keep = <Item extends { id: string }>(items: Item[] = []) =>
    items.filter(({ id }) => !removed.has(id));

  let entities = addItems(keep(existing?.entities), patch.add_entities, overlay);
  for (const { entityId, states } of patch.update_entity_states ?? []) {
    entities = changeEntity(entities, entityId, entity => ({
      ...entity,
      states: addStates(entity.states, states),
    }));
  }
  for (const { entityId, endpoints } of patch.set_service_endpoints ?? []) {
    entities = changeEntity(entities, entityId, entity => ({ ...entity, service_endpoints: endpoints }));
  }
  return {
    surfaces: addItems(keep(existing?.surfaces), patch.add_surfaces, mergeSurface),
    entities,
    flows: addItems(keep(existing?.flows), patch.add_flows, overlay),
  };
}

/** Who sees a page again seldom lists its entities again, so a known list outlives an empty one. */
export function mergeSurface(existing: AppMapSurface, patch: AppMapSurface): AppMapSurface {
  const entities = patch.entities?.length ? patch.entities : (existing.entities ?? []);
  return { ...existing, ...patch, entities };
}

const overlay = <Item>(stored: Item, added: Item): Item => ({ ...stored, ...added });

function addItems<Item extends { id: string }>(
  stored: readonly Item[],
  added: readonly Item[] = [],
  merge: (stored: Item, added: Item) => Item,
): Item[] {
  const items = [...stored];
  for (const item of added) {
    // Written by a model, which may have left the id out.
    if (!item.id) continue;
    const index = items.findIndex(({ id }) => id === item.id);
    if (index < 0) items.push(item);
    else items[index] = merge(items[index]!, item);
  }
  return items;
}

const changeEntity = (
  entities: readonly AppMapEntity[],
  entityId: string,
  change: (entity: AppMapEntity) => AppMapEntity,
): AppMapEntity[] => entities.map(entity => (entity.id === entityId ? change(entity) : entity));

/** What is known about a state stays: only its first mention was checked against the app. */
function addStates(known: readonly AppMapEntityState[] = [], added: readonly AppMapEntityState[]) {
  const states = [...known];
  for (const state of added) {
    if (!states.some(({ name }) => name === state.name)) states.push(state);
  }
  return states;
}
