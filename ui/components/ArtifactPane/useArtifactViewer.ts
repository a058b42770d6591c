import { toErrorMessage } from '@shared/errors.ts'
import type { LibraryArtifactSummary } from '@shared/library/artifact-records.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { useTurnArtifacts } from '@/components/Library/useTurnArtifacts.ts'
import { type ArtifactType, artifactUrl, findArtifactType } from '@/model/library/artifact-types.ts'
import {
  disposeBrowserView,
  ensureBrowserView,
  getBrowserViewApi,
} from '@/store/browser-views/browser-views.ts'
import { openArtifactLink } from '@/store/library/open-artifact-link.ts'

export interface ArtifactViewer {
  summary: Readonly<Ref<LibraryArtifactSummary | null>>
  status: ComputedRef<'ready' | 'missing' | 'loading'>
  type: ComputedRef<ArtifactType | null>
  view: ComputedRef<'desktopOnly' | 'missing' | 'loading' | 'page' | 'unsupported'>
  /** Its page is there. */
  ready: Ref<boolean>
  error: Ref<string | null>
  reload: () => Promise<void>
}

/** Shows the page of an artifact, and loads it anew when somebody else has changed its files. */
export function useArtifactViewer(
  artifactId: () => string,
  browserId: () => string,
  isShown: () => boolean,
): ArtifactViewer {
  const api = getBrowserViewApi()
  const isVisible = usePaneDataVisibility(isShown)
  const { contentVersion, status, summary } = useTurnArtifacts(artifactId, isShown)
  const type = computed(() => findArtifactType(summary.value?.type))
  const view = computed(() => {
    if (!api) return 'desktopOnly'
    if (status.value !== 'ready') return status.value
    return type.value?.viewer ?? 'unsupported'
  })
  const ready = ref(false)
  const error = ref<string | null>(null)
  let isOpening = false
  let owesReload = false

  async function reload(): Promise<void> {
    owesReload = true
    if (!isVisible.value || !ready.value || !api) return
    owesReload = false
    error.value = null
    const id = browserId()
    try {
      await api.act(id, { type: 'reload' })
    } catch (failure) {
      if (id !== browserId()) return
      owesReload = true
      error.value = toErrorMessage(failure)
    }
  }
  async function open(): Promise<void> {
    if (!api || ready.value || isOpening || !isVisible.value) return
    const [id, version] = [browserId(), contentVersion.value]
    isOpening = true
    try {
      await ensureBrowserView(api, id, artifactUrl(artifactId()), 'artifact')
      if (id !== browserId()) return
      if (status.value === 'missing') return disposeBrowserView(id)
      ready.value = true
      error.value = null
      owesReload ||= contentVersion.value !== version
    } catch (failure) {
      if (id !== browserId()) return
      owesReload = true
      error.value = toErrorMessage(failure)
    } finally {
      isOpening = false
    }
    if (owesReload) await reload()
  }

  watch(browserId, () => {
    ready.value = false
    owesReload = false
    error.value = null
  })
  watch(
    [view, isVisible, browserId],
    async ([now, visible]) => {
      if (now === 'missing') {
        disposeBrowserView(browserId())
        ready.value = false
      }
      if (now !== 'page' || !visible) return
      if (ready.value && owesReload) await reload()
      else await open()
    },
    { immediate: true },
  )
  watch(contentVersion, version => version > 0 && void reload())

  if (api) {
    const end = api.onArtifactOpenExternal(({ browserId: from, url }) => {
      if (from === browserId()) openArtifactLink(url)
    })
    onScopeDispose(end)
  }
  return { summary, status, type, view, ready, error, reload }
}
