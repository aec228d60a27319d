import { defineConfig } from 'vitest/config'
import { posed } from './local/desktop/pose.ts'

// Gives tests the stand-in for the module "electron". It must stay the only copy: no alias, no transform.
const desktop = {
  execArgv: ['--import', new URL('./local/desktop/hook.ts', import.meta.url).href],
  server: { deps: { external: [/\/local\/desktop\/.*(?<!\.test)\.ts$/] } },
}

const asOnMac = {
  name: 'posed-platform',
  transform: (code: string, id: string) => (/\/main\/.*(?<!\.test)\.ts$/.test(id) ? posed(code) : undefined),
}

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [asOnMac],
        test: {
          ...desktop,
          name: 'unit',
          globalSetup: 'tests/support/clean.ts',
          include: ['{shared,main,window-api,renderer,local}/**/*.test.{ts,tsx}'],
          // The time-outs only catch tests that hang, so that a busy machine doesn't fail them.
          expect: { poll: { timeout: 60_000 } },
          testTimeout: 300_000,
          hookTimeout: 300_000,
        },
      },
      {
        // End-to-end tests of the real app: each starts its own processes, so few run at once.
        test: {
          name: 'stories',
          include: ['tests/**/*.test.ts'],
          globalSetup: 'tests/support/build.ts',
          expect: { poll: { timeout: 120_000 } },
          testTimeout: 1_800_000,
          hookTimeout: 1_800_000,
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
