import react from '@vitejs/plugin-react'
import { defineConfig, type UserConfig } from 'vite'

/** Below dist; the finished pages are moved to dist/pages. */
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
    rolldownOptions: {
      input: 'renderer/bridge/preload.ts',
      output: { format: 'iife', entryFileNames: 'bridge.js' },
    },
  },
}

/** Several tests start the whole application: a busy machine makes them slow, not wrong. */
const test = {
  root: '.',
  environment: 'node',
  maxWorkers: 4,
  testTimeout: 60_000,
  hookTimeout: 60_000,
  expect: { poll: { timeout: 20_000 } },
}

export default defineConfig({ ...pages, test } as UserConfig)
