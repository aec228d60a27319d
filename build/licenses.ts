import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Only their files are bundled, not their code, so no bundle names them among its modules. */
const FONTS = ['node_modules/pretendard', 'node_modules/@fontsource/gowun-batang']

/** The licences of the fonts and of every package that one of these bundled modules comes from. */
export function licenses(moduleIds: string[]): string {
  const packages = moduleIds.flatMap(
    id => /^[^\0]*node_modules[\\/](@[^\\/]+[\\/])?[^\\/]+/.exec(id)?.[0] ?? [],
  )
  const notices = new Set([...FONTS, ...new Set(packages)].map(notice))
  return [...notices].sort().join(`\n${'-'.repeat(80)}\n\n`)
}

function notice(folder: string): string {
  const { name, version, license } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const texts = ['.', 'dist']
    .filter(inside => inside === '.' || readdirSync(folder).includes(inside))
    .flatMap(inside => readdirSync(join(folder, inside)).map(file => join(folder, inside, file)))
    .filter(file => /[\\/](licen[cs]e|notice)[^\\/]*$/i.test(file))
    .map(file => readFileSync(file, 'utf8').trim())
  return `${[`${name} ${version} (${license})`, ...texts].join('\n\n')}\n`
}
