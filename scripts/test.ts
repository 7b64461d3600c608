import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

// npm test [-- path]: types, style, then every test or those of the given paths

const root = join(import.meta.dirname, '..')
const report = join(root, 'node_modules', '.cache', 'tests.json')
const paths = process.argv.slice(2)

function check(title: string, program: string, args: string[]): boolean {
  console.log(`\n${title}`)
  const { status } = spawnSync(process.execPath, [join(root, 'node_modules', program), ...args], {
    cwd: root,
    stdio: 'inherit',
  })
  return status === 0
}

const results = [
  check('Types', 'typescript/bin/tsc', ['-b']),
  check('Style', '@biomejs/biome/bin/biome', ['check', '--error-on-warnings']),
  check('Tests', 'vitest/vitest.mjs', [
    'run',
    '--reporter=default',
    '--reporter=json',
    `--outputFile=${report}`,
    ...paths,
  ]),
]
const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8'))
console.log(`\n${numPassedTests} passed, ${numFailedTests} failed`)
process.exit(results.every(Boolean) ? 0 : 1)
