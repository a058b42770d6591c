import { newAttachmentId } from '@shared/ai/ids.ts'
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import type { LibraryItemOrigin, ScreenshotDraft } from '@shared/contract/library.ts'
import type { ScreenshotCapture, ScreenshotCaptureMode } from '@shared/contract/screenshots.ts'
import type { LibraryItem } from '@shared/contract/workspace.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { shallowReactive } from 'vue'
import { isOmpAgentId } from '@/model/agents/agents.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import { getActivePlatformAdapter, invokeBackend, isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { frameDrawn } from '@/platform/frame-drawn.ts'
import { leaveFullScreen } from '@/platform/guest-views.ts'
import { useVelmora } from '../useVelmora.ts'

export interface ScreenshotLibraryTarget {
  projectId: string | null
  origin: LibraryItemOrigin
  onSaved: (item: LibraryItem) => void
}
/** Destination of a screenshot. Null if it waits for the next composer. */
type Target =
  | { sessionKey: string }
  | { attach: (attachment: AiAttachment) => void }
  | { library: ScreenshotLibraryTarget }
  | null
export interface AnnotatedImage {
  dataBase64: string
  width: number
  height: number
}

/** If the system reports the global shortcut again within this time, in milliseconds, both count as one press. */
const SHORTCUT_PAUSE_MS = 750
/**
 * How long a closed mode picker may still be visible on the screen, in milliseconds. Up to 100 ms were measured without a GPU.
 */
const SHOWN_MS = 250
const NOT_IN_LIBRARY = 'Unable to save screenshot to the project Library.'

const screenshots = shallowReactive({
  modePickerOpen: false,
  annotationOpen: false,
  captureSource: null as ScreenshotCapture | null,
  captureError: null as string | null,
  globalShortcutError: null as string | null,
  /** Finished screenshots that belong to no thread yet. The next composer can take them. */
  queuedScreenshots: [] as readonly ScreenshotDraft[],
})
let target: Target = null
/** Whether to leave our own window out of the screenshot, because the shortcut was pressed in another program. */
let isOfAnother = false
/** Number of the latest screenshot request. Results of older ones are ignored, because a desktop may take minutes to reply. */
let latest = 0
let lastPressedAt = -Infinity
/** The shortcut that is registered with the system. Undefined after a failure, which also unregisters the previous one. */
let handedBinding: string | null | undefined = null

const toAttachment = ({ mimeType, name, path, size }: ScreenshotDraft): AiAttachment => ({
  id: newAttachmentId(),
  kind: 'image',
  name,
  mimeType,
  size,
  path,
  dataBase64: null,
  previewUrl: null,
})

/** Returns the session if its agent accepts images, otherwise null. */
function findSession(key: string): PageAiSession | null {
  const session = useVelmora().state.aiSessions[key]
  return session && !isOmpAgentId(session.provider) ? session : null
}
async function saveInLibrary(
  draft: ScreenshotDraft,
  place: { projectId: string | null; origin: LibraryItemOrigin },
): Promise<LibraryItem> {
  const { useLibrary } = await import('../library/library-area.ts')
  const item = await useLibrary().saveLibraryScreenshot(draft, place)
  if (!item) throw new Error(useVelmora().state.error ?? NOT_IN_LIBRARY)
  return item
}
/** A screenshot for a thread is also saved in the library, where the person can find it later. */
function fileWithThread(session: PageAiSession, draft: ScreenshotDraft): void {
  const { cwd, label, projectRootPath, provider, threadId } = session
  const projectId = useVelmora().getProjectForCwd(projectRootPath ?? cwd)?.id ?? null
  const origin = { kind: 'aiThread', threadId, provider, cwd, projectRootPath, label } as const
  saveInLibrary(draft, { projectId, origin }).catch(() => {})
}
function attachToSession(key: string, session: PageAiSession, drafts: readonly ScreenshotDraft[]): void {
  const attachments = [...session.pendingAttachments, ...drafts.map(toAttachment)]
  useVelmora().updateAiSessionComposer(key, { attachments })
  for (const draft of drafts) fileWithThread(session, draft)
}

function open(next: Target, ofAnother = false): void {
  // While a screenshot is being annotated, another one isn't started: it would replace the first. Paired devices can't take any.
  if (screenshots.annotationOpen || isRemoteControlClient()) return
  latest++
  target = next
  isOfAnother = ofAnother
  screenshots.captureError = null
  screenshots.modePickerOpen = true
}
export const requestCapture = (sessionKey?: string): void =>
  open(sessionKey && findSession(sessionKey) ? { sessionKey } : null)
