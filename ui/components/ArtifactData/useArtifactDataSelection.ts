/*
 * Holds which collection, search and document of an artifact are chosen, and keeps the loaded data
 * in step with the backend. The choice lives in workspace drafts, the data only here. A new
 * collection drops the chosen document and loads again, a new search only loads again. Changes
 * told by the backend correct the selection at once, and a delayed refresh fetches the lists.
 * Answers that a later load has overtaken, or that come after the scope ended, are dropped.
 */
import { toErrorMessage } from '@shared/errors.ts'
import type {
  ArtifactDataChange,
  ArtifactDataCollection,
  ArtifactDataDoc,
  ArtifactDataOp,
  ArtifactDataWriteResult,
} from '@shared/library/artifact-records.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { useWorkspaceDraft } from '@/components/Common/Panes/useWorkspaceDraft.ts'
import { ARTIFACT_PAGE_SIZE, documentQuery } from '@/model/library/artifact-documents.ts'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { clearWorkspaceDraftsForResource } from '@/store/workspace/drafts/shared-drafts.ts'
import type { WrittenDocument } from './useDocumentDraft.ts'

const MAX_REFRESHED = 500
const REFRESH_MS = 150

export interface ArtifactDataSelection {
  collections: Ref<ArtifactDataCollection[]>
  loaded: Ref<boolean>
  collection: Ref<string | null>
  search: Ref<string>
  docs: Ref<ArtifactDataDoc[]>
  hasMore: ComputedRef<boolean>
  selectedId: Ref<string | null>
  selected: Ref<ArtifactDataDoc | null>
  error: Ref<string | null>
  select: (docId: string | null) => void
  loadMore: () => Promise<void>
  write: (ops: ArtifactDataOp[]) => Promise<ArtifactDataWriteResult>
}

