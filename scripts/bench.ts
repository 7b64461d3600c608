import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Measure } from '../tests/bench/measure.ts'

// npm run bench [-- word]: every figure, or those of files and names that hold the word

const [wanted = '', onlyFile] = process.argv.slice(2)
const folder = join(import.meta.dirname, '..', 'tests', 'bench')
process.exit((onlyFile ? await measure(onlyFile) : measureAll()) ? 0 : 1)

/** A process for each file: the heap that one leaves behind would lengthen the pauses of the next. */
function measureAll(): boolean {
  const files = readdirSync(folder).filter(name => name.endsWith('.ts') && name !== 'measure.ts')
  return (files.includes(wanted) ? [wanted] : files)
    .map(file => spawnSync(process.execPath, [import.meta.filename, wanted, file], { stdio: 'inherit' }))
    .every(({ status }) => status === 0)
}

async function measure(file: string): Promise<boolean> {
  const { measures }: { measures: Measure[] } = await import(join(folder, file))
  let allGood = true
  for (const { name, limit, run } of measures.filter(each => `${file} ${each.name}`.includes(wanted))) {
    const { ratio, detail } = await run()
    const good = ratio <= limit
    allGood &&= good
    console.log(`${good ? 'ok    ' : 'MISSED'} ${ratio.toFixed(3)} (at most ${limit})  ${name}: ${detail}`)
  }
  return allGood
}
