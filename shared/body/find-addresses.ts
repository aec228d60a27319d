import { LONGEST_ADDRESS, safeHref } from './link-address.ts'

/** An address in plain text; `href` is its complete form. */
export interface FoundAddress {
  readonly start: number
  readonly text: string
  readonly href: string
}

/** The addresses in plain text that become links by themselves. */
export function findAddresses(text: string): FoundAddress[] {
  return [...text.matchAll(ADDRESS)].flatMap(({ 0: found, index: start, groups }) => {
    if (found.length > LONGEST_ADDRESS) return []
    const { scheme, mail } = groups!
    const address = mail ? found : withoutEnding(found)
    const href = mail ? `mailto:${address}` : scheme ? address : `https://${address}`
    return safeHref(href) === null ? [] : { start, text: address, href }
  })
}

/** Hangul after the last part of a host is a particle, as in `naver.com을`. The parts before it may be in Hangul. */
const HOST = String.raw`(?:[\p{L}\p{N}_-]+\.)*(?:한국|(?:(?![가-힣])[\p{L}\p{N}-])+)`
const REST = String.raw`(?::\d+)?(?:[/?#][^\s<>"]*)?`
/** Without a scheme or “www.”, only these endings make a host: others are also files (`README.md`) or words (`it.So`). */
const ENDINGS =
  'com|net|org|edu|gov|info|biz|dev|shop|site|kr|jp|cn|tw|hk|sg|vn|uk|au|nz|ca|mx|de|fr|eu|es|nl|ch|se|dk|cz|ru'
const PLAIN_HOST = [
  String.raw`(?:[A-Za-z\d-]+\.)+(?:(?:${ENDINGS})(?![\w@-]|\.\w)|(?:io|me|so|ly|be|gl|gle|to|co|do)(?=/\w))`,
  // But `Safari.app` is a file.
  String.raw`(?:[a-z\d-]+\.)+app(?![\w@-]|\.\w)`,
].join('|')
/** The beginning of a numbered line, such as `2.site visit`, or of a program's id, such as `com.example.app`. */
const NO_HOST = String.raw`\d{1,2}\.|(?:com|org|net|io|kr\.co)\.[\w-]+\.`
const ADDRESS = new RegExp(
  [
    String.raw`(?<scheme>[Hh][Tt][Tt][Pp][Ss]?://)(?:[\w.%:~-]+@)?${HOST}${REST}`,
    String.raw`(?<mail>(?<![\w.+%-])[\w.+%-]+@(?:[A-Za-z\d-]+\.)+[A-Za-z]{2,}(?![\w-]))`,
    String.raw`(?<![\w.@/-])[Ww]{3}\.${HOST}${REST}`,
    String.raw`(?<![\p{L}\p{N}_.@/-])(?!${NO_HOST})(?:${PLAIN_HOST})${REST}`,
  ].join('|'),
  'gu',
)

const PARTICLES =
  '을|를|이|가|은|는|의|에|도|만|로|으로|와|과|랑|이랑|이나|하고|에서|에게|한테|부터|까지|처럼|보다|라고|이라고|라는|이라는|이다|입니다|이에요|예요|인데|이고'
/** A particle is the only Hangul in its part of the path: `/a를`, but not `/K리그` or `/서울`. */
const PARTICLE = new RegExp(`([/?#&=][^/?#&=가-힣]*)(?<!=)(?:${PARTICLES})(?:은|는|도|만|의)?$`)

/** Removes what follows an address: punctuation, a bracket that was opened before it, a Korean particle. */
function withoutEnding(address: string): string {
  let trimmed = address.replace(/[.,;:!?'”’。」]+$/, '').replace(PARTICLE, '$1')
  const isUnopened = (open: string, close: string) =>
    trimmed.endsWith(close) && trimmed.split(close).length > trimmed.split(open).length
  if (isUnopened('(', ')') || isUnopened('[', ']')) trimmed = trimmed.slice(0, -1)
  return trimmed === address ? address : withoutEnding(trimmed)
}
