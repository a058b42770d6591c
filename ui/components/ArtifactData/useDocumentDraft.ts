/*
 * Lets a stored document be edited as text, in a workspace draft that also keeps the text it began
 * from. Whether it is dirty and can be saved follows from that draft. When the stored text
 * changes, an edited draft is marked as stale and an untouched one is dropped. Saving hands the
 * parsed data to the caller, then clears the draft or bases it on what was saved.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type { ArtifactDataDoc, ArtifactDocData } from '@shared/library/artifact-records.ts'
import { computed, type ComputedRef, type Ref, ref, watch, type WritableComputedRef } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { formatArtifactDocument, parseArtifactDocument } from '@/model/library/artifact-documents.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'

export interface WrittenDocument {
  draft: string
  /** The stored text when the person began to edit. */
  baseline: string
  /** Whether the document was changed elsewhere since. */
  stale: boolean
}
export interface DocumentDraft {
  draft: WritableComputedRef<string>
  isDirty: ComputedRef<boolean>
  isStale: ComputedRef<boolean>
  canSave: ComputedRef<boolean>
  saving: Ref<boolean>
  error: ComputedRef<string | null>
  save: () => Promise<void>
  reload: () => void
}

export function useDocumentDraft(given: {
  path: () => DraftPath
  doc: () => ArtifactDataDoc | null
  save: (data: ArtifactDocData) => Promise<unknown>
}): DocumentDraft {
  const text = computed(() => formatArtifactDocument(given.doc()?.data))
  const kept = useWorkspaceDraft<WrittenDocument>(given.path, () => ({
    draft: text.value,
    baseline: text.value,
    stale: false,
  }))
  const { value } = kept
  const saving = ref(false)
  const saveError = ref<string | null>(null)
  // The text of the save under way, so that its own arrival in the document is not taken for a
  // change from elsewhere.
  let savedText: string | null = null
  let newest = 0

  const isDirty = computed(() => value.value.draft !== value.value.baseline)
  const parsed = computed(() => parseArtifactDocument(value.value.draft))
  watch(
    () => given.path().join('\0'),
    () => {
      // A save of the former document then no longer matches, and cannot set the error or the
      // saving state of the next one.
      newest++
      saving.value = false
      saveError.value = null
    },
    { flush: 'sync' },
  )
  // If the stored text goes from A to B, an untouched draft A is cleared, while a draft C based on
  // A stays and becomes stale.
  watch(text, now => {
    if (!kept.isRestored() || now === savedText || now === value.value.baseline) return
    if (isDirty.value) value.value = { ...value.value, stale: true }
    else kept.clear()
  })

  return {
    draft: computed({
      get: () => value.value.draft,
      set(draft) {
        // An equal text is not written, so an editor that only reports its content leaves the
        // draft alone.
        if (draft !== value.value.draft) value.value = { ...value.value, draft }
      },
    }),
    isDirty,
    isStale: computed(() => value.value.stale),
    canSave: computed(() => isDirty.value && parsed.value.ok),
    saving,
    error: computed(() =>
      !parsed.value.ok && (given.doc() || isDirty.value) ? parsed.value.error : saveError.value,
    ),
    async save() {
      const result = parsed.value
      if (!result.ok || saving.value) return
      const own = ++newest
      // Taken before the wait, as the path may lead to another document by the time the save ends.
      const [clear, update] = [kept.captureClear(), kept.captureUpdate()]
      // Formatted anew from the parsed data, because the stored text goes through the same
      // formatter and is compared with this one. The typed text may differ in layout.
      const written = formatArtifactDocument(result.data)
      savedText = written
      saving.value = true
      saveError.value = null
      try {
        await given.save(result.data)
        // If the person has typed more during the save, the new text is now based on what was saved.
        if (!clear())
          update(now => ({ ...now, baseline: written, stale: now.stale && text.value !== written }))
      } catch (error) {
        if (own === newest) saveError.value = toErrorMessage(error)
      } finally {
        savedText = null
        if (own === newest) saving.value = false
      }
    },
    reload: kept.clear,
  }
}
