import { createStore } from 'jotai';

/** The page's one store. Services read and write atoms through it, screens through the store provider over it. */
export const appStore = createStore();
