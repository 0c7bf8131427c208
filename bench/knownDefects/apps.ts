export interface App {
  /** Exact versions: later ones have mended the defects. The first is the app, the others are what it needs. */
  packages: string[];
  /** What the user asks for. The address follows. */
  task: string;
}

/** Each has its list in `defects/`, and a page in `pages/` unless it brings its own server. */
export const APPS: Record<string, App> = {
  files: {
    packages: ['cloudcmd@5.13.0'],
    task: 'Test managing files and folders (opening, selecting, renaming, copying, downloading) in the file manager at',
  },
  json: {
    packages: ['jsoneditor@5.23.1'],
    task: 'Test editing the data in the editor and its different modes at',
  },
  calendar: {
    packages: ['fullcalendar@3.0.0', 'jquery@2.2.4', 'moment@2.15.2'],
    task: 'Test adding, moving and looking up events in the calendar and all of its views at',
  },
  sheet: {
    packages: ['handsontable@6.2.2'],
    task: 'Test working with rows, columns and cells in the order sheet, the menu of the right mouse button included, at',
  },
  drawing: {
    packages: ['svgedit@5.0.0'],
    task: 'Test working with shapes, texts and groups in the drawing editor, import and export included, at',
  },
};
