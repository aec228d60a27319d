export type Params = Readonly<Record<string, string | number>>

/**
 * Replaces a text's placeholders with values. A placeholder without a value stays. "를" after a quoted value
 * becomes "을" if that fits the value's last sound.
 */
export const fill = (template: string, params: Params = {}): string =>
  template.replace(/\{(\w+)\}(’를)?/g, (placeholder, name, particle?: string) => {
    if (!Object.hasOwn(params, name)) return placeholder
    const value = String(params[name])
    return particle && endsInConsonant(value) ? `${value}’을` : value + (particle ?? '')
  })

function endsInConsonant(value: string): boolean {
  const last = value.trimEnd().at(-1) ?? ''
  // Unicode lists the syllables in groups of 28, of which only the first ends in a vowel.
  if (/[가-힣]/.test(last)) return (last.charCodeAt(0) - 0xac00) % 28 > 0
  return /[013678]/.test(last)
}
