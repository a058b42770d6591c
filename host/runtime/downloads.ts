import { constants } from 'node:fs'
import { copyFile, link, mkdir } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { downloadFolder } from '@system/download-folder.ts'
import { remove, removeFile } from '@system/files.ts'
import type { BrowserSession } from './browser/browser-pipe.ts'
import type { GuestDownload } from './types.ts'

const MOST_NAMES = 1000
/** The browser reports each received chunk, so the page is only notified at this interval. */
const NEWS_MS = 250

/** Moves a file to the download folder without replacing another one. */
async function moveIntoDownloads(from: string, name: string): Promise<string> {
  const folder = await downloadFolder()
  await mkdir(folder, { recursive: true })
  const end = extname(name)
  const stem = basename(name, end)
  for (let count = 0; count < MOST_NAMES; count++) {
    const path = join(folder, count ? `${stem} (${count})${end}` : name)
    try {
      await link(from, path).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'EEXIST') throw error
        // The file is copied, because the folder is on another disk or its file system doesn't support links.
        return copyFile(from, path, constants.COPYFILE_EXCL)
      })
      await removeFile(from)
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
  throw new Error(`There are too many files like ${name}.`)
}

/** Downloads of embedded pages. They are saved to a temporary folder and moved to the download folder when complete. */
export class Downloads {
  private ready: Promise<unknown> | undefined
  private readonly running = new Map<string, { download: GuestDownload; told: number; tell: () => void }>()

  constructor(
    private readonly root: BrowserSession,
    private readonly folder: string,
    private readonly tellOf: (frame: string) => ((download: GuestDownload) => void) | undefined,
  ) {
    root.on('Browser.downloadWillBegin', ({ frameId, guid, suggestedFilename }) => {
      // The page may be closed already; the file is still wanted.
      const tell = this.tellOf(String(frameId)) ?? (() => {})
      const id = String(guid)
      const name = basename(String(suggestedFilename)) || 'download'
      const download: GuestDownload = { id, name, state: 'running', received: 0, total: null, path: null }
      this.running.set(id, { download, told: 0, tell: () => tell({ ...download }) })
      tell({ ...download })
    })
    root.on('Browser.downloadProgress', ({ guid, receivedBytes, state, totalBytes }) => {
      const known = this.running.get(String(guid))
      if (!known) return
      const { download } = known
      download.received = Number(receivedBytes)
      download.total = Number(totalBytes) || null
      if (state !== 'inProgress') void this.end(String(guid), state === 'completed')
      else if (Date.now() - known.told > NEWS_MS) {
        known.told = Date.now()
        known.tell()
      }
    })
  }

  private async end(id: string, isWhole: boolean): Promise<void> {
    const { download, tell } = this.running.get(id)!
    this.running.delete(id)
    const file = join(this.folder, id)
    try {
      if (isWhole) {
        download.path = await moveIntoDownloads(file, download.name)
        download.name = basename(download.path)
      }
      download.state = isWhole ? 'done' : 'failed'
    } catch (error) {
      console.error(`[window] ${download.name} could not be saved:`, (error as Error).message)
      download.state = 'failed'
    }
    if (download.state === 'failed') await removeFile(file).catch(() => {})
    tell()
  }

  /** Called before the first embedded page. Deletes incomplete downloads of earlier runs. */
  prepare(): Promise<unknown> {
    return (this.ready ??= (async () => {
      await remove(this.folder)
      await mkdir(this.folder, { recursive: true, mode: 0o700 })
      await this.root.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: this.folder,
        eventsEnabled: true,
      })
    })().catch((error: unknown) => {
      // The next download tries this again, as the disk may only have been full.
      this.ready = undefined
      throw error
    }))
  }
  cancel(id: string): void {
    if (this.running.has(id)) this.root.post('Browser.cancelDownload', { guid: id })
  }
}
