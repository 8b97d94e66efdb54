import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

/**
 * Resolves against this file, not the folder vitest is started from.
 */
const here = (path: string) => fileURLToPath(new URL(path, import.meta.url))

const setupFiles = [here('./dev/block-dev-ports.ts')]

export default defineConfig({
  test: {
    silent: 'passed-only',
    projects: [
      {
        resolve: {
          alias: { electron: here('./dev/shell/electron.ts'), '@services': here('./dev/services') },
        },
        test: {
          name: 'host',
          environment: 'node',
          setupFiles,
          include: ['common/**/*.test.ts', 'host/**/*.test.ts', 'renderer/**/*.test.ts', 'dev/**/*.test.ts'],
        },
      },
      {
        resolve: {
          alias: {
            '@': here('./web/src'),
            '@common': here('./common'),
            '@bridge': here('./host/bridge'),
            '@services': here('./dev/services'),
          },
        },
        test: {
          name: 'web',
          environment: 'happy-dom',
          setupFiles: [...setupFiles, here('./dev/wait-for-elements.ts')],
          include: ['web/src/**/*.test.{ts,tsx}'],
          // Tests that open a fresh page load its modules themselves, which takes seconds on a busy machine
          testTimeout: 30_000,
        },
      },
    ],
  },
})
