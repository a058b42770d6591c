import type { BrowserSession } from './browser/browser-pipe.ts'

/** The path of a file that the page holds; null for one made in memory. */
async function pathOf(session: BrowserSession, objectId: string): Promise<string | null> {
  const { path } = await session.send<{ path: string }>('DOM.getFileInfo', { objectId })
  return path || null
}

/** The path of the file that the page has put into a slot. */
export async function readFilePath(session: BrowserSession, slot: number): Promise<string | null> {
  const { result } = await session.send<{ result: { objectId?: string } }>('Runtime.evaluate', {
    expression: `window[Symbol.for('orvo.files')].get(${Number(slot)})`,
  })
  return result.objectId ? pathOf(session, result.objectId) : null
}

/** Lets the person choose files in the browser's own dialog; null when they cancel. */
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
