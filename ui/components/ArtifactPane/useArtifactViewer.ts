import { toErrorMessage } from '@shared/errors.ts'
import type { LibraryArtifactSummary } from '@shared/library/artifact-records.ts'
import { computed, type ComputedRef, onScopeDispose, type Ref, ref, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { useTurnArtifacts } from '@/components/Library/useTurnArtifacts.ts'
import { type ArtifactType, artifactUrl, findArtifactType } from '@/model/library/artifact-types.ts'
import {
  browserViewStates,
  disposeBrowserView,
  getBrowserViewApi,
} from '@/store/browser-views/browser-views.ts'
import { ensureArtifactPage, isArtifactPageOld, reloadArtifactPage } from '@/store/library/artifact-pages.ts'
import { openArtifactLink } from '@/store/library/open-artifact-link.ts'

export interface ArtifactViewer {
  summary: Readonly<Ref<LibraryArtifactSummary | null>>
  status: ComputedRef<'ready' | 'missing' | 'loading'>
  type: ComputedRef<ArtifactType | null>
  view: ComputedRef<'desktopOnly' | 'missing' | 'loading' | 'page' | 'unsupported'>
  ready: Ref<boolean>
  error: Ref<string | null>
  reload: () => Promise<void>
}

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
  /** Identifies the running attempt to open the page. A result of another attempt is dropped. */
  let opening: symbol | null = null
  /** Identifies the last reload. If that has ended a page that hung, the reload before it fails, which no longer matters. */
  let reloading: symbol | null = null

  async function reload(): Promise<void> {
    if (!ready.value) return open()
    if (!isVisible.value || !api) return
    error.value = null
    const own = (reloading = Symbol())
    try {
      await reloadArtifactPage(api, browserId())
    } catch (failure) {
      if (reloading === own) error.value = toErrorMessage(failure)
    }
  }
  async function open(): Promise<void> {
    if (!api || ready.value || opening || !isVisible.value || view.value !== 'page') return
    const [id, url, version] = [browserId(), artifactUrl(artifactId()), contentVersion.value]
    const own = (opening = Symbol())
    // The browser view may still show another artifact or an older version of this one. Close it then.
    const known = browserViewStates.get(id)
    if (known?.url && !known.url.startsWith(url)) disposeBrowserView(id)
    try {
      await ensureArtifactPage(api, id, artifactId())
      if (opening !== own) return
      if (status.value === 'missing') return disposeBrowserView(id)
      ready.value = true
      error.value = null
      if (isArtifactPageOld(id) || contentVersion.value !== version) void reload()
    } catch (failure) {
      if (opening === own) error.value = toErrorMessage(failure)
    } finally {
      if (opening === own) opening = null
    }
  }

  watch(
    () => [artifactId(), browserId()] as const,
    (_, [, before]) => {
      disposeBrowserView(before)
      opening = reloading = null
      ready.value = false
      error.value = null
    },
    { flush: 'sync' },
  )
  watch(
    [view, isVisible, artifactId, browserId],
    async ([now, visible]) => {
      if (now === 'missing') {
        disposeBrowserView(browserId())
        ready.value = false
      }
      if (now !== 'page' || !visible) return
      if (!ready.value) await open()
      else if (isArtifactPageOld(browserId())) await reload()
    },
    { immediate: true },
  )
  onScopeDispose(() => (opening = null))
  watch(contentVersion, version => {
    if (version > 0 && ready.value) void reload()
  })

  if (api) {
    const end = api.onArtifactOpenExternal(({ browserId: from, url }) => {
      if (from === browserId()) openArtifactLink(url)
    })
    onScopeDispose(end)
  }
  return { summary, status, type, view, ready, error, reload }
}
