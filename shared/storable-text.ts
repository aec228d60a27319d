/** The text with U+FFFD for U+0000 and for half a surrogate pair: the server refuses an upload that holds either. */
export const storableText = (text: string): string => text.toWellFormed().replaceAll('\0', '\ufffd')
