import type { SidecarBridge } from '@shared/bridge-channels.ts'
import type { UpdateStatus } from '@shared/update-types.ts'
import { APP_VERSION } from '@shared/version.ts'
import type { RemoteConnection } from './remote-connection.ts'

const NO_UPDATES: UpdateStatus = {
  state: 'unsupported',
  supported: false,
  version: null,
  percent: null,
  message: null,
  lastCheckedAt: null,
}
const never = () => () => {}
const nothing = async () => {}
const none = async () => null
const no = async () => false

/** Replaces the desktop's host program in a browser on another device. What a browser can't do is left out. */
export function createRemoteBridge(connection: RemoteConnection): SidecarBridge {
  const { clipboard } = navigator
  const updates = async () => NO_UPDATES
  return {
    isRemote: true,
    platform: 'remote',
    invoke: (command, payload) => connection.invoke(command, payload),
    onEvent: listener => connection.onEvent(listener),
    onHealth: listener => connection.onHealth(listener),
    getHealth: async () => connection.health,
    getVersion: async () => APP_VERSION,
    updates: { getStatus: updates, check: updates, install: updates, onStatus: never },
    showNotification: nothing,
    files: { getPathForFile: none },
    screenshot: { setGlobalShortcut: none, onActivated: never },
    clipboard: {
      readText: () => clipboard.readText(),
      writeText: text => clipboard.writeText(text),
      writeImage: () => Promise.reject(new Error('Images can only be copied on the computer itself.')),
      readImage: none,
    },
    dialog: { open: none, save: none },
    openExternal: async url => void window.open(url, '_blank', 'noopener'),
    appLinks: { takePending: async () => [], onLink: never },
    window: {
      frame: { cornerButtons: { start: 0, end: 0 }, movedByPage: false, isShown: true },
      isMaximized: async () => true,
      isFullscreen: no,
      isFocused: async () => document.hasFocus(),
      minimize: nothing,
      toggleMaximize: nothing,
      close: nothing,
      answerClose: nothing,
      onCloseRequested: never,
      setFullscreen: nothing,
      setZoomFactor: nothing,
      setNativeTheme: nothing,
      reload: async () => location.reload(),
      toggleDevTools: nothing,
      quit: nothing,
      setTouchEmulation: no,
      onResized: never,
      onFocusChanged(listener) {
        const tell = () => listener(document.hasFocus())
        window.addEventListener('focus', tell)
        window.addEventListener('blur', tell)
        return () => {
          window.removeEventListener('focus', tell)
          window.removeEventListener('blur', tell)
        }
      },
    },
  }
}
