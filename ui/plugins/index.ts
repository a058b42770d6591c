/*
 * Sets up the page's plugins one after another, each with the Vue app. The platform adapter comes
 * first, and the toast queue follows, because `useToastQueue` throws until the queue is installed.
 * A new plugin goes into the list after those whose setup it needs.
 */
import type { App } from 'vue'
import { installToastQueue } from '@/platform/toast-queue.ts'
import { installAppLinks } from './app-links.ts'
import { containMadeUpPresses } from './made-up-presses.ts'
import { modalFocusFrameRevealPlugin } from './modal-focus-frame-reveal.ts'
import { installTrustQuestions } from './trust-questions.ts'
import { installClientTools } from './client-tools.ts'
import { installPaletteCommands } from './palette-commands.ts'
import { installPlatformAdapter } from './platform-adapter.ts'
import { installColors } from './settings-effects.ts'
import { installStorageNotices } from './storage-notices.ts'
import { clickAfterSlips } from './slipped-presses.ts'
import { sayToasts } from './spoken-toasts.ts'
import { installUpdateNotices } from './update-notices.ts'
import { installWindowKeys } from './window-keys.ts'

/** Plugins that are set up before the page is shown. The order matters, because some use earlier ones. */
const plugins: ((app: App) => void)[] = [
  installPlatformAdapter,
  installToastQueue,
  sayToasts,
  installColors,
  installAppLinks,
  installClientTools,
  installPaletteCommands,
  installStorageNotices,
  installTrustQuestions,
  installUpdateNotices,
  modalFocusFrameRevealPlugin,
  containMadeUpPresses,
  clickAfterSlips,
  installWindowKeys,
]

export function installPlugins(app: App): void {
  // Nothing is awaited, and an error thrown by one plugin keeps the later ones from being
  // installed.
  for (const install of plugins) install(app)
}
