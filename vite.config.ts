import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/** For pages that want all of their files at once: see `shell/newBuild.ts`. */
const listOfFiles: Plugin = {
  name: 'list-of-files',
  generateBundle(_, bundle) {
    const names = Object.keys(bundle).filter(name => /\.(?:js|css)$/.test(name));
    this.emitFile({ type: 'asset', fileName: 'files.json', source: JSON.stringify(names) });
  },
};

/** The page of the application window; the shell serves it from `dist/ui`. */
export default defineConfig({
  root: 'src/ui',
  base: './',
  // What a build for ordinary browsers sets: see `packages/platform/src/bridge/pageSettings.ts`.
  envPrefix: 'ZORVANTA_PAGE_',
  plugins: [react(), listOfFiles],
  build: {
    outDir: '../../dist/ui',
    emptyOutDir: true,
    target: 'chrome130',
    // In kilobytes. The agents are one file, which is read from the disk when the first chat opens.
    chunkSizeWarningLimit: 1500,
    rolldownOptions: {
      output: {
        // Two files with all that the first page needs, which Chromium compiles side by side. By itself the bundler makes a
        // file of each piece that a later page shares, and the window would wait for twenty answers of the host. By the
        // name "index" an open page finds out that there is a newer build: see `shell/newBuild.ts`.
        codeSplitting: {
          groups: [
            { name: 'index', test: /src\/ui\/index\.html$/ },
            {
              name: 'react',
              test: /node_modules[\\/](?:react|react-dom|react-router|scheduler)[\\/]/,
              priority: 1,
            },
          ],
        },
      },
    },
  },
});
