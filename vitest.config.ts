import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'rooms',
          include: ['{shared,main,window-api,renderer,local}/**/*.test.{ts,tsx}'],
          testTimeout: 20_000,
        },
      },
      {
        // Stories told through the real app: each starts processes of its own, so few run at once.
        test: {
          name: 'stories',
          include: ['tests/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 4,
        },
      },
    ],
  },
})
