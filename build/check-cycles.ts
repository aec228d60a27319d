// Fails when folders of renderer/ import each other, directly or by way of others. Tests may import anything.
import { globSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'

/** For each folder: the folders that it imports, each with one file that does. */
const imports = new Map<string, Map<string, string>>()

for (const found of globSync('renderer/*/**/*.{ts,tsx}')) {
  const file = found.replaceAll('\\', '/')
  if (/\.test\.tsx?$/.test(file)) continue
  const from = file.split('/')[1]!
  const targets = imports.get(from) ?? new Map<string, string>()
  imports.set(from, targets)
  for (const [, specifier] of readFileSync(file, 'utf8').matchAll(/(?:from |import[ (])'([.#][^']+)'/g)) {
    const path = specifier!.startsWith('#') ? specifier!.slice(1) : posix.join(file, '..', specifier!)
    const [top, to] = path.split('/')
    if (top === 'renderer' && to && to !== from) targets.set(to, file)
  }
}

const finished = new Set<string>()

function visit(folder: string, trail: string[]): void {
  if (trail.includes(folder)) report([...trail.slice(trail.indexOf(folder)), folder])
  else if (!finished.has(folder)) {
    for (const next of imports.get(folder)?.keys() ?? []) visit(next, [...trail, folder])
    finished.add(folder)
  }
}

function report(cycle: string[]): void {
  console.error(
    `Folders of renderer/ import each other: ${cycle.join(' → ')}. Move what they share below them.`,
  )
  for (const [index, to] of cycle.slice(1).entries()) {
    console.error(`  ${imports.get(cycle[index]!)!.get(to)} imports ${to}/`)
  }
  process.exitCode = 1
}

for (const folder of imports.keys()) visit(folder, [])
