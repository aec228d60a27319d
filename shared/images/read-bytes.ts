// Unsigned fields of a file. Each throws a RangeError when the field runs past the end of the data.

export const u16be = (bytes: Uint8Array, at: number): number => view(bytes).getUint16(at)

export const u16le = (bytes: Uint8Array, at: number): number => view(bytes).getUint16(at, true)

export const u24le = (bytes: Uint8Array, at: number): number =>
  u16le(bytes, at) + view(bytes).getUint8(at + 2) * 0x10000

export const u32be = (bytes: Uint8Array, at: number): number => view(bytes).getUint32(at)

/** Whether the bytes at `at` are the character codes of `text`; false past the end. */
export const ascii = (bytes: Uint8Array, at: number, text: string): boolean =>
  [...text].every((character, index) => bytes[at + index] === character.charCodeAt(0))

const view = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
