import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { readEntries } from '@system/files.ts'
import { readPlainFile } from '../read-plain-file.ts'

export interface LogoImage {
  /** Hash of the image's content. By it, pages notice a new image. */
  revision: string
  mimeType: string
  dataBase64: string
}
export interface LogoFile extends LogoImage {
  /** Path of the image, relative to the project's folder, with "/" between names. */
  path: string
}

const MAX_BYTES = 1024 * 1024
const MAX_FOLDERS = 300
const MAX_DEPTH = 4
const MAX_FILES = 24
/** Matches folders with build output, or with files by other people. */
const FOREIGN = /^(\..*|node_modules|vendor|third_party|target|dist|out|coverage|__pycache__|venv|Pods)$/i
const IMAGE = /\.(svg|png|webp|jpe?g|gif|ico)$/i
/** Names that a project's own logo may have, the most likely first. Names such as "logo-partner" or "icon-close" don't count. */
const OWN_NAMES = [
  /^logo([-_](mark|icon|square|small|light|dark|\d+(x\d+)?))?\.\w+$/i,
  /^(app[-_]?)?icon([-_@]?\d+(x\d+)?)?(@\dx)?\.\w+$/i,
  /^apple-touch-icon/i,
  /^favicon/i,
]
/** Further names of images that the person can choose from. */
const NAMES = [...OWN_NAMES, /(^|[-_.])logo/i]

const SIGNATURES: readonly [mimeType: string, at: number, bytes: string][] = [
  ['image/png', 0, '\x89PNG'],
  ['image/jpeg', 0, '\xff\xd8\xff'],
  ['image/gif', 0, 'GIF8'],
  ['image/webp', 8, 'WEBP'],
  ['image/x-icon', 0, '\0\0\x01\0'],
]
/** Finds out the type of an image from its content, because its name may be wrong. */
function imageTypeOf(bytes: Buffer): string | null {
  const known = SIGNATURES.find(([, at, start]) => bytes.toString('latin1', at, at + start.length) === start)
  if (known) return known[0]
  return /^\s*(<\?xml|<!--|<!doctype svg|<svg)/i.test(bytes.toString('utf8', 0, 200)) &&
    bytes.includes('<svg')
    ? 'image/svg+xml'
    : null
}

/** Reads an image. Null if the file is no image, or is too large. */
export async function readLogoImage(path: string): Promise<LogoImage | null> {
  const bytes = await readPlainFile(path, MAX_BYTES)
  return bytes && toLogoImage(bytes)
}
export function toLogoImage(bytes: Buffer): LogoImage | null {
  const mimeType = bytes.length <= MAX_BYTES ? imageTypeOf(bytes) : null
  if (!mimeType) return null
  const revision = createHash('sha256').update(bytes).digest('hex').slice(0, 16)
  return { revision, mimeType, dataBase64: bytes.toString('base64') }
}

function rankOf(path: string): number {
  const parts = path.split('/')
  const name = parts.at(-1)!
  const byName = NAMES.findIndex(pattern => pattern.test(name))
  return byName * 100 + parts.length * 10 + (name.toLowerCase().endsWith('.svg') ? 0 : 1)
}

/** Finds files whose names look like a logo, the most likely first. */
async function listLogoPaths(root: string, names: readonly RegExp[]): Promise<string[]> {
  const found: string[] = []
  let folders = ['']
  let left = MAX_FOLDERS
  for (let depth = 0; depth <= MAX_DEPTH && folders.length > 0; depth++) {
    const next: string[] = []
    for (const folder of folders) {
      if (left-- <= 0) break
      const entries = await readEntries(join(root, folder)).catch(() => [])
      for (const entry of entries) {
        const path = folder ? `${folder}/${entry.name}` : entry.name
        if (entry.isDirectory() && !FOREIGN.test(entry.name)) next.push(path)
        if (entry.isFile() && IMAGE.test(entry.name) && names.some(name => name.test(entry.name)))
          found.push(path)
      }
    }
    folders = next
  }
  return found.toSorted((a, b) => rankOf(a) - rankOf(b) || a.localeCompare(b)).slice(0, MAX_FILES)
}

async function readLogos(root: string, paths: readonly string[], limit: number): Promise<LogoFile[]> {
  const files: LogoFile[] = []
  for (const path of paths) {
    if (files.length === limit) break
    const image = await readLogoImage(join(root, path)).catch(() => null)
    // Leaves out images that were found before, because projects often contain the same one several times.
    if (image && !files.some(({ revision }) => revision === image.revision)) files.push({ path, ...image })
  }
  return files
}
/** Returns the images that the person can choose from. */
export async function findLogoFiles(root: string): Promise<LogoFile[]> {
  return readLogos(root, await listLogoPaths(root, NAMES), MAX_FILES)
}
/** Finds the project's logo. Undefined if no file has a clear enough name. */
export async function detectLogo(root: string): Promise<LogoFile | undefined> {
  return (await readLogos(root, await listLogoPaths(root, OWN_NAMES), 1))[0]
}
