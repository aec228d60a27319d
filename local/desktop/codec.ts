export interface Codec {
  /** `bytesAsText` replaces the base64 of binary data. */
  encode(value: unknown, bytesAsText?: (bytes: Uint8Array) => string): string
  decode(text: string): unknown
}

/**
 * Structured clone as text, for both ends of the pipe. Pages get this function as source text, so it must not
 * use anything outside itself. Primitives and plain objects are written as JSON; everything else is an array
 * that begins with a tag.
 */
export function makeCodec(): Codec {
  type Tagged = [tag: string, ...rest: never[]]
  type View = new (buffer: ArrayBuffer) => ArrayBufferView

  const views = {
    Uint8Array,
    Int8Array,
    Uint8ClampedArray,
    Uint16Array,
    Int16Array,
    Uint32Array,
    Int32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
    DataView,
  } as unknown as Record<string, View>
  const inNode = typeof Buffer !== 'undefined'
  const toText = (bytes: Uint8Array): string =>
    inNode
      ? Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
      : (bytes as unknown as { toBase64(): string }).toBase64()
  const toBytes = (text: string): Uint8Array<ArrayBuffer> =>
    inNode
      ? new Uint8Array(Buffer.from(text, 'base64'))
      : (Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> }).fromBase64(text)
  const uncloneable = () => new Error('An object could not be cloned.')

  return {
    encode(value, bytesAsText = toText) {
      const seen = new Map<object, number>()
      const walk = (v: unknown): unknown => {
        if (v === null || typeof v === 'string' || typeof v === 'boolean') return v
        if (v === undefined) return ['u']
        if (typeof v === 'number')
          return Number.isFinite(v) && !Object.is(v, -0) ? v : ['n', Object.is(v, -0) ? '-0' : String(v)]
        if (typeof v === 'bigint') return ['i', String(v)]
        if (typeof v !== 'object') throw uncloneable()
        const before = seen.get(v)
        if (before !== undefined) return ['r', before]
        seen.set(v, seen.size)
        if (Array.isArray(v)) return ['a', ...Array.from(v, walk)]
        if (v instanceof Date) return ['d', v.getTime()]
        if (v instanceof ArrayBuffer) return ['b', 'ArrayBuffer', bytesAsText(new Uint8Array(v))]
        if (ArrayBuffer.isView(v)) {
          const kind = Object.keys(views).find(name => v instanceof views[name]!)
          return ['b', kind, bytesAsText(new Uint8Array(v.buffer, v.byteOffset, v.byteLength))]
        }
        if (v instanceof Map) return ['m', ...Array.from(v, ([key, x]) => [walk(key), walk(x)])]
        if (v instanceof Set) return ['s', ...Array.from(v, walk)]
        if (v instanceof Error) return ['e', v.name, v.message, v.stack ?? '']
        if (Object.prototype.toString.call(v) !== '[object Object]') throw uncloneable()
        return Object.fromEntries(Object.entries(v).map(([key, x]) => [key, walk(x)]))
      }
      return JSON.stringify(walk(value))
    },

    decode(text) {
      const seen: unknown[] = []
      const keep = <T>(v: T): T => {
        seen.push(v)
        return v
      }
      const walk = (v: unknown): unknown => {
        if (v === null || typeof v !== 'object') return v
        if (!Array.isArray(v)) {
          const out = keep<Record<string, unknown>>({})
          for (const [key, x] of Object.entries(v)) if (key !== '__proto__') out[key] = walk(x)
          return out
        }
        const [tag, ...rest] = v as Tagged
        if (tag === 'u') return undefined
        if (tag === 'n') return Number(rest[0])
        if (tag === 'i') return BigInt(rest[0]!)
        if (tag === 'r') return seen[rest[0]!]
        if (tag === 'd') return keep(new Date(rest[0]!))
        if (tag === 'b') {
          const [kind = '', bytes] = [rest[0] as string | undefined, toBytes(rest[1]!)]
          if (kind === 'ArrayBuffer') return keep(bytes.buffer)
          return keep(kind === 'Uint8Array' ? bytes : new views[kind]!(bytes.buffer))
        }
        if (tag === 'm') {
          const map = keep(new Map())
          for (const [key, x] of rest as [unknown, unknown][]) map.set(walk(key), walk(x))
          return map
        }
        if (tag === 's') {
          const set = keep(new Set())
          for (const x of rest) set.add(walk(x))
          return set
        }
        if (tag === 'e') {
          const [name, message, stack] = rest as string[]
          return keep(Object.assign(new Error(message), { name, stack }))
        }
        const out = keep<unknown[]>([])
        for (const x of rest) out.push(walk(x))
        return out
      }
      return walk(JSON.parse(text))
    },
  }
}

/** Long messages slow the pipe down sharply, so each is split: "+" means more follows, "=" marks the last part. */
export function pieces(text: string, size = 65536): string[] {
  const out: string[] = []
  for (let i = 0; i < text.length || i === 0; i += size) {
    out.push((i + size >= text.length ? '=' : '+') + text.slice(i, i + size))
  }
  return out
}
