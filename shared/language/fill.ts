export type Params = Readonly<Record<string, string | number>>

/**
 * Replaces a text's placeholders with values. A placeholder without a value stays. "을(를)" after a value
 * becomes the particle that fits the value's last sound.
 */
export const fill = (template: string, params: Params = {}): string =>
  template.replace(/\{(\w+)\}(?:(’?)을\(를\))?/g, (placeholder, name, quote?: string) => {
    if (!Object.hasOwn(params, name)) return placeholder
    const value = String(params[name])
    return quote === undefined ? value : value + quote + objectParticle(value)
  })

function objectParticle(value: string): string {
  const last = value.trimEnd().at(-1) ?? ''
  // Unicode lists the syllables in groups of 28, of which only the first ends in a vowel.
  if (/[가-힣]/.test(last)) return (last.charCodeAt(0) - 0xac00) % 28 > 0 ? '을' : '를'
  if (/\d/.test(last)) return '013678'.includes(last) ? '을' : '를'
  return '을(를)'
}
