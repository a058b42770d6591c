/*
 * Answers GET and HEAD requests with files from one folder. A request first passes the checks of
 * method and path in answer, then read looks for a remembered result, and load goes to the disk if
 * there is none. Found files stay in memory as long as the server object, so a later change on
 * disk isn't noticed.
 */
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
}
/**
 * The caret belongs to text alone. The others match anywhere, as svg does in image/svg+xml.
 */
const IS_TEXT = /^text|json|svg/
const pack = promisify(gzip)

interface Answer {
  body: Buffer
  headers: Record<string, string>
}

/** Gives other devices the files of the page, and no other files of this computer. */
export class PageServer {
  /**
   * Holds promises, so that requests for a path that is still being read share one read.
   */
  private readonly known = new Map<string, Promise<Answer | null>>()

  constructor(private readonly folder: string) {}

  async answer(
    { method, url = '/', headers: { host = '' } }: IncomingMessage,
    to: ServerResponse,
  ): Promise<void> {
    if (method !== 'GET' && method !== 'HEAD') return void to.writeHead(405).end()
    const { pathname } = new URL(url, 'https://own')
    // Paths without an extension belong to views of the page, and not to files.
    const isFile = extname(pathname) !== ''
    // The URL class has already resolved plain and encoded dot segments. An encoded slash as in
    // ..%2f remains, and is refused here for its percent sign.
    if (isFile && !/^(?:\/[\w-][\w.-]*)+$/.test(pathname)) return void to.writeHead(404).end()
    const answer = await this.read(isFile ? pathname : '/index.html')
    if (!answer) return void to.writeHead(404).end()
    const policy = [
      "default-src 'self'",
      "script-src 'self' 'wasm-unsafe-eval'",
      "style-src 'self' 'unsafe-inline'",
      "img-src 'self' data: blob: https:",
      "font-src 'self' data:",
      `connect-src 'self' wss://${host}`,
      "worker-src 'self' blob:",
      "frame-src 'none'",
      "object-src 'none'",
      "base-uri 'none'",
      "form-action 'none'",
      "frame-ancestors 'none'",
    ]
    // Browsers keep what is under /assets/ for a year without asking, so a changed file there
    // needs a new name.
    to.writeHead(200, {
      ...answer.headers,
      'cache-control': pathname.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
      'content-security-policy': policy.join('; '),
      'cross-origin-opener-policy': 'same-origin',
      'referrer-policy': 'no-referrer',
      'x-content-type-options': 'nosniff',
    })
    to.end(method === 'GET' ? answer.body : undefined)
  }

  private read(pathname: string): Promise<Answer | null> {
    let answer = this.known.get(pathname)
    if (!answer) {
      // Any failure becomes null, which answer turns into a 404.
      answer = this.load(pathname).catch(() => null)
      this.known.set(pathname, answer)
      // If there is no such file, that isn't remembered. Otherwise, somebody could fill the memory with requests.
      void answer.then(found => found ?? this.known.delete(pathname))
    }
    return answer
  }
  private async load(pathname: string): Promise<Answer> {
    const plain = await readFile(join(this.folder, pathname))
    const type = TYPES[extname(pathname)] ?? 'application/octet-stream'
    const isPacked = IS_TEXT.test(type)
    const body = isPacked ? await pack(plain) : plain
    // Counts the bytes after packing, since those are sent.
    const headers = { 'content-type': type, 'content-length': String(body.length) }
    return { body, headers: isPacked ? { ...headers, 'content-encoding': 'gzip' } : headers }
  }
}
