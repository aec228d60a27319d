/** Whether a file of a vesk is a picture, and so has a card. */
export const imageResource = (resource: { kind: string; target: string }): boolean =>
  resource.kind === 'file' && /\.(png|jpe?g|webp|gif)$/i.test(resource.target)
