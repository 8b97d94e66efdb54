import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: { alias: { '@services': fileURLToPath(new URL('../dev/services', import.meta.url)) } },
  test: {
    include: ['e2e/**/*.test.ts'],
    globalSetup: ['e2e/harness/build.ts'],
    // Each test starts the whole program; side by side they would fight for its ports
    fileParallelism: false,
    testTimeout: 120_000,
    hookTimeout: 60_000,
  },
})
