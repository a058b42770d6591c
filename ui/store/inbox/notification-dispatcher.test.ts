/*
 * Checks that the dispatcher shows the notification for a finished script even though the inbox
 * notifier never answers. The platform adapter, the sound and the notifier are stubs.
 */
import { expect, test, vi } from 'vitest'
import { setActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import type { PlatformAdapter } from '@/platform/platform-adapter.ts'
import { createAppState } from '../app/state.ts'
import { createNotificationDispatcher } from './notification-dispatcher.ts'
import { type InboxNotifier, setInboxNotifier } from './notifier-slot.ts'

vi.mock('./notification-sound.ts', () => ({ playNotificationSound: () => {} }))

test('the end of a script is reported at once, without waiting for an inbox item', async () => {
  const show = vi.fn()
  setActivePlatformAdapter({
    app: { hasBackend: true },
    backend: { invoke: async () => ({ title: 'dev', body: 'Script finished' }) },
    window: { isFocused: async () => false, onFocusChanged: () => () => {} },
    notification: { supported: true, isPermissionGranted: async () => true, show },
  } as unknown as PlatformAdapter)
  const state = createAppState()
  const dispatcher = createNotificationDispatcher(state)
  dispatcher.init()
  // This promise never settles. If the dispatcher awaited `send` before showing the notification,
  // the test couldn't pass.
  const noItem = () => new Promise<never>(() => {})
  setInboxNotifier(state, { isEnabled: () => true, send: noItem } as unknown as InboxNotifier)
  await dispatcher.notifySessionExit({ sessionId: 's', code: 0, success: true }, 'script:dev')
  // Title and body are the ones that the stubbed `invoke` returns, and the inbox key is the one
  // passed to `notifySessionExit`.
  expect(show).toHaveBeenCalledWith('dev', 'Script finished', { inboxKey: 'script:dev' }, undefined)
})
