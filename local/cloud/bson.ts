/** A JSON value as BSON, which the sync client prefers to text. */
export const bson = (value: object): Buffer => writer.encode(value)

class Writer {
  #buffer = Buffer.allocUnsafe(64 * 1024)
  #end = 0

  encode(value: object): Buffer {
    this.#end = 0
    this.#document(value)
    return Buffer.from(this.#buffer.subarray(0, this.#end))
  }

  #document(value: object) {
    const start = this.#leaveRoomForLength()
    // BSON stores a list's values under their indexes.
    for (const name of Object.keys(value)) {
      const member: unknown = Reflect.get(value, name)
      if (member !== undefined) this.#member(name, member)
    }
    this.#byte(0)
    this.#buffer.writeInt32LE(this.#end - start, start)
  }

  #member(name: string, value: unknown) {
    if (typeof value === 'string') {
      this.#name(0x02, name)
      const start = this.#leaveRoomForLength()
      this.#text(value)
      this.#buffer.writeInt32LE(this.#end - start - 4, start)
    } else if (typeof value === 'number') {
      const small = Number.isInteger(value) && value === (value | 0)
      this.#name(small ? 0x10 : 0x01, name)
      this.#need(8)
      this.#end = small
        ? this.#buffer.writeInt32LE(value, this.#end)
        : this.#buffer.writeDoubleLE(value, this.#end)
    } else if (typeof value === 'boolean') {
      this.#name(0x08, name)
      this.#byte(Number(value))
    } else if (value === null) {
      this.#name(0x0a, name)
    } else {
      this.#name(Array.isArray(value) ? 0x04 : 0x03, name)
      this.#document(value as object)
    }
  }

  #name(type: number, name: string) {
    this.#byte(type)
    this.#text(name)
  }

  /** Most texts are short names and ids: copying them here is faster than calling Node's encoder. */
  #text(text: string) {
    this.#need(text.length * 3)
    let copied = 0
    if (text.length <= 64) {
      for (; copied < text.length && text.charCodeAt(copied) < 0x80; copied++) {
        this.#buffer[this.#end + copied] = text.charCodeAt(copied)
      }
    }
    this.#end += copied === text.length ? copied : this.#buffer.write(text, this.#end)
    this.#byte(0)
  }

  #leaveRoomForLength(): number {
    this.#need(4)
    this.#end += 4
    return this.#end - 4
  }

  #byte(value: number) {
    this.#need(1)
    this.#buffer[this.#end++] = value
  }

  #need(bytes: number) {
    if (this.#end + bytes <= this.#buffer.length) return
    const larger = Buffer.allocUnsafe(Math.max(this.#buffer.length * 2, this.#end + bytes))
    this.#buffer.copy(larger, 0, 0, this.#end)
    this.#buffer = larger
  }
}

/** One writer for all lines, so that its buffer rarely has to grow. */
const writer = new Writer()