export const requestCaptureTo = (attach: (attachment: AiAttachment) => void): void => open({ attach })
export const requestCaptureToLibrary = (library: ScreenshotLibraryTarget): void => open({ library })
export function closeModePicker(): void {
  screenshots.modePickerOpen = false
}

export async function captureWithMode(mode: ScreenshotCaptureMode): Promise<void> {
  const own = ++latest
  closeModePicker()
  screenshots.captureError = null
  try {
    // Before the screenshot is taken, waits until the menu for choosing its kind has disappeared from the screen. That takes a
    // moment after it is removed.
    await frameDrawn()
    await new Promise(done => setTimeout(done, SHOWN_MS))
    const capture = await getActivePlatformAdapter().screenshot.capture(mode, isOfAnother)
    if (own !== latest) return
    screenshots.captureSource = capture
    screenshots.annotationOpen = true
  } catch (error) {
    if (own !== latest) return
    screenshots.captureError = toErrorMessage(error)
    screenshots.modePickerOpen = true
  }
}
export function closeAnnotator(): void {
  screenshots.annotationOpen = false
  screenshots.captureSource = null
  target = null
}

const saveImage = ({ mode, name }: ScreenshotCapture, image: AnnotatedImage) =>
  invokeBackend('save_annotated_screenshot', { mode, name: `annotated-${name}`, ...image })

export async function saveAnnotatedScreenshot(image: AnnotatedImage): Promise<void> {
  const { captureSource } = screenshots
  if (!captureSource) return
  const saved = await saveImage(captureSource, image)
  if (target && 'library' in target) {
    const { onSaved, ...place } = target.library
    onSaved(await saveInLibrary(saved, place))
  } else if (target && 'attach' in target) target.attach(toAttachment(saved))
  else {
    // If the thread was closed meanwhile, the screenshot waits for the next composer.
    const session = target && findSession(target.sessionKey)
    if (session) attachToSession(target!.sessionKey, session, [saved])
    else {
      // The queue ends with the page, so the screenshot is also saved where it can be found later.
      await saveInLibrary(saved, { projectId: null, origin: { kind: 'manual' } })
      screenshots.queuedScreenshots = [...screenshots.queuedScreenshots, saved]
      useToastQueue().add({
        id: 'screenshot-waits',
        title: 'Screenshot saved',
        description: 'It is in the library. Add it to a prompt with the “+” beside it.',
        icon: 'i-lucide-images',
      })
    }
  }
  closeAnnotator()
}
export async function saveAnnotatedScreenshotToProject(
  image: AnnotatedImage,
  projectId: string,
): Promise<void> {
  const { captureSource } = screenshots
  if (!captureSource) return
  await saveInLibrary(await saveImage(captureSource, image), { projectId, origin: { kind: 'manual' } })
  closeAnnotator()
}

function takeQueue(): readonly ScreenshotDraft[] {
  const queued = screenshots.queuedScreenshots
  screenshots.queuedScreenshots = []
  return queued
}
export function attachQueuedScreenshots(sessionKey: string): number {
  const session = findSession(sessionKey)
  const queued = session ? takeQueue() : []
  if (session && queued.length) attachToSession(sessionKey, session, queued)
  return queued.length
}
export function attachQueuedScreenshotsTo(attach: (attachment: AiAttachment) => void): number {
  const queued = takeQueue()
  for (const draft of queued) attach(toAttachment(draft))
  return queued.length
}

/** Handles a press of the global shortcut. Returns false if the press is ignored, as the system may report it several times. */
export function handleGlobalShortcutTrigger(now = Date.now(), fromOutside = false): boolean {
  if (now - lastPressedAt < SHORTCUT_PAUSE_MS) return false
  lastPressedAt = now
  open(null, fromOutside)
  return true
}
/** Registers the shortcut for screenshots with the system, so that it also works in other programs. */
export async function syncGlobalShortcutBinding(binding: string | null | undefined): Promise<void> {
  const wanted = binding?.trim() || null
  if (wanted === handedBinding) return
  handedBinding = wanted
  // The person may choose another shortcut before this call ends. Its result is then ignored.
  const isCurrent = () => handedBinding === wanted
  try {
    await getActivePlatformAdapter().screenshot.setGlobalShortcut(wanted, async fromOutside => {
      await leaveFullScreen()
      handleGlobalShortcutTrigger(Date.now(), fromOutside)
    })
    if (isCurrent()) screenshots.globalShortcutError = null
  } catch (error) {
    if (!isCurrent()) return
    handedBinding = undefined
    screenshots.globalShortcutError = toErrorMessage(error)
    console.warn('[screenshots] failed to register global shortcut', error)
  }
}

export const useAnnotatedScreenshots = (): Readonly<typeof screenshots> => screenshots
