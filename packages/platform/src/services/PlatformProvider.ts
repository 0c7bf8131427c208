/*
 * Chooses desktop or web services by whether the desktop bridge is present, and hands the choice
 * down the React tree through a context. The result of createPlatform has the shape of
 * PlatformProvider's props, and components below the provider read the same pair back with
 * usePlatform.
 */
import { createContext, createElement, type ReactNode, useContext, useMemo } from 'react';
import { getDesktopApi } from '../bridge/desktopApi.ts';
import type { EntityRepositories } from '../records/index.ts';
import { createDesktopServices, DESKTOP_CAPABILITIES } from './desktopServices.ts';
import type { PlatformCapabilities, PlatformServices } from './platformServices.ts';
import { createWebServices, WEB_CAPABILITIES } from './webServices.ts';

export interface PlatformContextValue {
  service: PlatformServices;
  capabilities: PlatformCapabilities;
}

/** What this page can use: the host's services in the desktop window, the browser's own means elsewhere. */
export function createPlatform(data: EntityRepositories): PlatformContextValue {
  const api = getDesktopApi();
  return api
    ? { service: createDesktopServices(api, data), capabilities: DESKTOP_CAPABILITIES }
    : { service: createWebServices(data), capabilities: WEB_CAPABILITIES };
}

const PlatformContext = createContext<PlatformContextValue | null>(null);

/** Stands around all screens. */
export function PlatformProvider({
  service,
  capabilities,
  children,
}: PlatformContextValue & { children?: ReactNode }) {
  // A fresh object on each render would make everything that reads the context render again, even
  // with both parts unchanged.
  const value = useMemo(() => ({ service, capabilities }), [service, capabilities]);
  return createElement(PlatformContext, { value }, children);
}

export function usePlatform(): PlatformContextValue {
  const platform = useContext(PlatformContext);
  // Null is the context's default, so it means that no provider stands above the caller.
  if (!platform) throw new Error('usePlatform must be used within a PlatformProvider');
  return platform;
}
