import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** The page of the application window; the shell serves it from `dist/ui`. */
export default defineConfig({
  root: 'src/ui',
  base: './',
  plugins: [react()],
  build: { outDir: '../../dist/ui', emptyOutDir: true, target: 'chrome130' },
});
