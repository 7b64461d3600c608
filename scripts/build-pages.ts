import { cpSync, existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { bridge, outDir, pages } from '../vite.config.ts'

// a window that is open meanwhile sees the old pages or the new ones, never half of them
const quiet = { logLevel: 'warn', configFile: false } as const
await build({ ...pages, ...quiet })
await build({ ...bridge, ...quiet })

const dist = join(import.meta.dirname, '..', 'dist')
const [built, live, old] = [join(dist, outDir), join(dist, 'pages'), join(dist, `old-${process.pid}`)]
keepRecentAssets(join(live, 'assets'), join(built, 'assets'))
try {
  renameSync(live, old)
} catch {
  // the first build
}
renameSync(built, live)
rmSync(old, { recursive: true, force: true })

/** An open window still loads views of the pages it began with. */
function keepRecentAssets(from: string, to: string): void {
  const aDayAgo = Date.now() - 24 * 3_600_000
  for (const name of existsSync(from) ? readdirSync(from) : []) {
    if (existsSync(join(to, name)) || statSync(join(from, name)).mtimeMs < aDayAgo) continue
    cpSync(join(from, name), join(to, name), { preserveTimestamps: true })
  }
}
