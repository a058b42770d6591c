import { createHash, randomUUID } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import type { ScreenshotDraft } from '@shared/contract/library.ts'
import type { LibraryItem } from '@shared/contract/workspace.ts'
import { removeFile } from '@system/files.ts'
import type { Backend, Handlers } from '../service.ts'
import { changeAppData, listProjects, putPart, readPart } from '../workspace/app-data.ts'

const MAX_BYTES = 50 * 1024 * 1024

/** Commands for the images in the library. Artifacts have their own (`artifacts.ts`). */
export function createItemHandlers(backend: Backend): Handlers {
  const folder = () => join(backend.folder, 'library')
  const isOurs = (path: unknown): path is string => typeof path === 'string' && dirname(path) === folder()
  const listItems = () => readPart(backend.database.documents, 'libraryItems')
  function listOrphans(): LibraryItem[] {
    const projects = new Set(listProjects(backend.database.documents).map(({ id }) => id))
    return listItems().filter(
      ({ projectId, type }) => type === 'screenshot' && projectId && !projects.has(projectId),
    )
  }

  return {
    save_annotated_screenshot({ mode, name, dataBase64, width, height }): ScreenshotDraft {
      const bytes = Buffer.from(dataBase64, 'base64')
      if (!bytes.length || bytes.length > MAX_BYTES) throw new Error('This image can’t be saved.')
      mkdirSync(folder(), { recursive: true, mode: 0o700 })
      // The file's name is a hash of its content, so the same image is stored only once.
      const path = join(folder(), `${createHash('sha256').update(bytes).digest('hex')}.png`)
      writeFileSync(path, bytes, { mode: 0o600 })
      const stem = name.slice(0, name.length - extname(name).length) || 'Image'
      return {
        id: randomUUID(),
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
      if (!isOurs(path)) throw new Error('This image is not one of ours.')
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
      return changeAppData(backend.database, () => putPart(documents, 'libraryItems', [...listItems(), item]))
    },
    list_library_items: ({ filter, projectId }) =>
      listItems().filter(
        item => (item.projectId ?? null) === projectId && (!filter?.type || item.type === filter.type),
      ),
    async export_library_item_file({ destinationPath, itemId }) {
      const item = listItems().find(({ id }) => id === itemId)
      if (!isOurs(item?.path)) throw new Error('This picture is no longer in the library.')
      await copyFile(item.path, destinationPath)
      return null
    },
    count_orphan_library_items: () => listOrphans().length,
    async cleanup_orphan_library_items() {
      const orphans = new Set(listOrphans().map(({ id }) => id))
      const removed = listItems().filter(({ id }) => orphans.has(id))
      const kept = listItems().filter(({ id }) => !orphans.has(id))
      const data = changeAppData(backend.database, () =>
        putPart(backend.database.documents, 'libraryItems', kept),
      )
      // Several images in the library may have the same file, so it is only deleted with the last one.
      const used = new Set(kept.map(({ path }) => path))
      for (const { path } of removed) if (isOurs(path) && !used.has(path)) await removeFile(path)
      return { data, removedCount: removed.length }
    },
  }
}
