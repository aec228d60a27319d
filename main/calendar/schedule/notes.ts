// Google's web calendar stores an event's notes as HTML.
const TAG = /<(\/?)(a|b|i|u|s|em|strong|span|font|br|p|div|ul|ol|li|html-blob)(?=[\s/>])([^<>]*)>/gi
const BLOCKS = ['p', 'div', 'ul', 'ol', 'li']
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

/** Notes as plain text, with the address of each link after its text unless the text is an address itself. */
export function plainNotes(description: string): string {
  let text = ''
  let from = 0
  let link = { address: '', start: 0 }
  for (const { 0: tag, 1: closing, 2: tagName = '', 3: attributes = '', index } of description.matchAll(
    TAG,
  )) {
    text += withoutEntities(description.slice(from, index))
    from = index + tag.length
    const name = tagName.toLowerCase()
    if (name === 'br') text += '\n'
    if (BLOCKS.includes(name) && text && !text.endsWith('\n')) text += '\n'
    if (name === 'li' && !closing) text += '- '
    if (name !== 'a') continue
    if (!closing) {
      const address = /\bhref\s*=\s*"([^"]*)"/i.exec(attributes)?.[1] ?? ''
      link = { address: withoutEntities(address), start: text.length }
    } else if (link.address && !/^\s*(https?:\/\/|$)/.test(text.slice(link.start)))
      text += ` (${link.address})`
  }
  text += withoutEntities(description.slice(from))
  return from === 0 ? text : text.trimEnd()
}

/** Typed notes as Google stores them. Only those that `plainNotes` would change need entities. */
export const storedNotes = (text: string): string =>
  plainNotes(text) === text
    ? text
    : text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

const withoutEntities = (text: string) =>
  text.replace(/&(?:#(\d{1,6})|#x([\da-f]{1,5})|([a-z]{2,6}));/gi, (entity, decimal, hex, name) => {
    if (name) return ENTITIES[name.toLowerCase()] ?? entity
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16)
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : entity
  })
