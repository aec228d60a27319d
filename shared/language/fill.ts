export type Params = Readonly<Record<string, string | number>>

/**
 * Puts the values in the place of a text's placeholders. One without a value stays. Of "을(를)" behind a value, the
 * particle stays that fits its last sound.
 */
export const fill = (template: string, params: Params = {}): string =>
  template.replace(/\{(\w+)\}(?:(’?)을\(를\))?/g, (placeholder, name, quote?: string) => {
    if (!Object.hasOwn(params, name)) return placeholder
    const value = String(params[name])
    return quote === undefined ? value : value + quote + objectParticle(value)
  })

function objectParticle(value: string): string {
  const last = value.trimEnd().at(-1) ?? ''
  // The syllables come in rows of 28, which begin with the one that ends in a vowel.
  if (/[가-힣]/.test(last)) return (last.charCodeAt(0) - 0xac00) % 28 > 0 ? '을' : '를'
  if (/\d/.test(last)) return '013678'.includes(last) ? '을' : '를'
  return '을(를)'
}
