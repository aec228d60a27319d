export type Params = Readonly<Record<string, string | number>>

/** Puts the values in the place of a text's placeholders. One without a value stays. */
export const fill = (template: string, params: Params = {}): string =>
  template.replace(/\{(\w+)\}/g, (placeholder, name) =>
    Object.hasOwn(params, name) ? String(params[name]) : placeholder,
  )
