/** On the file input that an upload is for. The host finds it by this, and the other tools do not load outside of a page. */
export const FILE_TARGET = 'data-zorvanta-file-target';
