const LIMIT = 8 * 1024 * 1024

/** Keeps a shell's output for longer than new views need it. From here, views read the output of single commands. */
export class LongOutput {
  private chunks: Buffer[] = []
  private startOffset = 0
  private endOffset = 0

  get start(): number {
    return this.startOffset
  }
  begin(offset: number): void {
    this.chunks = []
    this.startOffset = this.endOffset = offset
  }
  push(bytes: Buffer): void {
    this.chunks.push(bytes)
    this.endOffset += bytes.length
    let dropped = 0
    while (this.endOffset - this.startOffset - this.chunks[dropped]!.length >= LIMIT)
      this.startOffset += this.chunks[dropped++]!.length
    // Removes all dropped chunks at once, because each removal takes longer the more chunks there are.
    if (dropped) this.chunks.splice(0, dropped)
  }
  /** Returns the output between two offsets, as far as it is still kept. */
  read(from: number, to: number): Buffer {
    const pieces: Buffer[] = []
    let end = this.endOffset
    for (let index = this.chunks.length - 1; index >= 0 && end > from; index--) {
      const chunk = this.chunks[index]!
      const start = end - chunk.length
      if (start < to) pieces.push(chunk.subarray(Math.max(0, from - start), to - start))
      end = start
    }
    return Buffer.concat(pieces.reverse())
  }
}
