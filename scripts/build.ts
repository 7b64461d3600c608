import { cpSync, existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { writeVocabulary } from '../local-services/speech/recogniser/vocabulary.ts'
import { bridge, mainProcess, outDir, pages } from '../vite.config.ts'

// Builds dist/pages, dist/main and the vocabulary for speech; with --pages only the first.

const dist = join(import.meta.dirname, '..', 'dist')
const quiet = { logLevel: 'warn', configFile: false } as const

await build({ ...pages, ...quiet })
await build({ ...bridge, ...quiet })
publish('pages', 'assets')
if (!process.argv.includes('--pages')) {
  await build({ ...mainProcess, ...quiet })
  await writeVocabulary()
  publish('main', '.')
}

/** An application that is running meanwhile sees the old files or the new ones, never half of them. */
function publish(name: string, chunks: string): void {
  const [built, live, old] = [join(dist, outDir), join(dist, name), join(dist, `old-${process.pid}`)]
  keepRecentChunks(join(live, chunks), join(built, chunks))
  try {
    renameSync(live, old)
  } catch {
    // the first build
  }
  renameSync(built, live)
  rmSync(old, { recursive: true, force: true })
}

/** A running application still loads views and services of the build it began with. */
function keepRecentChunks(from: string, to: string): void {
  const aDayAgo = Date.now() - 24 * 3_600_000
  for (const name of existsSync(from) ? readdirSync(from) : []) {
    if (existsSync(join(to, name)) || statSync(join(from, name)).mtimeMs < aDayAgo) continue
    cpSync(join(from, name), join(to, name), { preserveTimestamps: true })
  }
}
