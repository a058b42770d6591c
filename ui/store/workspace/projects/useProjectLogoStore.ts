import type { ProjectLogoView } from '@shared/contract/workspace.ts'
import { effectScope, shallowReactive } from 'vue'
import { invokeBackend, subscribeBackendEvent } from '@/platform/backend-bridge.ts'
import { createStaleResultGuard } from '../../app/stale-results.ts'
import { rerunAfterReset } from '../../app/state-reset.ts'
import { state } from '../../app/state.ts'
import { forgetLogoImage } from './logo-looks.ts'

export interface ProjectLogoStore {
  logoFor: (projectId: string) => ProjectLogoView | undefined
  /** Returns the logo as a data URL. The first call loads it, and returns undefined until then. */
  srcFor: (projectId: string) => string | undefined
  refresh: () => Promise<void>
}

/** Returns a key that changes when the project gets another image. Null if the project shows no image. */
function imageKey(logo: ProjectLogoView | undefined): string | null {
  if (!logo?.current || logo.choice.kind === 'monogram') return null
  return `${logo.projectId}:${logo.current.revision}`
}

function create(): ProjectLogoStore {
  const logos = shallowReactive(new Map<string, ProjectLogoView>())
  const images = shallowReactive(new Map<string, string>())
  const fetching = new Set<string>()
  const wanted = new Set<string>()
  let running: Promise<void> | null = null
  let dirty = false

  /** Loads the logo. Errors are ignored, because the project can show its initials instead. */
  async function fetchImage(projectId: string): Promise<void> {
    const key = imageKey(logos.get(projectId))
    if (!key || images.has(key) || fetching.has(key)) return
    fetching.add(key)
    const image = await invokeBackend('read_project_logo', { projectId }).catch(() => null)
    fetching.delete(key)
    if (image && key === `${projectId}:${image.revision}` && key === imageKey(logos.get(projectId)))
      images.set(key, `data:${image.mimeType};base64,${image.dataBase64}`)
  }
  function apply(listed: readonly ProjectLogoView[]): void {
    const ids = new Set(listed.map(({ projectId }) => projectId))
    for (const id of logos.keys()) if (!ids.has(id)) logos.delete(id)
    for (const logo of listed) logos.set(logo.projectId, logo)
    const keys = new Set(listed.map(imageKey))
    for (const [key, src] of images)
      if (!keys.has(key)) {
        images.delete(key)
        if (![...images.values()].includes(src)) forgetLogoImage(src)
      }
    for (const id of wanted) void fetchImage(id)
  }
  async function load(): Promise<void> {
    while (dirty) {
      dirty = false
      const isCurrent = createStaleResultGuard(state)
      const listed = await invokeBackend('list_project_logos').catch(() => null)
      if (listed && !dirty && isCurrent()) apply(listed)
    }
  }
  function refresh(): Promise<void> {
    dirty = true
    return (running ??= load().finally(() => (running = null)))
  }

  void subscribeBackendEvent('project-logo:changed', () => void refresh())
  rerunAfterReset(
    state,
    () => {
      for (const known of [logos, images, wanted]) known.clear()
      return true
    },
    () => void refresh(),
  )
  void refresh()
  return {
    logoFor: projectId => logos.get(projectId),
    srcFor(projectId) {
      wanted.add(projectId)
      void fetchImage(projectId)
      return images.get(imageKey(logos.get(projectId)) ?? '')
    },
    refresh,
  }
}

let shared: ProjectLogoStore | undefined

export function useProjectLogoStore(): ProjectLogoStore {
  return (shared ??= effectScope(true).run(create)!)
}
