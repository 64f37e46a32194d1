import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

/** Built apart: together with the application it would load, and start, what the two share. */
export default defineConfig({
  root: import.meta.dirname,
  base: './',
  plugins: [react()],
  build: {
    target: 'chrome120',
    outDir: '../../../dist/client/ui/lab',
    emptyOutDir: true,
    chunkSizeWarningLimit: 1500, // the font of the printed form
    rolldownOptions: { input: `${import.meta.dirname}/ui-lab.html` },
  },
});
