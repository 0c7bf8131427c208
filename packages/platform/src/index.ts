// Services and local data of the UI process. No component and no styles in here.
export * from './bridge/desktopApi.ts';
