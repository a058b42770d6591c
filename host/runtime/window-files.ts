import { inRealFolder } from '@system/places.ts'
import type { BrowserSession } from './browser/browser-pipe.ts'

/**
 * Path of a file in the page, in the real form of its folder; null if it was created in memory. Otherwise a file that was dropped
 * through a link would seem to lie outside of its project.
 */
async function pathOf(session: BrowserSession, objectId: string): Promise<string | null> {
  const { path } = await session.send<{ path: string }>('DOM.getFileInfo', { objectId })
  return path ? inRealFolder(path) : null
}

/** Path of a file that the page has stored under this number. */
export async function readFilePath(session: BrowserSession, slot: number): Promise<string | null> {
  const { result } = await session.send<{ result: { objectId?: string } }>('Runtime.evaluate', {
    expression: `window[Symbol.for('orvo.files')].get(${Number(slot)})`,
  })
  return result.objectId ? pathOf(session, result.objectId) : null
}

/** Opens the browser's file dialog; null if cancelled. */
export async function pickFiles(
  session: BrowserSession,
  { multiple, extensions }: { multiple: boolean; extensions: string[] },
): Promise<string[] | null> {
  const accept = extensions.map(extension => `.${extension}`).join(',')
  const { result } = await session.send<{ result: { objectId?: string } }>('Runtime.evaluate', {
    userGesture: true,
    awaitPromise: true,
    expression: `new Promise(chosen => {
      const input = Object.assign(document.createElement('input'), {
        type: 'file', multiple: ${multiple}, accept: ${JSON.stringify(accept)},
        onchange: () => chosen([...input.files]), oncancel: () => chosen(null),
      })
      input.click()
    })`,
  })
  if (!result.objectId) return null
  const { result: entries } = await session.send<{
    result: { name: string; value?: { objectId?: string } }[]
  }>('Runtime.getProperties', { objectId: result.objectId, ownProperties: true })
  const files = entries.flatMap(({ name, value }) =>
    /^\d+$/.test(name) && value?.objectId ? [value.objectId] : [],
  )
  const paths = await Promise.all(files.map(objectId => pathOf(session, objectId)))
  return paths.filter(path => path !== null)
}
