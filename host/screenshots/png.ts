import { promisify } from 'node:util'
import { crc32, deflate } from 'node:zlib'

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex')

function chunk(type: string, data: Buffer): Buffer {
  const head = Buffer.alloc(8)
  head.writeUInt32BE(data.length)
  head.write(type, 4)
  const end = Buffer.alloc(4)
  end.writeUInt32BE(crc32(data, crc32(head.subarray(4))))
  return Buffer.concat([head, data, end])
}

/**
 * Encodes rows of blue, green, red and an unused byte as a PNG. Uses the fastest compression; without any, transferring the image
 * would take longer than this.
 */
export async function encodePng(pixels: Buffer, width: number, height: number): Promise<Buffer> {
  const rows = Buffer.allocUnsafe((width * 3 + 1) * height)
  let to = 0
  let from = 0
  for (let y = 0; y < height; y++) {
    rows[to++] = 0
    for (let x = 0; x < width; x++, from += 4) {
      rows[to++] = pixels[from + 2]!
      rows[to++] = pixels[from + 1]!
      rows[to++] = pixels[from]!
    }
  }
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width)
  head.writeUInt32BE(height, 4)
  // Eight bits per channel, RGB.
  head.set([8, 2], 8)
  const data = await promisify(deflate)(rows, { level: 1, chunkSize: 2 ** 20 })
  return Buffer.concat([SIGNATURE, chunk('IHDR', head), chunk('IDAT', data), chunk('IEND', Buffer.alloc(0))])
}
