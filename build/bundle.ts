// The bundles of the app: its windows, the main process, its database threads, and the bridge to the windows.
import react from '@vitejs/plugin-react'
import { build } from 'vite'

const common = { configFile: false as const, logLevel: 'warn' as const }

/** One file for Node; what package.json lists under dependencies stays outside it. */
const node = (entry: string, outDir: string, format: 'es' | 'cjs', fileName: string) =>
  build({
    ...common,
    build: {
      ssr: entry,
      outDir,
      emptyOutDir: true,
      minify: false,
      rollupOptions: { external: ['electron'], output: { format, entryFileNames: fileName } },
    },
  })

await Promise.all([
  build({
    ...common,
    root: 'renderer',
    base: './',
    plugins: [react()],
    // The content policy takes pictures from data addresses, but no fonts.
    build: { outDir: '../dist/renderer', emptyOutDir: true, assetsInlineLimit: 0 },
  }),
  node('main/main.ts', 'dist/main', 'es', 'main.js'),
  node('main/sync/sync-worker.ts', 'dist/sync', 'es', 'sync-worker.js'),
  node('window-api/preload.ts', 'dist/preload', 'cjs', 'preload.cjs'),
])
