/** The binary form of a JSON value, of which a stream that the client prefers to text is made. */
export function bson(value: object): Buffer {
  const writer = new Writer()
  writer.document(value)
  return writer.written()
}

class Writer {
  #buffer = Buffer.allocUnsafe(64 * 1024)
  #end = 0

  written(): Buffer {
    return this.#buffer.subarray(0, this.#end)
  }

  document(value: object) {
    const start = this.#end
    this.#need(4)
    this.#end += 4
    // The members of a list are named by their places.
    for (const [name, member] of Object.entries(value)) if (member !== undefined) this.#member(name, member)
    this.#byte(0)
    this.#buffer.writeInt32LE(this.#end - start, start)
  }

  #member(name: string, value: unknown) {
    if (typeof value === 'string') {
      this.#name(0x02, name)
      this.#need(value.length * 3 + 5)
      const length = this.#buffer.write(value, this.#end + 4)
      this.#buffer.writeInt32LE(length + 1, this.#end)
      this.#end += 4 + length
      this.#byte(0)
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
      this.document(value as object)
    }
  }

  #name(type: number, name: string) {
    this.#byte(type)
    this.#need(name.length * 3 + 1)
    this.#end += this.#buffer.write(name, this.#end)
    this.#byte(0)
  }

  #byte(value: number) {
    this.#need(1)
    this.#end = this.#buffer.writeUInt8(value, this.#end)
  }

  #need(bytes: number) {
    if (this.#end + bytes <= this.#buffer.length) return
    const larger = Buffer.allocUnsafe(Math.max(this.#buffer.length * 2, this.#end + bytes))
    this.#buffer.copy(larger, 0, 0, this.#end)
    this.#buffer = larger
  }
}