export function useArtifactDataSelection(id: string): ArtifactDataSelection {
  const draft = <T>(name: string, initial: T) =>
    useWorkspaceDraft(
      () => ['artifact-data-selection', id, name],
      () => initial,
    )
  const [chosen, searched, opened] = [
    draft<string | null>('collection', null),
    draft('search', ''),
    draft<string | null>('document', null),
  ]
  const [collection, search, selectedId] = [chosen.value, searched.value, opened.value]
  const collections = shallowRef<ArtifactDataCollection[]>([])
  const loaded = ref(false)
  const docs = shallowRef<ArtifactDataDoc[]>([])
  const next = ref<string | null>(null)
  const selected = shallowRef<ArtifactDataDoc | null>(null)
  const error = ref<string | null>(null)
  // Number of the newest loadDocs. loadMore only reads it, so a reload voids a further page under
  // way, but not the other way round.
  let generation = 0
  let isLoadingMore = false
  let isGone = false

  // Never rejects, so loads can be started without waiting for them; a failure ends up in error.
  async function attempt(work: () => Promise<void>): Promise<void> {
    try {
      await work()
    } catch (failure) {
      if (!isGone) error.value = toErrorMessage(failure)
    }
  }
  const forgetDrafts = (...path: string[]) => clearWorkspaceDraftsForResource(['artifact-data', id, ...path])
  const written = useWorkspaceDraft<WrittenDocument | null>(
    () => ['artifact-data', id, collection.value ?? '', selectedId.value ?? ''],
    () => null,
  ).value
  /**
   * Whether the document has unsaved edits. It then stays selected if it is deleted, because many artifacts clear a collection to
   * fill it again.
   */
  const isWriting = () => written.value !== null && written.value.draft !== written.value.baseline

  const loadCollections = () =>
    attempt(async () => {
      const choose = chosen.captureSet()
      const found = await invokeBackend('artifact_data_collections', { id }).finally(
        () => (loaded.value = true),
      )
      if (isGone) return
      collections.value = found
      const isListed = found.some(({ name }) => name === collection.value)
      // A collection that is no longer listed gives way to the first one, or to null if there is
      // none, unless its open document has unsaved edits.
      if (!isListed && !isWriting()) choose(found[0]?.name ?? null)
    })
  const loadDocs = (limit = ARTIFACT_PAGE_SIZE) =>
    attempt(async () => {
      // Raised even when no collection is chosen, so that an earlier answer cannot fill the
      // emptied list again.
      const own = ++generation
      const isCurrent = () => own === generation && !isGone
      const name = collection.value
      if (name === null) {
        docs.value = []
        next.value = null
        return
      }
      const query = documentQuery(search.value, limit)
      const page = await invokeBackend('artifact_data_query', { id, collection: name, query })
      if (!isCurrent()) return
      docs.value = page.docs
      next.value = page.next
      const docId = selectedId.value
      if (docId === null) return
      const fresh = page.docs.find(doc => doc.id === docId)
      // A page may be older than what a change or a write has already put here: one updated at 100
      // does not replace one updated at 120.
      if (fresh && fresh.updatedAtMs >= (selected.value?.updatedAtMs ?? 0)) selected.value = fresh
      if (selected.value) return
      // The document may lie beyond the loaded page or not match the search, so it is fetched by
      // itself.
      const found = await invokeBackend('artifact_data_get', { id, collection: name, docId })
      // Another document may have been chosen during the request.
      if (!isCurrent() || selectedId.value !== docId) return
      selected.value = found
      // With unsaved edits a deleted document stays chosen, with selected at null. Otherwise its
      // drafts go and it is closed.
      if (found || isWriting()) return
      forgetDrafts(name, docId)
      selectedId.value = null
    })
  async function loadMore(): Promise<void> {
    const [name, after, own] = [collection.value, next.value, generation]
    // A second call during a request would append the same page twice.
    if (name === null || after === null || isLoadingMore) return
    isLoadingMore = true
    await attempt(async () => {
      const query = documentQuery(search.value, ARTIFACT_PAGE_SIZE, after)
      const page = await invokeBackend('artifact_data_query', { id, collection: name, query })
      if (own !== generation || isGone) return
      docs.value = [...docs.value, ...page.docs]
      next.value = page.next
    })
    isLoadingMore = false
  }

  let timer: ReturnType<typeof setTimeout> | undefined
  let areDocsDue = false
  function refreshSoon(withDocs: boolean): void {
    // Remembered across calls: one with documents at 0 ms and one without at 100 ms give a single
    // refresh at 250 ms, and it includes the documents.
    areDocsDue ||= withDocs
    clearTimeout(timer)
    timer = setTimeout(() => {
      void loadCollections()
      // Asks for as many documents as are shown, so that the list does not shrink to its first
      // page, but for no more than MAX_REFRESHED.
      if (areDocsDue) void loadDocs(Math.min(MAX_REFRESHED, Math.max(ARTIFACT_PAGE_SIZE, docs.value.length)))
      areDocsDue = false
    }, REFRESH_MS)
  }
  function follow({ changes, cleared, collection: name, id: changed }: ArtifactDataChange): void {
    if (changed !== id || isGone) return
    const isShown = name === collection.value
    // The document whose unsaved edits must outlive a deletion, or null if there is none.
    const keptId = isShown && isWriting() ? selectedId.value : null
    if (cleared && keptId === null) forgetDrafts(name)
    for (const { doc, docId } of changes) if (!doc && docId !== keptId) forgetDrafts(name, docId)
    // The last change counts if a document was deleted and written again in one go.
    const change = changes.findLast(({ docId }) => docId === selectedId.value)
    if (isShown && selectedId.value !== null && (change || cleared)) {
      // After a clearing without a new version this is null, and the document is closed unless it
      // is the kept one.
      selected.value = change?.doc ?? null
      if (!selected.value) selectedId.value = keptId
    }
    refreshSoon(isShown)
  }

  watch(collection, () => {
    selectedId.value = null
    selected.value = null
    void loadDocs()
  })
  watch(search, () => void loadDocs())
  void loadCollections()
  // The watcher does not run for a restored collection, so its documents are loaded here, and the
  // restored document stays chosen.
  if (collection.value !== null) void loadDocs()
  const subscribed = subscribeBackendEvent('library:artifact-data-changed', follow)
  onScopeDispose(() => {
    isGone = true
    clearTimeout(timer)
    // The scope may end before the subscription is ready. It is then ended as soon as it is, and
    // follow ignores what comes until then.
    void subscribed.then(end => end())
  })

  return {
    collections,
    loaded,
    collection,
    search,
    docs,
    hasMore: computed(() => next.value !== null),
    selectedId,
    selected,
    error,
    select(docId) {
      selectedId.value = docId
      // Null if the document is not among the loaded ones; the next loadDocs then fetches it.
      selected.value = docs.value.find(doc => doc.id === docId) ?? null
    },
    loadMore,
    async write(ops) {
      const result = await invokeBackend('artifact_data_write', { id, ops, writer: { kind: 'user' } })
      // Compared after the wait, so the result is shown only if its document is the one chosen
      // now.
      const written = result.docs.find(doc => doc.id === selectedId.value)
      if (written) selected.value = written
      refreshSoon(true)
      return result
    },
  }
}
