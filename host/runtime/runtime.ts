import { findRule } from '@system/browsers.mjs'
import { ISOLATED_ORIGIN, PLAIN_ORIGIN } from './app-identity.ts'
import { coverUntilPainted } from './browser/dark-start.ts'
import { findCornerButtons } from './desktop/desktop-settings.ts'
import { type BrowserPlace, callBrowser, type CalledBrowser } from './browser/early-browser.ts'
import { offerFilePicker } from './desktop/file-dialogs.ts'
import { GuestPages } from './guests.ts'
import { interceptPrivateAddresses } from './interception.ts'
import { NavigationGuard } from './navigation-guard.ts'
import { isPrivate } from './private-addresses.ts'
import { answerPrivately } from './private-answers.ts'
import { ShellServer } from './shell-server.ts'
import { openTestEndpoint } from './test-endpoint.ts'
import type { ReadyFile, Runtime, RuntimeFeatures, Scheme, SchemeHandler } from './types.ts'
import { renewApplication } from './renew-application.ts'
import { pickFiles, readFilePath } from './window-files.ts'
import { findApplication, type FormName, installApplication, launchWindow } from './window-form.ts'
import type { Answer, BrowserWindow } from './window.ts'
import { type Target, Windows } from './windows.ts'

const QUIT_MS = 3000

/** Thrown if the browser doesn't support isolated web apps. Orvo may still work in a plain window. */
class FormRefusedError extends Error {}

export interface RuntimeOptions {
  place: BrowserPlace
  /** The browser, if it was started early. */
  called: CalledBrowser | null
  devUrl?: string
  schemes: Record<Scheme, SchemeHandler>
  /** Preloads the files that the page requests first. */
  readFirstFiles?: () => Promise<ReadyFile[]>
  /** A file below `/assets/` with the headers of `app`; null if it doesn't exist. */
  readAsset?: (path: string) => Promise<ReadyFile | null>
  /** Called when the browser has been started, and again if it has to be restarted. */
  whileStarting?: () => void
  /** Source of the script that runs before the page's own ones, with `transport: PageTransport` in scope. */
  preload(window: string, features: RuntimeFeatures): string
}

/** Starts the browser with our page, which is held back until the first `openWindow`. */
export async function startRuntime(options: RuntimeOptions): Promise<Runtime> {
  const { browser, memory, userDataDir } = options.place
  let { called } = options
  if (process.env.ORVO_WINDOW_FORM === 'plain' || memory.form === 'plain')
    return start(options, { form: 'plain', installed: false, isNew: false })
  if (memory.isOutdated)
    await renewApplication(browser, userDataDir, options.schemes.app)
      .then(() => memory.setForm('isolated'))
      .catch(error => console.error('[window] the window stays as it was installed:', error.message))
  let isRefusedForGood = false
  // If the application is missing in the profile, it is installed again.
  for (const installed of memory.isInstalled ? [true, false] : [false]) {
    try {
      return await start(options, { form: 'isolated', installed, isNew: !installed }, called)
    } catch (error) {
      if (!(error instanceof FormRefusedError)) throw error
      called = null
      console.error(`[window] ${error.message}`)
      // Only these errors are remembered. After others, which may be temporary, the next start tries an isolated web app again.
      isRefusedForGood = /not enabled|wasn't found|not supported/i.test(error.message)
    }
  }
  return start(options, { form: 'plain', installed: false, isNew: isRefusedForGood })
}

interface FormStart {
  form: FormName
  installed: boolean
  /** True if this form hasn't worked before. The next start begins with it once a window has opened in it. */
  isNew: boolean
}

