/** Held by the window that follows a batch on the engine. Two of them would tell the user everything twice. */
export const BATCH_LOCK = 'zorvanta:engine-batch';
