import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: { alias: { '@services': fileURLToPath(new URL('../dev/services', import.meta.url)) } },
  test: {
    include: ['e2e/**/*.test.ts'],
    globalSetup: ['e2e/harness/build.ts'],
    setupFiles: ['e2e/harness/setup.ts'],
    // Each worker runs a host and a Chromium, which keep about two cores busy
    maxWorkers: Math.max(1, Math.floor(availableParallelism() / 2)),
    // Generous, for a busy machine: only a failing test waits this long
    testTimeout: 240_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
  },
})
