import { randomBytes } from 'node:crypto'
import { extname, join } from 'node:path'
import type { ExtensionFrameSession } from '@shared/contract/extensions.ts'
import { readPlainFile } from '../../read-plain-file.ts'
import type { ActiveExtension } from '../installations/stored-extension.ts'
import { isPlainName, PACKAGE_LIMITS } from '../packages/package-files.ts'

const LETTERS = 'abcdefghijklmnopqrstuvwxyz234567'
const TOKEN_LENGTH = 52
/** File that doesn't exist. It is requested only to see if a frame's token is still valid. */
const PROBE = '__orvo_frame__.html'
const MAX_FRAMES = 1000

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
}

export interface Frame {
  installationId: string
  /** Folder with that version of the extension for which the frame was opened. */
  folder: string
  projectId?: string
  draftId?: string
  isReady?: boolean
  /** When the frame last opened a link in the person's browser. */
  linkedAt?: number
}

/** Returns a new random token with 260 bits. A frame has no other proof of its rights. */
function newToken(): string {
  return Array.from(randomBytes(TOKEN_LENGTH), byte => LETTERS[byte & 31]).join('')
}

export class FrameSessions {
  private readonly frames = new Map<string, Frame>()

  constructor(
    private readonly closed: (token: string, frame: Frame) => void,
    private readonly revoked: (installationId: string) => void,
  ) {}

  open(
    { active, installationId }: ActiveExtension,
    folder: string,
    page: { entry: string; title: string },
    more: Partial<Frame> = {},
  ): ExtensionFrameSession {
    // If there are too many frames, the one that wasn't used for longest is closed. Pages that were closed without a notice leave
    // theirs behind.
    if (this.frames.size >= MAX_FRAMES) this.close(this.frames.keys().next().value!)
    const token = newToken()
    this.frames.set(token, { installationId, folder, ...more })
    return { token, entry: page.entry, title: page.title || active.manifest.title }
  }
  find(token: string): Frame {
    const frame = this.frames.get(token)
    if (!frame) throw new Error('Frame closed')
    // Moves the frame to the end of the list, because the first one is closed when there are too many.
    this.frames.delete(token)
    this.frames.set(token, frame)
    return frame
  }
  close(token: string): void {
    const frame = this.frames.get(token)
    if (!frame) return
    this.frames.delete(token)
    this.closed(token, frame)
  }
  revoke(installationId: string): void {
    for (const [token, frame] of this.frames) if (frame.installationId === installationId) this.close(token)
    this.revoked(installationId)
  }
  revokeAll(): void {
    const shown = new Set([...this.frames.values()].map(({ installationId }) => installationId))
    for (const installationId of shown) this.revoke(installationId)
  }
  async readAsset(token: string, path: string): Promise<{ bytes: string; mime: string }> {
    const { folder } = this.find(token)
    if (path === PROBE) return { bytes: '', mime: TYPES['.html']! }
    if (!isPlainName(path)) throw new Error('Not found')
    const content = await readPlainFile(join(folder, ...path.split('/')), PACKAGE_LIMITS.fileBytes)
    if (!content) throw new Error('Not found')
    return {
      bytes: content.toString('base64'),
      mime: TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
    }
  }
}
