// Fails when folders of renderer/ or of main/ import each other, directly or through others, type imports
// included. Tests may import anything.
import { globSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'

/** For each folder: the folders that it imports, each with one file that does. */
type Imports = Map<string, Map<string, string>>

/** A topic's channels.ts counts as part of app/, which alone imports it. */
const folderOf = (path: string): string | undefined => {
  const [top, folder, file] = path.split('/')
  return top === 'main' && path.endsWith('/channels.ts') && file ? 'app' : folder
}

function importsWithin(top: string): Imports {
  const imports: Imports = new Map()
  for (const found of globSync(`${top}/*/**/*.{ts,tsx}`)) {
    const file = found.replaceAll('\\', '/')
    if (/(\.test\.tsx?|\/testing\.ts)$/.test(file)) continue
    const from = folderOf(file)!
    const targets = imports.get(from) ?? new Map<string, string>()
    imports.set(from, targets)
    for (const [, specifier] of readFileSync(file, 'utf8').matchAll(/(?:from |import[ (])'([.#][^']+)'/g)) {
      const path = specifier!.startsWith('#') ? specifier!.slice(1) : posix.join(file, '..', specifier!)
      const to = folderOf(path)
      if (path.startsWith(`${top}/`) && to && to !== from) targets.set(to, `${file} (${path})`)
    }
  }
  return imports
}

function check(top: string): void {
  const imports = importsWithin(top)
  const finished = new Set<string>()

  const visit = (folder: string, trail: string[]): void => {
    if (trail.includes(folder)) report([...trail.slice(trail.indexOf(folder)), folder])
    else if (!finished.has(folder)) {
      for (const next of imports.get(folder)?.keys() ?? []) visit(next, [...trail, folder])
      finished.add(folder)
    }
  }

  const report = (cycle: string[]): void => {
    console.error(
      `Folders of ${top}/ import each other: ${cycle.join(' → ')}. Move what they share below them.`,
    )
    for (const [index, to] of cycle.slice(1).entries()) {
      console.error(`  ${imports.get(cycle[index]!)!.get(to)} imports ${to}/`)
    }
    process.exitCode = 1
  }

  for (const folder of imports.keys()) visit(folder, [])
}

check('renderer')
check('main')
