import { createHash } from 'node:crypto'
import type { Server } from 'node:net'
import { join } from 'node:path'
import { findBrowser } from '@system/browsers.ts'
import type { BrowserPipe } from './browser-pipe.ts'
import { openPort, startBrowser } from './browser-process.ts'
import { firstArguments, FormMemory, type FormName } from '../window-form.ts'

/** A browser on its way, and the port at which it will ask for its page. */
export interface CalledBrowser {
  pipe: BrowserPipe
  port: Server
}

/** Where our windows are, and what is known of the browser that shows them. */
export interface BrowserPlace {
  browser: string
  memory: FormMemory
  userDataDir: string
  headless: boolean
}

/** `wanted` is where the browser is to keep its records, if it may. */
export function findPlace(wanted: string, headless: boolean): BrowserPlace {
  const { path: browser, confinedTo } = findBrowser()
  const name = () => `orvo-${createHash('sha256').update(wanted).digest('hex').slice(0, 12)}`
  const userDataDir = confinedTo ? join(confinedTo, name()) : wanted
  return { browser, memory: new FormMemory(userDataDir, browser), userDataDir, headless }
}

export async function callBrowser(
  { browser, memory, userDataDir, headless }: BrowserPlace,
  form: FormName,
  installed: boolean,
): Promise<CalledBrowser> {
  const port = await openPort()
  const dark = memory.scheme === 'dark'
  const first = firstArguments(form, installed)
  try {
    return { pipe: await startBrowser({ browser, form, userDataDir, headless, dark, first, port }), port }
  } catch (error) {
    port.close()
    throw error
  }
}

/**
 * The browser takes longest to start. Where nothing has to be settled before, it is called while most of the host isn't even
 * loaded: so this file and all that it names stay small.
 */
export async function callBrowserEarly(place: BrowserPlace): Promise<CalledBrowser | null> {
  const { memory } = place
  const isUsual = memory.isInstalled && !memory.looksOld && process.env.ORVO_WINDOW_FORM !== 'plain'
  return isUsual ? callBrowser(place, 'isolated', true) : null
}
