/*
 * Holds one settings draft for an extension and sends each edit, save or discard to the backend
 * under the id of that draft. All work passes through a queue that starts by opening a draft, so a
 * step always sees the draft that the step before it left. Edits are also shown locally while they
 * wait for their reply. Disposing skips the work that is still queued and has the open draft
 * aborted.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type {
  DraftEditKind,
  ExtensionConfigAction,
  ExtensionSettingsDraft,
} from '@shared/extensions/settings.ts'
import { ref, type Ref, shallowRef } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { withLocalEdits } from './local-edits.ts'

export type DraftActionKind = DraftEditKind | 'abort' | 'commit' | 'inspect'
export interface ExtensionSettingsDraftHandle {
  installationId: string
  /** The settings being edited. Null while they are loaded, also after saving. */
  draft: Readonly<Ref<ExtensionSettingsDraft | null>>
  isEdited: Readonly<Ref<boolean>>
  busy: Readonly<Ref<boolean>>
  error: Readonly<Ref<string>>
  action: (kind: DraftActionKind, fields?: Record<string, unknown>) => Promise<boolean>
}

/** Edits the settings of an extension in a draft that the backend keeps. After saving or discarding it, opens the next draft. */
export function createExtensionSettingsDraft(
  installationId: string,
): ExtensionSettingsDraftHandle & { dispose: () => void } {
  const draft = shallowRef<ExtensionSettingsDraft | null>(null)
  const local = withLocalEdits(draft)
  const busy = ref(false)
  const error = ref('')
  let isDisposed = false
  // End of the queue. It never rejects, because a failed step is turned into an error text, so
  // later steps still run.
  let last: Promise<unknown> = Promise.resolve()

  const ask = (action: ExtensionConfigAction) =>
    invokeBackend('extensions_config', { installationId, action })
  const abort = (draftId: string) => ask({ kind: 'abort', draftId }).catch(() => {})
  async function begin(): Promise<void> {
    const begun = await ask({ kind: 'begin' })
    // The owner was disposed of while the draft was being opened. It had no draft to abort at that
    // time, so the new one is aborted here.
    if (isDisposed && begun) await abort(begun.draftId)
    else draft.value = begun
  }
  /** If the settings were saved elsewhere meanwhile, loads them and applies the person's edits again. */
  async function takeNewer(failure: string): Promise<void> {
    const { draftId } = draft.value!
    // Only a failure whose text contains "Stale" means that the settings changed elsewhere. Any
    // other failure is shown as it is, and the draft stays.
    if (!failure.includes('Stale')) return void (error.value = failure)
    draft.value = await ask({ kind: 'inspect', draftId })
    error.value = 'Settings changed elsewhere; review and save again.'
  }
  async function act(kind: DraftActionKind, fields: Record<string, unknown>): Promise<void> {
    const current = draft.value
    if (!current) return
    const { draftId } = current
    if (kind !== 'commit' && kind !== 'abort') {
      const changed = await ask({ ...fields, kind, draftId } as ExtensionConfigAction)
      // If the reply is empty, the current draft remains.
      if (changed && !isDisposed) draft.value = changed
      return
    }
    const failure = await ask({ kind, draftId }).then(() => '', toErrorMessage)
    if (isDisposed) return
    if (failure) return takeNewer(failure)
    // Steps queued behind this one wait for the next draft, so none of them uses the finished id.
    draft.value = null
    await begin()
  }
  function enqueue(work: () => Promise<void>): Promise<boolean> {
    const done = last.then(async () => {
      if (isDisposed) return false
      busy.value = true
      error.value = ''
      await work().catch((failure: unknown) => (error.value = toErrorMessage(failure)))
      if (!isDisposed) busy.value = false
      // False also after newer settings were loaded, since the save itself hasn't happened then.
      return !error.value
    })
    last = done
    return done
  }

  void enqueue(begin)
  return {
    installationId,
    draft: local.draft,
    isEdited: local.isEdited,
    busy,
    error,
    // The edit is registered before it is queued, so it's visible even while earlier steps are
    // running.
    action: (kind, fields = {}) => local.keep(kind, fields, () => enqueue(() => act(kind, fields))),
    dispose() {
      const open = draft.value
      isDisposed = true
      draft.value = null
      // Waits for the running step, so that the abort doesn't overtake a request for the same
      // draft.
      if (open) void last.then(() => abort(open.draftId))
    },
  }
}
