import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  root: 'src/renderer',
  publicDir: '../../resources',
  plugins: [react(), tailwindcss()],
  // The page is read from the disk beside it: one large file is as quick as many small ones.
  build: { emptyOutDir: true, target: 'chrome120', chunkSizeWarningLimit: 10_000 },
})
