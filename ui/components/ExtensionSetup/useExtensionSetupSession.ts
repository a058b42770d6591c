/*
 * Opens a setup frame in the backend and sends requests through it one at a time. Opening is the
 * first entry of the queue, so a request made right away waits until there is a token. Each reply
 * to an action replaces the draft and the readiness, and failures of `action` and `finish` end up
 * in `error`. When the scope ends, queued work is rejected and the frame is closed.
 */
import type { ExtensionFrameSession } from '@shared/contract/extensions.ts'
import { toErrorMessage } from '@shared/errors.ts'
import type { ExtensionSetupDraft } from '@shared/extensions/settings.ts'
import { computed, onScopeDispose, ref, type Ref, type ShallowRef, shallowRef } from 'vue'
import { closeExtensionFrame } from '@/components/ExtensionPane/useExtensionFrame.ts'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { withLocalEdits } from '@/store/extensions/local-edits.ts'
import type { ExtensionSettingsDraftHandle } from '@/store/extensions/settings-draft.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface ExtensionSetupSession extends ExtensionSettingsDraftHandle {
  session: ShallowRef<ExtensionFrameSession | null>
  ready: Ref<boolean>
  setup: (method: string, args?: unknown) => Promise<unknown>
  finish: () => Promise<void>
}

/**
 * Any other method clears `ready` as soon as it is called, before its turn in the queue. It stays
 * false until a reply says otherwise, also if the request fails.
 */
const CHANGES_NOTHING = ['inspect', 'setReady', 'beginSetup', 'validateRequest']

/** Session of an extension's setup. Its changes are only applied when it is finished. */
export function useExtensionSetupSession(installationId: string, isSchema: boolean): ExtensionSetupSession {
  const { extensions } = useVelmora().state
  const session = shallowRef<ExtensionFrameSession | null>(null)
  const draft = shallowRef<ExtensionSetupDraft | null>(null)
  const local = withLocalEdits(draft)
  const ready = ref(false)
  const error = ref('')
  const pending = ref(0)
  let isDisposed = false
  // Tail of the queue. It never rejects, as `enqueue` stores it with the failure caught.
  let last: Promise<unknown> = Promise.resolve()

  /** Runs requests one after the other, since a frame may send them faster than the backend answers. */
  function enqueue<T>(work: () => Promise<T>): Promise<T> {
    // Counts waiting work too: with two requests queued it goes 2, 1, 0, and `busy` ends at 0.
    pending.value++
    const done = last
      .then(() => {
        // Checked when the turn comes, because the scope may end while the request waits.
        if (isDisposed) throw new Error('Frame closed')
        return work()
      })
      .finally(() => pending.value--)
    // One failure must not stop the requests behind it. The caller still gets it through `done`.
    last = done.catch(() => {})
    return done
  }
  function tell(failure: unknown): void {
    if (!isDisposed) error.value = toErrorMessage(failure)
  }
  function requireToken(): string {
    if (!session.value) throw new Error('Frame closed')
    return session.value.token
  }
  function closeDialog(): void {
    // The dialog may show another extension by now, which must stay open.
    if (!isDisposed && extensions.setupTarget === installationId) extensions.setupTarget = null
  }

  function setup(method: string, args?: unknown): Promise<unknown> {
    if (!CHANGES_NOTHING.includes(method)) ready.value = false
    return enqueue(async () => {
      // Read inside the queue, since the frame may still be opening when `setup` is called.
      const token = requireToken()
      if (method === 'validateRequest')
        return invokeBackend('extensions_setup_validate', { token, input: args })
      const given = (args ?? null) as Record<string, unknown> | null
      const next = await invokeBackend('extensions_setup_action', { token, method, args: given })
      // An empty reply leaves the last draft in place.
      if (next && !isDisposed) {
        draft.value = next
        ready.value = next.ready
      }
      if (method === 'abort') closeDialog()
      return next
    })
  }

  void enqueue(async () => {
    const opened = await invokeBackend('extensions_setup_open', { installationId })
    // The dispose hook has already run and found no session, so the frame has to be closed here.
    if (isDisposed) closeExtensionFrame(opened.token)
    else session.value = opened
  })
    .then(() => (isSchema && !isDisposed ? setup('beginSetup') : undefined))
    .catch(tell)
  onScopeDispose(() => {
    isDisposed = true
    if (session.value) closeExtensionFrame(session.value.token)
    session.value = null
  })

  return {
    installationId,
    session,
    draft: local.draft,
    isEdited: local.isEdited,
    ready,
    error,
    busy: computed(() => pending.value > 0),
    setup,
    async action(method, fields = {}) {
      error.value = ''
      await local.keep(method, fields, () => setup(method, fields)).catch(tell)
      return !error.value
    },
    async finish() {
      error.value = ''
      // Waits for changes that are still queued. The dialog closes after the backend has accepted,
      // so a failure leaves it open with its message.
      await enqueue(async () => {
        await invokeBackend('extensions_setup_finish', { token: requireToken() })
        closeDialog()
      }).catch(tell)
    },
  }
}
