/*
 * Collects from the import paths of the source files which part of a base folder needs which
 * other, then strips the parts that lie neither on a circle nor between two. What is left holds a
 * ring, so the test expects an empty object.
 */
import { globSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { expect, test } from 'vitest'

const root = join(import.meta.dirname, '..')

/** The folders that a folder needs; those on no way back to themselves are left out. */
function rings(base: string): Record<string, string[]> {
  const needs = new Map<string, Set<string>>()
  // With the base main, main/shell/services.ts belongs to shell. A file right in the base is a
  // part of its own, and a path outside the base gives '..'.
  const partOf = (file: string) => relative(base, file).split(sep)[0]!
  for (const file of globSync(`${base}/**/*.{ts,tsx}`, { cwd: root })) {
    if (file.includes('.test.')) continue
    const part = partOf(file)
    const others = needs.get(part) ?? new Set()
    needs.set(part, others)
    for (const [, target] of readFileSync(join(root, file), 'utf8').matchAll(
      /(?:from |import |import\()'(\.[^']+)'/g,
    )) {
      const other = partOf(join(dirname(file), target!))
      if (other !== part && other !== '..') others.add(other)
    }
  }
  const isNeeded = (part: string) => [...needs.values()].some(others => others.has(part))
  // Removing one part can free another that needed it, so the passes repeat until one removes
  // nothing.
  for (let size = 0; size !== needs.size; ) {
    size = needs.size
    for (const [part, others] of needs) {
      for (const other of others) if (!needs.has(other)) others.delete(other)
      if (others.size === 0 || !isNeeded(part)) needs.delete(part)
    }
  }
  return Object.fromEntries([...needs].map(([part, others]) => [part, [...others]]))
}

test.each(['main', 'main/memory', 'renderer', 'common', 'platform'])(
  'the folders of %s need one another in one direction only',
  base => expect(rings(base)).toEqual({}),
)
