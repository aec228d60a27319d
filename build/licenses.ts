import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Only their files are bundled, not their code, so no bundle names them among its modules. */
const FONTS = ['node_modules/pretendard', 'node_modules/@fontsource/gowun-batang']

/** The licences of the fonts, of the packages that are shipped whole, and of those that these bundled modules come from. */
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
