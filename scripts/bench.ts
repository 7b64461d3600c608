import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Measure } from '../tests/bench/measure.ts'

// npm run bench [-- word]: every figure, or those of files and names that hold the word

const wanted = process.argv[2] ?? ''
const folder = join(import.meta.dirname, '..', 'tests', 'bench')
let missed = 0
for (const file of readdirSync(folder).filter(name => name.endsWith('.ts') && name !== 'measure.ts')) {
  const { measures }: { measures: Measure[] } = await import(join(folder, file))
  for (const { name, limit, run } of measures.filter(measure => `${file} ${measure.name}`.includes(wanted))) {
    const { ratio, detail } = await run()
    const good = ratio <= limit
    if (!good) missed += 1
    console.log(`${good ? 'ok    ' : 'MISSED'} ${ratio.toFixed(3)} (at most ${limit})  ${name}: ${detail}`)
  }
}
process.exit(missed ? 1 : 0)
