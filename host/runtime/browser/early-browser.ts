import { createHash } from 'node:crypto'
import type { Server } from 'node:net'
import { join } from 'node:path'
import { findBrowser } from '@system/browsers.mjs'
import type { BrowserPipe } from './browser-pipe.ts'
import { openPort, startBrowser } from './browser-process.ts'
import { firstArguments, FormMemory, type FormName } from '../window-form.ts'

/** A starting browser, and the port at which it will request its page. */
export interface CalledBrowser {
  pipe: BrowserPipe
  port: Server
}

export interface BrowserPlace {
  browser: string
  memory: FormMemory
  userDataDir: string
  headless: boolean
}

/** `wanted`: preferred profile folder. Some browsers are confined to another one. */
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
 * Starts the browser before most of the host is loaded, as it takes longest. So this file and its imports must stay small. Null
 * if the window's form has to be determined first.
 */
export async function callBrowserEarly(place: BrowserPlace): Promise<CalledBrowser | null> {
  const { memory } = place
  const isUsual = memory.isInstalled && !memory.isOutdated && process.env.ORVO_WINDOW_FORM !== 'plain'
  return isUsual ? callBrowser(place, 'isolated', true) : null
}
