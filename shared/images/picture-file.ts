/** Whether a vesk's resource is a picture file, which has a card on the board. */
export const imageResource = (resource: { kind: string; target: string }): boolean =>
  resource.kind === 'file' && /\.(png|jpe?g|webp|gif)$/i.test(resource.target)
