// What the project's map learns: from the model, from scope cards and from focused tests.
import type { AppMap, AppMapDelta, AppMapPatch, AppMapSurface, ChatSession } from '@zorvanta/shared-types';
import type { ScopeCheckpointData } from '../../contracts/checkpoints.ts';
import { killSwitchDisabled } from '../../ground/featureFlags.ts';
import { applyAppMapPatch } from '../../memory/appMapPatch.ts';
import { changeAppMap } from '../../memory/changeAppMap.ts';
import { partitionSurfacesByGrounding } from '../../scope/scopeGrounding.ts';
import type { LeadAgent } from '../lead.ts';
import { toStableSurfaceId } from './stableIds.ts';

/** The one way by which the Coordinator adds to the map. Does nothing without a project or a store. */
export async function patchAppMap(
  runtime: LeadAgent,
  { id, projectId }: ChatSession,
  patchFor: (map: AppMap) => AppMapPatch,
): Promise<AppMapDelta> {
  const { appMapRepo } = runtime.baseDeps;
  const delta: AppMapDelta = { surfacesAdded: 0, entitiesAdded: 0, flowsAdded: 0, statesUpdated: 0 };
  if (!projectId || !appMapRepo) return delta;
  const { appMapDelta } = runtime.turn;
  await changeAppMap(appMapRepo, projectId, before => {
    const patch = patchFor(before);
    const map = applyAppMapPatch(before, patch);
    delta.surfacesAdded = countAdded(before.surfaces, map.surfaces);
    delta.entitiesAdded = countAdded(before.entities, map.entities);
    delta.flowsAdded = countAdded(before.flows, map.flows);
    delta.statesUpdated = patch.update_entity_states?.length ?? 0;
    return markSeen(map, id);
  });
  appMapDelta.surfacesAdded += delta.surfacesAdded;
  appMapDelta.entitiesAdded += delta.entitiesAdded;
  appMapDelta.flowsAdded += delta.flowsAdded;
  appMapDelta.statesUpdated += delta.statesUpdated;
  runtime.log('info', 'QAModel', 'AppMap updated', delta);
  return delta;
}

function countAdded(before: readonly { id: string }[], after: readonly { id: string }[]): number {
  const known = new Set(before.map(({ id }) => id));
  return after.filter(({ id }) => !known.has(id)).length;
}

/** Items keep the session that first brought them. */
function markSeen({ surfaces, entities, flows }: AppMap, sessionId: string): AppMap {
  const mark = <Item extends { lastSeenInSession?: string }>(items: Item[]): Item[] =>
    items.map(item => ({ ...item, lastSeenInSession: item.lastSeenInSession ?? sessionId }));
  return { surfaces: mark(surfaces), entities: mark(entities), flows: mark(flows) };
}

// ---- Without a call of the model

/** The areas of a scope card become pages of the map, except those with made-up addresses. */
export async function persistScopeCheckpointToAppMap(
  runtime: LeadAgent,
  session: ChatSession,
  { areas = [] }: Pick<ScopeCheckpointData, 'areas'>,
): Promise<void> {
  const { initialUrl } = session.config;
  const surfaces = areas.flatMap(({ name, url, requires_auth }) =>
    name?.trim() ? [toSurface(name, url?.trim() || initialUrl, requires_auth === true)] : [],
  );
  const { grounded, ungrounded } = killSwitchDisabled('SCOPE_SPAWN_GROUNDING')
    ? { grounded: surfaces, ungrounded: [] }
    : partitionSurfacesByGrounding({
        surfaces,
        observedUrls: runtime.chat.observedUrls,
        seedUrls: initialUrl ? [initialUrl] : [],
        baseUrl: initialUrl,
      });
  if (ungrounded.length > 0) {
    runtime.log('warn', 'QAModel', 'app_map_ungrounded_surfaces_skipped', {
      skipped: ungrounded.map(({ name, url }) => ({ name, url })),
      kept: grounded.length,
    });
  }
  if (grounded.length === 0) return;
  // Whoever had only the cart and the login tested has no map of the whole app.
  const isPartial = areas.every(({ origin }) => origin === 'user_scope');
  await patchAppMap(runtime, session, ({ surfaces: known }) => ({
    add_surfaces: grounded.map(surface =>
      isPartial && !known.some(({ id }) => id === surface.id)
        ? { ...surface, description: surface.name }
        : surface,
    ),
  }));
}

const MAX_DESCRIPTION_CHARS = 400;

export interface TestedPage {
  name: string;
  /** What is known of it for certain, if anything. */
  description: string;
  /** Its agent had to sign in first. */
  isBehindLogin: boolean;
}

/** A test of one area shows no scope. It knows less of a page than whoever has looked around in the whole app. */
export async function persistFocusedTaskToAppMap(
  runtime: LeadAgent,
  session: ChatSession,
  { name, description, isBehindLogin }: TestedPage,
): Promise<void> {
  if (!name.trim()) return;
  const surface = toSurface(name, session.config.initialUrl, isBehindLogin);
  const text = description.trim().slice(0, MAX_DESCRIPTION_CHARS) || surface.name;
  await patchAppMap(runtime, session, ({ surfaces }) => {
    const known = surfaces.find(({ id }) => id === surface.id);
    const auth_required = isBehindLogin || known?.auth_required === true;
    const isMapped = known !== undefined && !known.description;
    const described = isMapped ? known : { ...surface, ...known, description: text };
    return { add_surfaces: [{ ...described, auth_required }] };
  });
}

const toSurface = (name: string, url: string | undefined, auth_required: boolean): AppMapSurface => {
  const address = url?.trim() || undefined;
  return {
    id: toStableSurfaceId(name.trim(), address),
    name: name.trim(),
    ...(address && { url: address }),
    kind: 'page',
    auth_required,
    entities: [],
  };
};
