/*
 * Tests the path of a screenshot from the request through the capture to its destination, and the
 * global shortcut. Before each test, a fake backend is given answers for the saves and the page is
 * opened; only then is the tested module imported. Tests replace `capture` to control when and how
 * a capture ends.
 */
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { FakeBackend } from '../app/fake-adapter.ts'

/**
 * `vi.mock` is moved above the other code, so the function it uses must be hoisted too.
 */
const tell = vi.hoisted(() => vi.fn())
vi.mock('@/platform/toast-queue.ts', () => ({ useToastQueue: () => ({ add: tell }) }))

let screenshots: typeof import('./annotated-screenshots.ts')
const inLibrary: string[] = []
let capture: (mode: string, withoutWindow: boolean) => Promise<object>
const image = { dataBase64: 'AAAA', width: 2, height: 2 }
const taken = async (mode: string) => ({ mode, name: 'a.png', path: '/a.png', width: 2, height: 2 })

beforeEach(async () => {
  vi.stubGlobal('requestAnimationFrame', (drawn: () => void) => setTimeout(drawn))
  const backend = new FakeBackend()
  // Numbers the saved files from 1 in each test, which gives paths such as `/library/1.png`.
  let saved = 0
  backend.answers.save_annotated_screenshot = ({ name }: { name: string }) => ({
    id: `${++saved}`,
    name,
    path: `/library/${saved}.png`,
    mimeType: 'image/png',
    size: 3,
  })
  backend.answers.save_library_screenshot = ({ draft, projectId }: Record<string, { path: string }>) => {
    inLibrary.push(draft!.path)
    const item = { ...draft, type: 'screenshot', projectId }
    return { projects: [], dashboards: [], automations: [], templates: [], libraryItems: [item] }
  }
  await backend.openPage()
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  capture = taken
  // The adapter looks up `capture` on each call, so a test can replace it after this setup.
  Object.assign(getActivePlatformAdapter(), {
    screenshot: { capture: (mode: string, without: boolean) => capture(mode, without) },
  })
  screenshots = await import('./annotated-screenshots.ts')
})

test('screenshots without a target are kept in the library, and queued in order for the next composer', async () => {
  for (let index = 0; index < 2; index++) {
    // No session has this key, so the target becomes null and the screenshot goes to the queue.
    screenshots.requestCapture('ai:gone')
    await screenshots.captureWithMode('screen')
    await screenshots.saveAnnotatedScreenshot(image)
  }
  expect(tell).toHaveBeenLastCalledWith(expect.objectContaining({ title: 'Screenshot saved' }))
  expect(inLibrary).toEqual(['/library/1.png', '/library/2.png'])
  const given: AiAttachment[] = []
  expect(screenshots.attachQueuedScreenshotsTo(one => given.push(one))).toBe(2)
  expect(given.map(({ path }) => path)).toEqual(['/library/1.png', '/library/2.png'])
  expect(screenshots.useAnnotatedScreenshots().queuedScreenshots).toEqual([])
})

test('a new request doesn’t change the target of the screenshot being annotated', async () => {
  const given: string[] = []
  screenshots.requestCaptureTo(({ name }) => given.push(name))
  await screenshots.captureWithMode('zone')
  // Ignored while the annotator is open, so the first target stays.
  screenshots.requestCapture()
  expect(screenshots.useAnnotatedScreenshots().modePickerOpen).toBe(false)
  await screenshots.saveAnnotatedScreenshot(image)
  expect(given).toEqual(['annotated-a.png'])
})

test('a late capture is ignored after a new request, and a failed one reopens the mode picker', async () => {
  const state = screenshots.useAnnotatedScreenshots()
  let answer: (() => void) | undefined
  capture = mode => new Promise(resolve => (answer = () => resolve(taken(mode))))
  screenshots.requestCapture()
  const late = screenshots.captureWithMode('screen')
  // The capture starts only after a drawn frame and a pause of 250 ms. Without this wait, `answer`
  // would still be undefined.
  await expect.poll(() => answer).toBeDefined()
  // Raises the request number, so the reply that follows belongs to an older request.
  screenshots.requestCapture()
  answer!()
  await late
  expect([state.annotationOpen, state.modePickerOpen]).toEqual([false, true])

  capture = () => Promise.reject(new Error('No screen.'))
  await screenshots.captureWithMode('screen')
  expect([state.modePickerOpen, state.captureError]).toEqual([true, 'No screen.'])
})

test('presses of the global shortcut in quick succession count as one', () => {
  // 1500 comes 500 ms after the accepted press and is ignored. It doesn't restart the pause, so
  // 1750 is measured from 1000: exactly 750 ms, which is enough.
  expect([1000, 1500, 1750].map(time => screenshots.handleGlobalShortcutTrigger(time))).toEqual([
    true,
    false,
    true,
  ])
})

test('the app window is left out of the screenshot only if the shortcut was pressed in another program', async () => {
  const without: boolean[] = []
  capture = (mode, withoutWindow) => {
    without.push(withoutWindow)
    return taken(mode)
  }
  screenshots.handleGlobalShortcutTrigger(5000, true)
  await screenshots.captureWithMode('screen')
  // An open annotator would block the next request, and the mark of the first press would remain.
  screenshots.closeAnnotator()
  screenshots.requestCapture()
  await screenshots.captureWithMode('screen')
  expect(without).toEqual([true, false])
})

test('after a refused shortcut, the previous one is registered again when chosen', async () => {
  const { getActivePlatformAdapter } = await import('@/platform/backend-bridge.ts')
  const handed: (string | null)[] = []
  getActivePlatformAdapter().screenshot.setGlobalShortcut = async binding => {
    handed.push(binding)
    if (binding === 'Mod+T') throw new Error('Taken.')
  }
  for (const binding of ['Mod+A', 'Mod+A', 'Mod+T', 'Mod+A'])
    await screenshots.syncGlobalShortcutBinding(binding)
  // The second `Mod+A` equals the registered shortcut and is skipped. The refusal of `Mod+T`
  // clears what is known to be registered, so the last `Mod+A` is handed over again and its
  // success removes the error.
  expect(handed).toEqual(['Mod+A', 'Mod+T', 'Mod+A'])
  expect(screenshots.useAnnotatedScreenshots().globalShortcutError).toBeNull()
})
