import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { installedAppId, ISOLATED_ORIGIN, PLAIN_ORIGIN } from './app-identity.ts'
import { BrowserPipe, type Params } from './browser-pipe.ts'
import { findBrowser } from './find-browser.ts'
import { GuestPages } from './guests.ts'
import { answerWith, toWebRequest } from './http-answers.ts'
import { openPageTransport, preparePage } from './page-transport.ts'
import { BUS_HOST, interceptPrivateAddresses, schemeOfHost, schemeOrigin } from './private-addresses.ts'
import { type PrivateRequest, SHELL_HOST, ShellServer } from './shell-server.ts'
import { openTestEndpoint } from './test-endpoint.ts'
import type { AppWindow, Initiator, Runtime, RuntimeOptions } from './types.ts'
import { BINDING, BrowserWindow } from './window.ts'

const FIRST_WINDOW_MS = 10_000
const QUIET = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-default-apps',
  '--disable-domain-reliability',
  '--password-store=basic',
  // Without it a bar about unusual settings covers the page's own title bar.
  '--test-type',
]
const SPLASH = 'data:text/html,<title>Orvo</title><body style="background:%2318181b">'

interface Target {
  targetId: string
  type: string
  url: string
  title: string
}

/** The browser keeps what it installs for the person apart from their own menu, but still finds their fonts. */
function browserEnvironment(userDataDir: string): NodeJS.ProcessEnv {
  const data = join(userDataDir, 'xdg-data')
  mkdirSync(data, { recursive: true })
  const fonts = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'fonts')
  if (existsSync(fonts) && !existsSync(join(data, 'fonts'))) symlinkSync(fonts, join(data, 'fonts'))
  return { ...process.env, XDG_DATA_HOME: data }
}

