import react from '@vitejs/plugin-react'
import { chromium, type Page } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { findChromium } from '#local/desktop/chromium.ts'
import type { EditorPage } from './pages/editor.tsx'

declare global {
  interface Window {
    editorPage: EditorPage
  }
}

/** Opens a real browser with only the body editor in its page. */
export async function openEditorPage(): Promise<{ page: Page; close: () => Promise<void> }> {
  const [browser, script] = await Promise.all([
    chromium.launch({ executablePath: findChromium(), chromiumSandbox: process.getuid?.() !== 0 }),
    bundle('tests/support/pages/editor.tsx'),
  ])
  const page = await browser.newPage({ locale: 'ko-KR' })
  await page.setContent('<!doctype html><html lang="ko"><body></body></html>')
  await page.addScriptTag({ content: script })
  return { page, close: () => browser.close() }
}

/** Bundles a renderer file and its imports into one script. */
export async function bundle(input: string): Promise<string> {
  const result = (await build({
    configFile: false,
    logLevel: 'warn',
    plugins: [react()],
    build: {
      write: false,
      minify: false,
      rollupOptions: { input, output: { format: 'iife' } },
    },
  })) as Rolldown.RolldownOutput
  return result.output[0].code
}
