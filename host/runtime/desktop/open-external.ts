import { findBrowser } from '@system/browsers.mjs'
import { openBySystem, openerOfAddress } from '@system/opening.ts'

/** Opens a URL in the default browser. The caller must have checked its scheme. */
export async function openExternal(url: string): Promise<void> {
  if (!(await openBySystem(url, await openerOfAddress(url, findBrowser().path))))
    throw new Error(`No browser was found that opens ${url}.`)
}
