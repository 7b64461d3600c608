import { availableParallelism } from 'node:os'
import react from '@vitejs/plugin-react'
import { defineConfig, type UserConfig } from 'vite'

/** Below dist; what is finished is moved to dist/pages or dist/main. */
export const outDir = `building-${process.pid}`

/** The pages of every window: one bundle, with each seldom seen view in a chunk of its own. */
export const pages: UserConfig = {
  root: 'renderer',
  plugins: [react()],
  build: {
    outDir: `../dist/${outDir}`,
    emptyOutDir: true,
    target: 'chrome120',
    reportCompressedSize: false,
    // for the stacks in the error log; no page loads them
    sourcemap: 'hidden',
    // read from this computer's disk, not over a network
    chunkSizeWarningLimit: 2000,
  },
}

/** The script that runs before them and publishes `pellwyn`; a plain script, so that it can't be overtaken. */
export const bridge: UserConfig = {
  root: 'renderer',
  publicDir: false,
  build: {
    outDir: `../dist/${outDir}`,
    emptyOutDir: false,
    target: 'chrome120',
    reportCompressedSize: false,
    sourcemap: 'hidden',
    rolldownOptions: {
      input: 'renderer/bridge/preload.ts',
      output: { format: 'iife', entryFileNames: 'bridge.js' },
    },
  },
}

/**
 * The main process. Node.js reads a few bundles in a third of the time that their hundreds of source files take.
 * Each `import()` makes a chunk, packages stay where they are, and names and comments are kept for stack traces.
 */
export const mainProcess: UserConfig = {
  publicDir: false,
  plugins: [
    {
      name: 'paths-from-root',
      transform(code, file) {
        if (/import\.meta\.(dirname|filename)/.test(code) && !file.endsWith('main/basics/build.ts'))
          this.error('A bundled file is not where its source is: start paths from `root` in basics/build.ts.')
      },
    },
  ],
  build: {
    ssr: 'main/index.ts',
    outDir: `dist/${outDir}`,
    emptyOutDir: true,
    target: 'node24',
    minify: false,
    // all in one folder, as deep as main/basics/build.ts, which finds the root from where it runs
    rolldownOptions: { output: { chunkFileNames: '[name]-[hash].js' } },
  },
}

/** Several tests start the whole application: a busy machine makes them slow, not wrong. */
const test = {
  root: '.',
  environment: 'node',
  setupFiles: 'tests/support/patience.ts',
  // tests and the programs they start read days and texts as here, wherever they run
  env: { TZ: 'UTC', LC_ALL: 'C.UTF-8', LANGUAGE: '' },
  // an application under test is several processes by itself
  maxWorkers: Math.max(1, Math.min(4, Math.floor(availableParallelism() / 2))),
  // what a failed test printed helps; of the others it hides the failures
  silent: 'passed-only',
  // real windows, sound and clocks are under test, and a build machine may stumble once
  retry: process.env.CI ? 1 : 0,
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 40_000 } },
}

export default defineConfig({ ...pages, test } as UserConfig)