async function start(
  options: RuntimeOptions,
  { form, installed, isNew }: FormStart,
  called: CalledBrowser | null = null,
): Promise<Runtime> {
  const { place } = options
  const { memory, headless } = place
  const isolated = form === 'isolated'
  const pageOrigin = isolated ? ISOLATED_ORIGIN : PLAIN_ORIGIN
  const { pipe, port } = called ?? (await callBrowser(place, form, installed))
  const cornerButtons = findCornerButtons()

  const server = new ShellServer(options.schemes.app, options.devUrl, options.readAsset)
  server.listen(port)
  server.beginsEarly = isolated && installed
  const releaseFirst = server.holdPages()
  void pipe.exited.then(() => server.close())
  options.whileStarting?.()
  if (options.readFirstFiles) server.prepare(options.readFirstFiles)
  const { root } = pipe
  let markPainted = () => {}
  if (memory.scheme === 'dark' && isolated && installed && !headless)
    coverUntilPainted(pipe.pid, new Promise<void>(resolve => (markPainted = resolve)))

  const answers = new Map<string, Answer>()
  const windows = new Windows(pipe, pageOrigin, answers, () => guests.haveFocus())
  const guests = new GuestPages(
    pipe,
    place.userDataDir,
    () => windows.readFocus(),
    isFull =>
      void windows
        .front()
        ?.followPage(isFull)
        .catch(() => {}),
  )
  server.answerPrivate = answerPrivately(server, options.schemes, pageOrigin, frame => windows.byFrame(frame))

  async function findFirst(): Promise<Target> {
    const guard = new NavigationGuard(root, (frame, url) => guests.isLedToFile(frame, url))
    await interceptPrivateAddresses(
      pipe,
      server,
      frame => windows.initiatorOf(frame),
      (frame, from, url) => {
        const may = guard.mayGo(frame, from, url)
        if (!may && !isPrivate(new URL(url))) guests.handOn(frame, url)
        return may
      },
      (frame, method) => guests.mayLoad(frame, method),
      (frame, site) => guests.signIn(frame, site),
    )
    await root.send('Target.setDiscoverTargets', { discover: true, filter: [{}] })
    const found = windows.next()
    if (isolated && !installed) {
      await installApplication(pipe)
      await launchWindow(pipe, form, '/', place)
    }
    // If the application is missing in its profile, the browser runs without a window.
    return installed ? Promise.race([found, findApplication(pipe).then(() => found)]) : found
  }
  const version = root.send<{ product: string }>('Browser.getVersion')
  version.catch(() => {})
  let first: Target | null = await findFirst().catch(async (error: Error) => {
    const ended = pipe.hasEnded
    pipe.kill()
    await pipe.exited
    // If the application is unknown, the browser exits without an error.
    const refused = isolated && (installed || !ended) && !findRule(error.message)
    throw refused ? new FormRefusedError(`No isolated application: ${error.message}`) : error
  })
  pipe.noteWindow()
  const { product } = await version
  const features = { guestPages: isolated, cornerButtons: await cornerButtons }
  for (const name of ['clipboard-read', 'clipboard-write', 'notifications'])
    root.post('Browser.setPermission', { permission: { name }, setting: 'granted', origin: pageOrigin })

  answers.set('runtime:filePath', (from, slot: never) => readFilePath((from as BrowserWindow).session, slot))
  offerFilePicker(async choice => {
    const front = windows.front()
    return front && pickFiles(front.session, choice)
  })

  async function openWindow(name: string, path: string): Promise<BrowserWindow> {
    const target = first
    first = null
    const release = target ? releaseFirst : server.holdPages()
    try {
      const opened = target ?? (await nextWindow(path))
      const window = await windows.adopt(
        opened,
        name,
        options.preload(name, features),
        memory.scheme,
        release,
      )
      if (isNew && target) memory.setForm(form)
      window.events.once('painted', () => markPainted())
      window.events.on('scheme', scheme => memory.setScheme(scheme as 'light' | 'dark' | null))
      // Without an isolated web app, the page was requested before the bridge was ready, so it is loaded again.
      if (!isolated) window.session.post('Page.navigate', { url: `${PLAIN_ORIGIN}${path}` })
      return window
    } finally {
      release()
    }
  }
  async function nextWindow(path: string): Promise<Target> {
    const found = windows.next()
    await launchWindow(pipe, form, path, place)
    return found
  }
  /** Windows are opened one after another, so that each name gets its own. */
  let opening: Promise<unknown> = Promise.resolve()
  let endpoint: Promise<string> | null = null

  return {
    features,
    browserVersion: product,
    async openWindow({ name, path, size, minimum = { width: 0, height: 0 }, isFixed = false }) {
      const next = opening.then(() => openWindow(name, path))
      opening = next.catch(() => {})
      const window = await next
      windows.closeOthers()
      window.setMinimum(minimum, isFixed)
      if (size && !headless) await window.setBounds(size)
      return window
    },
    handle: (channel, answer) => void answers.set(channel, answer),
    guest: id => guests.get(id),
    onGuest: listener => guests.onGuest(listener),
    keepSignIns: () => guests.keepSignIns(),
    testEndpoint: () => (endpoint ??= openTestEndpoint(pipe)),
    async quit() {
      root.post('Browser.close')
      const forced = setTimeout(() => pipe.kill(), QUIT_MS)
      await pipe.exited
      clearTimeout(forced)
    },
    exited: pipe.exited,
  }
}
