import { WANTS_TO_STAY } from '@shared/browser-views.ts'
import { guardFrameKeys, isBrowserCommand } from './browser/browser-keys.ts'
import type { BrowserPipe, BrowserSession } from './browser/browser-pipe.ts'
import {
  askBeforeLeaving,
  keepLinks,
  keepMenu,
  reportBlocked,
  reportFocusMoves,
  reportFullScreen,
  reportPresses,
  reportTitle,
  reportWriting,
} from './browser/own-frames.ts'

// Name of the isolated world in which these scripts run. The page's own scripts can't access it.
const WORLD = 'orvo-keys'
const REPORT = 'orvoKey'
const PRESSED = 'pressed'
const RENAMED = 'renamed'
const WRITTEN = 'written'
const FULL_SCREEN = 'fullScreen '
const FOCUS_MOVED = 'focusMoved'
const BLOCKED = 'blocked '

/** Message of the dialog that asks whether a page with unsaved changes may be left. */
export const LEAVING = 'orvo:leaving'

/** A shortcut that an embedded page didn't use. */
export interface UnusedKeys {
  key: string
  code: string
  keyCode: number
  ctrlKey: boolean
  metaKey: boolean
  altKey: boolean
  shiftKey: boolean
  repeat: boolean
}

interface FrameGuard {
  topFrame: boolean
  unused?: (keys: UnusedKeys) => void
  pressed?: () => void
  /** The focus has entered or left the page or one of its frames. */
  focusMoved: () => void
  renamed?: () => void
  written?: () => void
  fullScreen?: (isFull: boolean) => void
  /** The page's policy has kept it from loading this address. */
  blocked?: (url: string) => void
  /** Common start of the host names whose clicks and keys are reported. */
  pressHost?: string
  /** Called with the session of each process that renders a part of the page. */
  meet?: (session: BrowserSession) => void
}

/**
 * Keeps browser shortcuts from acting on our window while an embedded page or one of its nested frames has the focus. `topFrame`:
 * also for the page itself.
 */
export async function guardKeys(
  pipe: BrowserPipe,
  session: BrowserSession,
  guard: FrameGuard,
): Promise<void> {
  const {
    topFrame,
    unused,
    pressed,
    focusMoved,
    renamed,
    written,
    fullScreen,
    blocked,
    pressHost = '',
  } = guard
  guard.meet?.(session)
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== REPORT) return
    if (payload === PRESSED) pressed?.()
    else if (payload === RENAMED) renamed?.()
    else if (payload === WRITTEN) written?.()
    else if (String(payload).startsWith(FULL_SCREEN)) fullScreen?.(payload === `${FULL_SCREEN}true`)
    else if (payload === FOCUS_MOVED) focusMoved()
    else if (String(payload).startsWith(BLOCKED)) blocked?.(String(payload).slice(BLOCKED.length))
    else unused?.(JSON.parse(String(payload)) as UnusedKeys)
  })
  // A frame of another site has its own process and session.
  session.on('Target.attachedToTarget', ({ sessionId }) => {
    guardKeys(pipe, pipe.session(String(sessionId)), { ...guard, topFrame: true }).catch(() => {})
  })
  const source = `{
    const report = text => globalThis.${REPORT}?.(text);
    (${String(reportFocusMoves)})(() => report('${FOCUS_MOVED}'));
    if (${Boolean(pressed)} && location.hostname.startsWith('${pressHost}'))
      (${String(reportPresses)})(() => report('${PRESSED}'));
    if (${Boolean(written)}) (${String(reportWriting)})(() => report('${WRITTEN}'));
    if (${Boolean(blocked)}) (${String(reportBlocked)})(url => report('${BLOCKED}' + url));
    if (${Boolean(renamed)} && window === top) {
      (${String(reportTitle)})(() => report('${RENAMED}'));
      (${String(askBeforeLeaving)})(() => ${WANTS_TO_STAY}, '${LEAVING}');
    }
    if (${Boolean(fullScreen)} && window === top)
      (${String(reportFullScreen)})(isFull => report('${FULL_SCREEN}' + isFull));
    if (${topFrame} || window !== top) {
      (${String(keepLinks)})();
      (${String(keepMenu)})();
      (${String(guardFrameKeys)})(${String(isBrowserCommand)}, report);
    }
  }`
  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: REPORT, executionContextName: WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source,
      worldName: WORLD,
      runImmediately: true,
    }),
    session.send('Target.setAutoAttach', {
      autoAttach: true,
      // Pausing would also stop workers, which are never resumed.
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: 'iframe' }],
    }),
  ])
}
