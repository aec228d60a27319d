import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Only files of these packages are bundled, no code, so they aren't among a bundle's modules. */
const FONTS = ['node_modules/pretendard', 'node_modules/@fontsource/gowun-batang']

/**
 * The licences of the fonts, of the packages that are shipped as dependencies, and of the packages of these
 * bundled modules.
 */
export function licenses(moduleIds: string[]): string {
  const packages = moduleIds.flatMap(
    id => /^[^\0]*node_modules[\\/](@[^\\/]+[\\/])?[^\\/]+/.exec(id)?.[0] ?? [],
  )
  const notices = new Set([...FONTS, ...shippedPackages(), ...new Set(packages)].map(notice))
  return [...notices].sort().join(`\n${'-'.repeat(80)}\n\n`)
}

/** The app's `dependencies`, and theirs. */
function shippedPackages(): string[] {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8'))
  return Object.keys(packages).filter(folder => folder && !packages[folder].dev && existsSync(folder))
}

function notice(folder: string): string {
  const { name, version, license, author } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const texts = ['.', 'dist']
    .filter(inside => inside === '.' || readdirSync(folder).includes(inside))
    .flatMap(inside => readdirSync(join(folder, inside)).map(file => join(folder, inside, file)))
    .filter(file => /[\\/](licen[cs]e|notice)[^\\/]*$/i.test(file))
    .map(file => readFileSync(file, 'utf8').trim())
  if (texts.length === 0) texts.push(`By ${author?.name ?? author}. The package ships no licence text.`)
  return `${[`${name} ${version} (${license})`, ...texts].join('\n\n')}\n`
}
