/** D-Bus values with their type signatures. Structures and dictionary entries are arrays. */
export type BusValue = number | bigint | string | BusValue[] | { type: string; value: BusValue }

/** Splits a signature into complete types: `sa{sv}` into `s` and `a{sv}`. */
export function splitTypes(signature: string): string[] {
  const types: string[] = []
  let start = 0
  let depth = 0
  for (const [index, letter] of [...signature].entries()) {
    if ('({'.includes(letter)) depth++
    else if (')}'.includes(letter)) depth--
    // An `a` is only a prefix and so never ends a type. In `sa{sv}` the `s` is cut at once, the
    // `a` is passed over, and the closing brace brings `depth` back to 0, which cuts `a{sv}`.
    if (depth || letter === 'a') continue
    types.push(signature.slice(start, index + 1))
    start = index + 1
  }
  return types
}

/**
 * Each number serves as the alignment and, for plain numbers, also as the width. `s` and `g` use
 * it for their length prefix, which takes 4 bytes (the fallback) and 1 byte.
 */
const SIZES: Record<string, number> = { y: 1, g: 1, v: 1, n: 2, q: 2, '(': 8, '{': 8, x: 8, t: 8, d: 8 }
const sizeOf = (type: string) => SIZES[type[0]!] ?? 4

export class BusWriter {
  private bytes: number[] = []

  align(size: number): void {
    // Padding is counted from the writer's own start, so the finished bytes must be placed at a
    // multiple of 8 within a message.
    while (this.bytes.length % size) this.bytes.push(0)
  }
  private number(value: number, size: number, at = this.bytes.length): void {
    for (let index = 0; index < size; index++) this.bytes[at + index] = (value >>> (8 * index)) & 255
  }

  write(type: string, value: BusValue): this {
    this.align(sizeOf(type))
    const [letter] = type
    if (letter === 's' || letter === 'o' || letter === 'g') {
      const text = Buffer.from(value as string)
      // Counts UTF-8 bytes, not characters, and leaves out the closing zero.
      this.number(text.length, sizeOf(type))
      this.bytes.push(...text, 0)
    } else if (letter === 'v') {
      const variant = value as { type: string; value: BusValue }
      this.write('g', variant.type).write(variant.type, variant.value)
    } else if (letter === 'a') {
      const at = this.bytes.length
      // The length is known only after the items are written, so four bytes are reserved here and
      // overwritten at `at` afterwards.
      this.number(0, 4)
      // This padding is not part of the length and is needed without items too: an empty `a{sv}`
      // at offset 0 takes 8 bytes, a zero length and four of padding.
      this.align(sizeOf(type.slice(1)))
      const start = this.bytes.length
      for (const item of value as BusValue[]) this.write(type.slice(1), item)
      this.number(this.bytes.length - start, 4, at)
    } else if (letter === '(' || letter === '{') {
      for (const [index, part] of splitTypes(type.slice(1, -1)).entries())
        this.write(part, (value as BusValue[])[index]!)
    } else this.number(Number(value), sizeOf(type))
    return this
  }
  finish(): Buffer {
    return Buffer.from(this.bytes)
  }
}

export class BusReader {
  constructor(
    private readonly bytes: Buffer,
    private at = 0,
  ) {}

  align(size: number): void {
    // Offsets count from the start of the buffer, so a slice has to begin at an aligned place of
    // the message.
    this.at = Math.ceil(this.at / size) * size
  }
  private skip(size: number): number {
    this.at += size
    return this.at - size
  }

  read(type: string): BusValue {
    const size = sizeOf(type)
    this.align(size)
    const [letter] = type
    if (letter === 's' || letter === 'o' || letter === 'g') {
      const length = this.bytes.readUIntLE(this.skip(size), size)
      const start = this.skip(length + 1)
      return this.bytes.toString('utf8', start, start + length)
    }
    if (letter === 'v') {
      const inner = this.read('g') as string
      return { type: inner, value: this.read(inner) }
    }
    if (letter === 'a') {
      const length = this.bytes.readUInt32LE(this.skip(4))
      this.align(sizeOf(type.slice(1)))
      // Must follow the alignment, because the stored length starts at the first item.
      const end = this.at + length
      const items: BusValue[] = []
      while (this.at < end) items.push(this.read(type.slice(1)))
      return items
    }
    if (letter === '(' || letter === '{') return splitTypes(type.slice(1, -1)).map(part => this.read(part))
    const at = this.skip(size)
    if (letter === 'd') return this.bytes.readDoubleLE(at)
    // Eight-byte integers become bigints, as a number can't hold all of them exactly.
    return size === 8 ? this.bytes.readBigInt64LE(at) : this.bytes.readUIntLE(at, size)
  }
}