export async function startRuntime(options: RuntimeOptions): Promise<Runtime> {
  const { userDataDir } = options
  const browser = options.browserPath ?? findBrowser()
  mkdirSync(userDataDir, { recursive: true, mode: 0o700 })
  const server = new ShellServer(options.schemes.app, options.devUrl)
  await server.listen()

  const refused = join(userDataDir, 'plain-form')
  const installed = join(userDataDir, 'installed')
  let isolated = process.env.ORVO_WINDOW_FORM !== 'plain' && !existsSync(refused)
  const manifestId = `${ISOLATED_ORIGIN}/`
  const direct = isolated && existsSync(installed)
  const pipe = new BrowserPipe(
    browser,
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${userDataDir}`,
      ...QUIET,
      '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,DesktopPWAsWindowControlsOverlayWithNoToggle',
      '--disable-features=LocalNetworkAccessChecks,Translate,MediaRouter',
      `--host-resolver-rules=MAP ${SHELL_HOST}:80 127.0.0.1:${server.port}`,
      ...(options.headless ? ['--headless=new', '--window-size=1280,800'] : []),
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      direct ? `--app-id=${installedAppId(manifestId)}` : `--app=${SPLASH}`,
    ],
    browserEnvironment(userDataDir),
  )

  const answers = new Map<string, (from: AppWindow, ...args: never[]) => unknown>()
  const windows = new Map<string, BrowserWindow>()
  const targets = new Map<string, Target>()
  const guests = new GuestPages(pipe)
  const expected: { name: string; opened: (window: BrowserWindow) => void }[] = []
  const features = () => ({ guestPages: isolated, titleBarOverlay: isolated })
  const pageOrigin = () => (isolated ? ISOLATED_ORIGIN : PLAIN_ORIGIN)

  async function adopt(target: Target, name: string): Promise<BrowserWindow> {
    const { sessionId } = await pipe.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId: target.targetId,
      flatten: true,
    })
    const window = new BrowserWindow(name, target.targetId, sessionId, pipe, pageOrigin(), answers)
    windows.set(target.targetId, window)
    const source = `(()=>{
      const post = window.${BINDING}; delete window.${BINDING};
      if (window !== top || location.origin !== ${JSON.stringify(pageOrigin())} || !post) return;
      const transport = (${String(openPageTransport)})(post, 'https://${BUS_HOST}/');
      (${String(preparePage)})(transport.send);
      ${options.preload(name, features())}
    })()`
    await Promise.all([
      pipe.send('Page.enable', {}, sessionId),
      pipe.send('Runtime.enable', {}, sessionId),
      pipe.send('Inspector.enable', {}, sessionId),
      pipe.send('Runtime.addBinding', { name: BINDING }, sessionId),
      pipe.send('Page.addScriptToEvaluateOnNewDocument', { source }, sessionId),
    ])
    server.releasePages()
    return window
  }

  function isOurs({ type, url }: Target): boolean {
    return (type === 'app' || type === 'page') && (url === pageOrigin() || url.startsWith(`${pageOrigin()}/`))
  }
  function meet(target: Target): void {
    targets.set(target.targetId, target)
    if (windows.has(target.targetId)) return
    if (isOurs(target) && expected.length) {
      const { name, opened } = expected.shift()!
      void adopt(target, name).then(opened)
    } else if (target.type === 'page' && /^https?:/.test(target.url)) {
      // A window that the browser opened by itself: the address belongs into the person's own browser.
      pipe.post('Target.closeTarget', { targetId: target.targetId })
      for (const window of windows.values()) {
        window.events.emit('openUrl', target.url)
        break
      }
    }
  }
  pipe.on('Target.targetCreated', ({ targetInfo }) => meet(targetInfo as Target))
  pipe.on('Target.targetInfoChanged', ({ targetInfo }) => meet(targetInfo as Target))
  pipe.on('Target.targetDestroyed', ({ targetId }) => {
    targets.delete(String(targetId))
    windows.get(String(targetId))?.markGone()
    windows.delete(String(targetId))
  })

  function initiatorOf(frameId: string): Initiator {
    const target = targets.get(frameId)
    if (windows.has(frameId)) return { kind: 'window', origin: 'app://bundle' }
    const kind = target?.type === 'webview' ? 'guest' : target?.type === 'iframe' ? 'frame' : 'unknown'
    return { kind, origin: schemeOrigin(target?.url ?? '', pageOrigin()) }
  }
  const open = { 'access-control-allow-origin': '*', 'cross-origin-resource-policy': 'cross-origin' }
  server.answerPrivate = ({ host, path, from, request, response }: PrivateRequest) => {
    if (host === BUS_HOST) {
      const query = new URL(path, 'http://bus').searchParams
      const window = [...windows.values()].find(({ link }) => link?.page === query.get('page')) ?? newest()
      if (from.kind !== 'window' || !window) return void response.writeHead(403).end()
      response.writeHead(200, {
        ...open,
        'content-type': 'application/octet-stream',
        'cache-control': 'no-store',
      })
      if (!window.pageLink(query.get('page')!).open(response, Number(query.get('from')))) response.end()
      return
    }
    const found = schemeOfHost(host)
    if (!found) return void response.writeHead(404).end()
    const { scheme, authority } = found
    if (scheme === 'app' && !isolated) {
      void server.servePage(request, response, path, from, plainPolicy())
      return
    }
    const asked = toWebRequest(request, response, `${scheme}://${authority}${path}`)
    void Promise.resolve(options.schemes[scheme](asked, from))
      .catch(error => {
        console.error(`[window] ${scheme} request failed:`, error)
        return new Response(null, { status: 500 })
      })
      .then(answer => answerWith(response, answer, open))
  }
  const newest = () => [...windows.values()].findLast(({ link }) => link === null)

  await interceptPrivateAddresses(pipe, server, initiatorOf)
  const firstWindow = new Promise<BrowserWindow>(opened => expected.push({ name: 'main', opened }))
  await pipe.send('Target.setDiscoverTargets', { discover: true, filter: [{}] })

  async function install(): Promise<void> {
    const splash = [...targets.values()].find(({ url }) => url.startsWith('data:'))
    if (isolated) {
      try {
        await pipe.send('PWA.install', { manifestId, installUrlOrBundleUrl: `http://${SHELL_HOST}/` })
        await pipe.send('PWA.launch', { manifestId })
        writeFileSync(installed, '')
      } catch (error) {
        console.error('[window] this browser has no isolated applications; browser panes are off.', error)
        isolated = false
        writeFileSync(refused, '')
      }
    }
    if (!isolated) {
      const { targetId } = await pipe.send<{ targetId: string }>('Target.createTarget', {
        url: 'about:blank',
      })
      const target = { targetId, type: 'page', url: PLAIN_ORIGIN, title: '' }
      const { name, opened } = expected.shift()!
      const window = await adopt(target, name)
      await pipe
        .send('Target.attachToTarget', { targetId, flatten: true })
        .then(({ sessionId }) => pipe.send('Page.navigate', { url: `${PLAIN_ORIGIN}/` }, sessionId as string))
      opened(window)
    }
    if (splash) pipe.post('Target.closeTarget', { targetId: splash.targetId })
  }
  if (!direct) await install()
  const started = await Promise.race([
    firstWindow,
    pipe.exited.then(() => null),
    new Promise<null>(resolve => setTimeout(resolve, FIRST_WINDOW_MS, null).unref()),
  ])
  if (!started) {
    // The profile no longer knows the application, so that the next start installs it anew.
    rmSync(installed, { force: true })
    pipe.kill()
    server.close()
    throw new Error('The browser did not open the window.')
  }
  const { product } = await pipe.send<{ product: string }>('Browser.getVersion')
  for (const name of ['clipboard-read', 'clipboard-write', 'notifications'])
    pipe.post('Browser.setPermission', { permission: { name }, setting: 'granted', origin: pageOrigin() })
  void pipe.exited.then(() => {
    for (const window of windows.values()) window.markGone()
    server.close()
  })

  answers.set('runtime:filePath', (from, slot: never) => (from as BrowserWindow).filePath(slot))
  let first: BrowserWindow | null = started

  return {
    features: features(),
    browserVersion: product,
    async openWindow({ name, path, size, minWidth = 0, minHeight = 0 }) {
      let window = first
      first = null
      if (!window) {
        const opened = new Promise<BrowserWindow>(resolve => expected.push({ name, opened: resolve }))
        server.holdPages()
        if (isolated) await pipe.send('PWA.launch', { manifestId, url: `${ISOLATED_ORIGIN}${path}` })
        else await pipe.send('Target.createTarget', { url: `${PLAIN_ORIGIN}${path}`, newWindow: true })
        window = await opened
      }
      window.setMinimum(minWidth, minHeight)
      if (!options.headless) await window.setBounds(size)
      return window
    },
    handle: (channel, answer) => void answers.set(channel, answer),
    guest: id => guests.get(id),
    onGuest: listener => guests.onGuest(listener),
    testEndpoint: () => openTestEndpoint(pipe),
    async quit() {
      pipe.post('Browser.close')
      const forced = setTimeout(() => pipe.kill(), 3000)
      await pipe.exited
      clearTimeout(forced)
    },
    exited: pipe.exited,
  } satisfies Runtime

  /** The plain form gets the policy that the isolated form brings by itself, so that both behave alike. */
  function plainPolicy(): Record<string, string> {
    const own = `'self' ${PLAIN_ORIGIN}`
    return {
      ...open,
      'content-security-policy': [
        `default-src ${own}`,
        `script-src ${own} 'wasm-unsafe-eval'`,
        `style-src ${own} 'unsafe-inline'`,
        'img-src * data: blob:',
        'media-src * data: blob:',
        `font-src ${own} data: blob:`,
        `connect-src ${own} https: wss: ws: data: blob:`,
        `worker-src ${own}`,
        'frame-src https: blob: data:',
        "object-src 'none'",
        "base-uri 'none'",
        "require-trusted-types-for 'script'",
      ].join('; '),
      'cross-origin-opener-policy': 'same-origin',
      'cross-origin-embedder-policy': 'require-corp',
    }
  }
}

export type { Params }
