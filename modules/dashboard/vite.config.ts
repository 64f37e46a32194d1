import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

export default defineConfig({
  root: import.meta.dirname,
  base: './',
  plugins: [react()],
  build: { target: 'chrome120', outDir: '../../dist/modules/dashboard', emptyOutDir: true, sourcemap: false },
});
