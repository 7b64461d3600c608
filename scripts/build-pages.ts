import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { bridge, outDir, pages } from '../vite.config.ts'

// a window that is open meanwhile sees the old pages or the new ones, never half of them
const quiet = { logLevel: 'warn', configFile: false } as const
await build({ ...pages, ...quiet })
await build({ ...bridge, ...quiet })

const dist = join(import.meta.dirname, '..', 'dist')
const [built, live, old] = [join(dist, outDir), join(dist, 'pages'), join(dist, `old-${process.pid}`)]
try {
  renameSync(live, old)
} catch {
  // the first build
}
renameSync(built, live)
rmSync(old, { recursive: true, force: true })
