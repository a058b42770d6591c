import { createHash, randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import type { ScreenshotDraft } from '@shared/contract/library.ts'
import type { Backend, Service } from '../service.ts'
import { changeAppData, putPart, readPart } from '../workspace/app-data.ts'

const MAX_BYTES = 50 * 1024 * 1024

/** Pictures that belong to a project, such as those in its tasks. */
export function createLibraryService(backend: Backend): Service {
  const folder = () => join(backend.folder, 'library')
  return {
    handlers: {
      save_annotated_screenshot({ mode, name, dataBase64, width, height }): ScreenshotDraft {
        const bytes = Buffer.from(dataBase64, 'base64')
        if (!bytes.length || bytes.length > MAX_BYTES) throw new Error('This image can’t be saved.')
        mkdirSync(folder(), { recursive: true, mode: 0o700 })
        // The same picture twice is one file.
        const path = join(folder(), `${createHash('sha256').update(bytes).digest('hex')}.png`)
        writeFileSync(path, bytes, { mode: 0o600 })
        const stem = name.slice(0, name.length - extname(name).length) || 'Image'
        return {
          path,
          name: `${stem}.png`,
          mimeType: 'image/png',
          size: bytes.length,
          width,
          height,
          captureMode: mode,
        }
      },
      save_library_screenshot({ draft, projectId, origin }) {
        const { documents } = backend.database
        const now = Date.now()
        const { path, name, mimeType, size, width, height, captureMode } = draft
        if (!path.startsWith(folder())) throw new Error('This image is not one of ours.')
        const item = {
          id: randomUUID(),
          type: 'screenshot',
          projectId,
          path,
          name,
          mimeType,
          size,
          width,
          height,
          captureMode,
          origin,
          createdAtMs: now,
          updatedAtMs: now,
        }
        return changeAppData(backend.database, () =>
          putPart(documents, 'libraryItems', [...readPart(documents, 'libraryItems'), item]),
        )
      },
    },
  }
}
