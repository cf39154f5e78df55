import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

export default defineConfig({
  root: 'src/renderer',
  publicDir: '../../resources',
  plugins: [react(), tailwindcss(), preloadFont()],
  build: {
    emptyOutDir: true,
    target: 'chrome120',
    // The page is read from the disk beside it: one large file is as quick as many small ones.
    chunkSizeWarningLimit: 10_000,
    // Two halves for the first picture, which the browser reads at the same time.
    rolldownOptions: {
      output: { codeSplitting: { groups: [{ name: 'react', test: /node_modules\/(react|react-dom|scheduler)\// }] } },
    },
  },
})

/** Else the browser asks for the font of the first picture only when it draws it, and draws with another one meanwhile. */
function preloadFont(): Plugin {
  return {
    name: 'preload-font',
    transformIndexHtml: {
      order: 'post',
      handler(_html, { bundle = {} }) {
        const font = Object.keys(bundle).find((file) => file.includes('inter-latin-opsz-normal'))
        if (font === undefined) return []
        const attrs = { rel: 'preload', as: 'font', type: 'font/woff2', crossorigin: true, href: `/${font}` }
        return [{ tag: 'link', attrs, injectTo: 'head' }]
      },
    },
  }
}
